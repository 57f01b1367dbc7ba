/*
 * Connects the salary print requests to the code that prints, previews, exports and counts. A
 * missing job becomes an empty one, so the called functions decide what an empty job means.
 * Prewarming merges the stored paper and profiles into the job, because a count is kept under a
 * key made from them as well as from the files.
 */
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { resolveReportPrintProfile } from '../../../shared/print/settings.ts'
import { requests } from '../../../shared/requests/index.ts'
import { type Connection, getDatabase } from '../../app/database/index.ts'
import { handle, runBriefly } from '../../app/requests/index.ts'
import { readPrintSettings } from '../../print/index.ts'
import { exportSalaryPrintPdf, getSalaryPrintPreviewHtml, printSalaryHtml } from './jobs.ts'
import { prewarmSalaryPrintSummary } from './page-count-cache.ts'
import { countPagesOfSheets, readCountedSheets } from './page-counts.ts'

export function registerSalaryPrintIpc() {
  handle(requests.printSalaryWorkbookHtml, (job) => printSalaryHtml(job ?? {}))
  handle(requests.getSalaryWorkbookHtml, (job) => getSalaryPrintPreviewHtml(job ?? {}))
  handle(requests.exportSalaryWorkbookPdf, (job) => exportSalaryPrintPdf(job ?? {}))
  // Reading the sheets runs inside runBriefly; the counting starts after that has ended.
  handle(requests.getSalaryWorkbookPrintPageSummary, async (job) => {
    const request = job ?? {}
    return countPagesOfSheets(await runBriefly(() => readCountedSheets(request)), request)
  })
  handle(requests.prewarmMonthlyPayrollPrintSummary, async (sources) => {
    const { salaryWorkbookPath, taxWorkbookPath } = sources ?? {}
    if (!salaryWorkbookPath) return
    const layout = readSalaryPrintLayout(await getDatabase())
    // Not awaited, so the request is answered while the count still runs.
    prewarmSalaryPrintSummary({ ...layout, salaryWorkbookPath, taxWorkbookPath })
  })
}

/** Paper and profiles of the salary sheets on the report printer. */
export function readSalaryPrintLayout(db: Connection) {
  // Both profiles are resolved for the one paper chosen for salary sheets.
  const settings = readPrintSettings(db)
  const paper = settings.salaryPaper
  const salary = resolveReportPrintProfile(settings, 'salary', paper)
  const survivor = resolveReportPrintProfile(settings, 'survivor', paper)
  return { paper, printProfiles: { salary, survivor } } satisfies PrintJobRequest
}

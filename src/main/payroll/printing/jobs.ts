/*
 * Turns a print job into a printout, an HTML preview or a PDF file. Printing and export both go
 * through paperDocument, which builds the paper version and checks it against the run before
 * anything is output. The preview builds the screen version and does without that check.
 */
import path from 'node:path'
import { localTimestamp } from '../../../shared/dates.ts'
import { payrollPeriodKey } from '../../../shared/periods.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { firstLayoutOf } from '../../../shared/print/layout.ts'
import { now } from '../../app/clock.ts'
import { replaceFile } from '../../app/files.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { runBriefly } from '../../app/requests/index.ts'
import { printDocument, withPrintWindow } from '../../print/index.ts'
import { buildSalaryPrintDocument } from './documents.ts'
import { assertPaperMatchesRun } from './run-amounts.ts'

export async function printSalaryHtml(request: PrintJobRequest) {
  await printDocument(await paperDocument(request), 'salary-print', request)
}

export async function getSalaryPrintPreviewHtml(request: PrintJobRequest): Promise<string> {
  const onScreen = { ...request, screenPagination: true }
  const html = await runBriefly(() => buildSalaryPrintDocument(onScreen))
  // HTML in which no layout is found is returned as built, without opening a print window.
  if (!firstLayoutOf(html)) return html
  return withPrintWindow(html, 'salary-preview', (_page, pagination) => pagination?.html ?? html)
}

export async function exportSalaryPrintPdf(request: PrintJobRequest): Promise<{ pdfPath: string }> {
  const fileName = pdfFileName(request)
  const html = await paperDocument(request)
  const pdf = await withPrintWindow(html, 'salary-pdf', (page) => page.renderPdf())
  // Nothing is awaited between choosing and writing, so no other export can take the same name.
  const pdfPath = dataOutputFilePath(fileName)
  replaceFile(pdfPath, pdf)
  return { pdfPath }
}

/** The screen's version hides its sheets until a script shows them; on paper it would be blank. */
async function paperDocument(request: PrintJobRequest): Promise<string> {
  const html = await buildSalaryPrintDocument({ ...request, screenPagination: false })
  // A rejection here comes before the printer or the PDF window is reached, so neither paper nor
  // file is produced.
  await assertPaperMatchesRun(request)
  return html
}

function pdfFileName({ integratedPeriod, salaryWorkbookPath, paper }: PrintJobRequest): string {
  const workbookName = path.parse(salaryWorkbookPath ?? '').name.trim()
  // A workbook named "3月 工资-终.xlsx" gives the stem "3月_工资_终". Without a path the name is empty and
  // the stem becomes 工资表. A period takes precedence over the workbook name.
  const stem = integratedPeriod
    ? `本地一体化_${payrollPeriodKey(integratedPeriod)}`
    : workbookName.replace(/[<>:"/\\|?*\s-]/g, '_') || '工资表'
  const stamp = localTimestamp(now(), '-')
  // Paper other than a4, also none at all, is named 210x130.
  return `工资表_${stem}_${paper === 'a4' ? 'A4' : '210x130'}_${stamp}.pdf`
}

import type {
  PrintableSheet,
  PrintJobRequest,
  PrintPageSummary,
} from '../../../shared/print/jobs.ts'
import type { Paper } from '../../../shared/print/kinds.ts'
import type { ReportPrintProfiles } from '../../../shared/print/profiles.ts'
import { assertDocumentFontsInstalled, countHtmlPdfPages } from '../../print/index.ts'
import {
  buildSalaryPrintHtml,
  findSalaryWorkbook,
  missingWorkbook,
  PrintSourceMissingError,
  readSalarySheets,
  withExtraSheets,
} from './documents.ts'

/** Each sheet is rendered alone, exactly as for the printer. */
export async function countSalaryPrintPages(asked: PrintJobRequest): Promise<PrintPageSummary> {
  const request = { ...asked, screenPagination: false }
  if (!request.extraSheetsOnly && !request.integratedPeriod && !findSalaryWorkbook(request)) {
    if (request.printProfiles) throw missingWorkbook('统计打印页数', request)
    return { items: [], totalPages: 0 }
  }
  const salary = await unlessMissing(() => readSalarySheets(request))
  const documents = []
  for (const sheet of withExtraSheets(salary?.sheets ?? [], request)) {
    const html = await unlessMissing(() => buildSalaryPrintHtml([sheet], request))
    if (html) documents.push({ ...sheet.counted, html })
  }

  await assertDocumentFontsInstalled(documents.map(({ html }) => html))
  const items: PrintPageSummary['items'] = []
  for (const { html, ...names } of documents)
    items.push({ ...names, pages: await countHtmlPdfPages(html, 'salary-pages', true) })
  return { items, totalPages: items.reduce((total, { pages }) => total + pages, 0) }
}

export async function countSheetPrintPages(
  sheet: PrintableSheet,
  paper: Paper,
  printProfiles?: ReportPrintProfiles,
): Promise<number> {
  const request = { paper, printProfiles, extraSheets: [sheet] }
  const html = buildSalaryPrintHtml(withExtraSheets([], request), request)
  return countHtmlPdfPages(html, 'salary-pages')
}

async function unlessMissing<Result>(read: () => Result | Promise<Result>) {
  try {
    return await read()
  } catch (error) {
    if (error instanceof PrintSourceMissingError) return undefined
    throw error
  }
}

/*
 * Counts the pages that a salary print job or a single sheet takes on paper. The sheets are read
 * first and counted in a second step, so a caller can run the reading separately. Each sheet is
 * rendered to a section, the sections are laid out, and the counts are matched to the sheets by
 * position.
 */
import { sum } from '../../../shared/lists.ts'
import type {
  PrintableSheet,
  PrintJobRequest,
  PrintPageSummary,
} from '../../../shared/print/jobs.ts'
import type { Paper } from '../../../shared/print/kinds.ts'
import type { ReportPrintProfiles } from '../../../shared/print/profiles.ts'
import { countPrintedPages } from '../../print/index.ts'
import {
  buildSalaryPrintHtml,
  findSalaryWorkbook,
  type JobSheet,
  joinSections,
  missingWorkbook,
  PrintSourceMissingError,
  profilesOf,
  readSalarySheets,
  renderSection,
  withExtraSheets,
} from './documents.ts'

const PURPOSE = 'salary-pages'

export async function countSalaryPrintPages(request: PrintJobRequest): Promise<PrintPageSummary> {
  return countPagesOfSheets(await readCountedSheets(request), request)
}

/** All that a count reads. */
export async function readCountedSheets(request: PrintJobRequest): Promise<JobSheet[]> {
  // Without a workbook a job with print profiles fails, while one without them has simply no
  // sheets and counts 0 pages.
  if (!request.extraSheetsOnly && !request.integratedPeriod && !findSalaryWorkbook(request)) {
    if (request.printProfiles) throw missingWorkbook('统计打印页数', request)
    return []
  }
  return withExtraSheets(await readSheetsUnlessMissing(request), request)
}

export async function countPagesOfSheets(
  sheets: readonly JobSheet[],
  asked: PrintJobRequest,
): Promise<PrintPageSummary> {
  // Counted as on paper, even when the job asked for the screen version.
  const request = { ...asked, screenPagination: false }
  // Sheets that render to nothing are dropped before counting; dropping them later would shift the
  // counts against the names.
  const printed = sheets
    .map((sheet) => ({ ...sheet.counted, section: renderSection(sheet, request) }))
    .filter(({ section }) => section)
  const counts = await countPagesOfSections(
    printed.map(({ section }) => section),
    request,
  )
  const items = printed.map(({ section: _, ...names }, at) => ({ ...names, pages: counts[at] }))
  return { items, totalPages: sum(counts) }
}

export async function countSheetPrintPages(
  sheet: PrintableSheet,
  paper: Paper,
  printProfiles?: ReportPrintProfiles,
): Promise<number> {
  const request = { paper, printProfiles, extraSheets: [sheet] }
  const html = buildSalaryPrintHtml(withExtraSheets([], request), request)
  return sum(await countPrintedPages(html, PURPOSE))
}

/** In one document, as opening one takes the time; a fixed layout tells only the pages of all. */
async function countPagesOfSections(sections: string[], request: PrintJobRequest) {
  if (!sections.length) return []
  // Sections a, b and c make one document [a, b, c] with profiles, and three documents [a], [b],
  // [c] without.
  const documents = profilesOf(request) ? [sections] : sections.map((section) => [section])
  const counts: number[] = []
  // One document after the other, so the counts come in the order of the sections.
  for (const document of documents)
    counts.push(...(await countPrintedPages(joinSections(document, request), PURPOSE)))
  return counts
}

async function readSheetsUnlessMissing(request: PrintJobRequest): Promise<JobSheet[]> {
  try {
    return (await readSalarySheets(request)).sheets
  } catch (error) {
    // Only a missing source is forgiven, and extra sheets are still counted then; a damaged file,
    // for example, must not pass as 0 pages.
    if (error instanceof PrintSourceMissingError) return []
    throw error
  }
}

/*
 * Reads the first sheet of a workbook and settles on one worksheet definition, or on a sentence
 * saying why none fits. A layout title decides at once; otherwise the best header row is compared
 * with every definition. The pay categories in the rows below can refuse the file or choose among
 * salary worksheets, and after that the number of matched headers decides. An unreadable file does
 * not throw: its failure becomes a reason too.
 */
import { messageOf } from '../../../shared/text.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { readExternalWorkbook, type WorkbookSheet } from '../../workbooks/index.ts'
import { loadWorksheetDefinitions } from '../definitions/index.ts'
import {
  countMatchedHeaders,
  findBestHeaderRow,
  type HeaderRow,
  normalizeHeaderCell,
} from './headers.ts'
import { SPECIAL_SHEET_LAYOUTS, sheetHasLayoutTitle } from './layouts.ts'
import { findRowRoutingRule } from './routing.ts'

/**
 * Exactly one of the two is set; the `undefined` halves let callers take both out without checking
 * first.
 */
export type HeaderMatchResult =
  { worksheet: WorksheetDefinition; reason?: undefined } | { worksheet?: undefined; reason: string }

interface Candidate {
  worksheet: WorksheetDefinition
  count: number
}

/** Tells by title and headers to which worksheet a workbook belongs, or why to none. */
export async function detectImportWorksheet(filePath: string): Promise<HeaderMatchResult> {
  try {
    const workbook = await readExternalWorkbook(filePath)
    return matchSheet(workbook.sheets[0], loadWorksheetDefinitions())
  } catch (error) {
    return { reason: `read failed: ${messageOf(error)}` }
  }
}

function matchSheet(
  sheet: WorkbookSheet | undefined,
  worksheets: readonly WorksheetDefinition[],
): HeaderMatchResult {
  const titled = sheet && findTitledWorksheet(sheet, worksheets)
  if (titled) return { worksheet: titled }

  const headerRow = sheet && findBestHeaderRow(sheet.rows, worksheets)
  if (!headerRow) return { reason: 'no matching header row found' }

  const categories = detectSalaryCategories(sheet, headerRow)
  if (categories.length > 1)
    return {
      reason: `工作簿同时包含多种工资类别（${categories.join('、')}），无法确定应导入哪张工资表。请在一体化按工资类别分别导出后再导入。`,
    }

  const counted = worksheets.map((worksheet) => ({
    worksheet,
    count: countMatchedHeaders(headerRow.headers, worksheet),
  }))
  // At least 80 % of the shorter list must match, and never fewer than two: 9 headers against a
  // worksheet of 40 fields need 7.2, so 8.
  const candidates = counted.filter(
    ({ worksheet, count }) =>
      count >= Math.max(2, 0.8 * Math.min(headerRow.headers.length, worksheet.fields.length)),
  )
  return candidates.length
    ? chooseCandidate(candidates, categories[0])
    : { reason: describeClosest(mostMatches(counted)[0], headerRow) }
}

function findTitledWorksheet(sheet: WorkbookSheet, worksheets: readonly WorksheetDefinition[]) {
  return SPECIAL_SHEET_LAYOUTS.filter((layout) => sheetHasLayoutTitle(sheet, layout))
    .map((layout) => worksheets.find(({ name }) => name === layout.worksheetName))
    .find((worksheet) => worksheet !== undefined)
}

function chooseCandidate(
  candidates: readonly Candidate[],
  category: string | undefined,
): HeaderMatchResult {
  // The category outranks the match count, but only between several salary worksheets that have
  // all passed the threshold.
  const salaries = candidates.filter(({ worksheet }) => isSalaryWorksheetName(worksheet.name))
  const ofCategory = salaries.find(({ worksheet }) => worksheet.name === category)
  if (salaries.length > 1 && ofCategory) return { worksheet: ofCategory.worksheet }

  const tied = mostMatches(candidates)
  // All fields of 新房补 are fields of the salary worksheets too.
  const complete = tied.filter(({ worksheet, count }) => count === worksheet.fields.length)
  // A single highest count wins, then a single tied worksheet with no field left over, then the
  // first tied one with a routing rule, whose rows can still be sent elsewhere.
  const [chosen] =
    [tied, complete].find((list) => list.length === 1) ??
    tied.filter(({ worksheet }) => findRowRoutingRule(worksheet.name))
  if (chosen) return { worksheet: chosen.worksheet }
  const names = [...candidates]
    .sort((a, b) => b.count - a.count)
    .map(({ worksheet }) => worksheet.name)
  return { reason: `header matched multiple worksheets: ${names.join(', ')}` }
}

function mostMatches(candidates: readonly Candidate[]): Candidate[] {
  const highest = Math.max(...candidates.map(({ count }) => count))
  return candidates.filter(({ count }) => count === highest)
}

function describeClosest({ worksheet, count }: Candidate, { headers }: HeaderRow): string {
  return count
    ? `closest worksheet ${worksheet.name} matched ${count} columns, below threshold`
    : `no worksheet matched ${headers.length} header columns`
}

/** The salary worksheets that the pay categories named in the file belong to. */
function detectSalaryCategories(sheet: WorkbookSheet, { index, headers }: HeaderRow): string[] {
  // `headers` is cut only at its end, so this index is also the column in the raw rows.
  const column = headers.indexOf('工资类别名称')
  if (column < 0) return []
  const categories = sheet.rows
    .slice(index + 1)
    .map((row) => normalizeHeaderCell(row[column]))
    .filter(Boolean)
  // Any category without one of these words counts as active: 事业在职人员 gives 在职工资, 遗属补助 gives 退休工资.
  // So two names at most come back.
  return [
    ...new Set(
      categories.map((category) =>
        /退休|离休|其他|遗属|遗补/.test(category) ? '退休工资' : '在职工资',
      ),
    ),
  ]
}

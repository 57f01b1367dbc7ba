import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { ACTIVE_SHEET_NAME } from '../../../shared/payroll/sources/sources.ts'
import { monthsNamedIn, monthWordsIn } from '../../../shared/payroll/sources/title-months.ts'
import { type Period, samePeriod } from '../../../shared/periods.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { findSheet, readExternalWorkbook } from '../../workbooks/index.ts'
import { sheetToRowArrays } from './grid.ts'

const TITLE_ROWS = 12

/** The months that a salary workbook says it is of. */
export async function readTitleMonths(workbookPath: string): Promise<Period[]> {
  const titles = await readCellsAboveTable(workbookPath)
  return titles
    .filter((title) => title.includes('工资') && !isNoteOnStandard(title))
    .flatMap(monthsNamedIn)
}

/** What tells it from another month's workbook. The month may stand in a cell of its own. */
export async function readMonthWords(workbookPath: string): Promise<string[]> {
  const isDateOfMaking = (cell: string) => /制表|填表|打印/.test(cell) && !cell.includes('工资')
  const cells = await readCellsAboveTable(workbookPath)
  return cells.filter((cell) => !isDateOfMaking(cell)).flatMap(monthWordsIn)
}

/** Whether the month's workbook has not become another month's. Many never change its title. */
export async function isStillTitledForMonth(
  workbookPath: string,
  earlierCopy: string,
  month: Period,
): Promise<boolean> {
  const [words, earlierWords] = await Promise.all([workbookPath, earlierCopy].map(readMonthWords))
  return (
    isDeepStrictEqual(words, earlierWords) ||
    (await readTitleMonths(workbookPath)).some((named) => samePeriod(named, month))
  )
}

/**
 * Whether a workbook beside the month's own is of that month too: only where both titles say so. Next
 * month's begins as a copy, whose file name is changed first.
 */
export async function isAlsoTitledForMonth(
  workbookPath: string,
  ownCopy: string,
  month: Period,
): Promise<boolean> {
  const isNamed = (months: Period[]) => months.some((named) => samePeriod(named, month))
  const monthsOfName = monthsNamedIn(`${month.year}年${path.basename(workbookPath)}`)
  if (monthsOfName.length && !isNamed(monthsOfName)) return false
  return (await Promise.all([workbookPath, ownCopy].map(readTitleMonths))).every(isNamed)
}

async function readCellsAboveTable(workbookPath: string) {
  const sheet = findSheet(
    await readExternalWorkbook(workbookPath, { sheetRows: TITLE_ROWS }),
    ACTIVE_SHEET_NAME,
  )
  const rows = sheet ? sheetToRowArrays(sheet) : []
  const header = rows.findIndex((row) => row.some((cell) => withoutBlanks(cell) === '姓名'))
  return rows.slice(0, Math.max(header, 0)).flat().map(withoutBlanks)
}

/** 按2024年9月工资标准执行 names the month of a standard. A title may say so too, but in brackets. */
function isNoteOnStandard(text: string) {
  return /标准|执行/.test(text.replace(/(?<=.)[（(].*/, ''))
}

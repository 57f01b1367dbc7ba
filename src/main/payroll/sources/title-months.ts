import { ACTIVE_SHEET_NAME } from '../../../shared/payroll/sources/sources.ts'
import { monthsNamedIn } from '../../../shared/payroll/sources/title-months.ts'
import type { Period } from '../../../shared/periods.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { findSheet, readExternalWorkbook } from '../../workbooks/index.ts'
import { sheetToRowArrays } from './grid.ts'

const TITLE_ROWS = 12

/** The months that a salary workbook says it is of. */
export async function readTitleMonths(workbookPath: string): Promise<Period[]> {
  return (await readSalaryTitles(workbookPath)).flatMap(monthsNamedIn)
}

export async function readSalaryTitles(workbookPath: string): Promise<string[]> {
  const sheet = findSheet(
    await readExternalWorkbook(workbookPath, { sheetRows: TITLE_ROWS }),
    ACTIVE_SHEET_NAME,
  )
  const rows = sheet ? sheetToRowArrays(sheet) : []
  const header = rows.findIndex((row) => row.some((cell) => withoutBlanks(cell) === '姓名'))
  const titles = rows.slice(0, Math.max(header, 0)).flat().map(withoutBlanks)
  return titles.filter((title) => title.includes('工资') && !isNoteOnStandard(title))
}

/** 按2024年9月工资标准执行 names the month of a standard. A title may say so too, but in brackets. */
function isNoteOnStandard(text: string) {
  return /标准|执行/.test(text.replace(/(?<=.)[（(].*/, ''))
}

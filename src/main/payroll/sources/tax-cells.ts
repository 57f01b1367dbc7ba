/** Takes Excel's place in the tax write-back on a system without it. */

import { columnIndex } from '../../../shared/columns.ts'
import { roundMoney } from '../../../shared/money.ts'
import {
  ACTIVE_SHEET_NAME,
  peopleWithOtherTax,
  type TaxAmounts,
} from '../../../shared/payroll/sources/sources.ts'
import {
  type CellEdit,
  editXlsxSheet,
  findSheet,
  readWorkbookBuffer,
  type WorkbookSheet,
} from '../../workbooks/index.ts'
import { amountCell, cellNumber } from './grid.ts'
import { findActiveTotalRow, readActiveWorkbookPeople } from './salary-workbook.ts'

const [TAX, DEDUCTIONS, NET_PAY] = ['Y', 'AB', 'AC'].map(columnIndex)

/**
 * The workbook with each person's tax in column Y. No formula is evaluated, but the results that the
 * program reads again move with the tax. The rows are looked up in these very bytes, for the file
 * may have been saved since it was parsed.
 */
export async function withTaxWritten(bytes: Buffer, taxes: TaxAmounts): Promise<Buffer> {
  const edits = planTaxEdits(await readActiveSheet(bytes), taxes)
  const written = await editXlsxSheet(bytes, ACTIVE_SHEET_NAME, edits)
  if (!written) throw new Error('本机没有 Excel，只能回写 .xlsx 工资表，请另存为 .xlsx 后重试')

  const sheet = await readActiveSheet(written)
  if (peopleWithOtherTax(readActiveWorkbookPeople(sheet), taxes).length)
    throw new Error('写入后读回的个税不一致，工资表未改动。请重新另存为 .xlsx 后重试')
  return (await withCentsOfTotalShown(written, sheet)) ?? written
}

/** The people whose tax is missing in a workbook that Excel has written. */
export async function findPeopleWithoutTax(bytes: Buffer, taxes: TaxAmounts) {
  return peopleWithOtherTax(readActiveWorkbookPeople(await readActiveSheet(bytes)), taxes)
}

/** Amounts are read as shown, so a total in whole yuan would lose its cents at the next reading. */
async function withCentsOfTotalShown(bytes: Buffer, sheet: WorkbookSheet) {
  const row = findActiveTotalRow(sheet)
  const held = cellNumber(sheet, row, TAX)
  if (held === undefined || roundMoney(held) === amountCell(sheet, row, TAX)) return undefined
  return editXlsxSheet(bytes, ACTIVE_SHEET_NAME, [{ row, column: TAX, showsCents: true }])
}

async function readActiveSheet(bytes: Buffer) {
  const sheet = findSheet(await readWorkbookBuffer(bytes), ACTIVE_SHEET_NAME)
  if (!sheet) throw new Error('工资表中未找到 公办在职 工作表')
  return sheet
}

function planTaxEdits(sheet: WorkbookSheet, taxes: TaxAmounts): CellEdit[] {
  const totalRow = findActiveTotalRow(sheet)
  const written = readActiveWorkbookPeople(sheet)
    .filter(({ idCard }) => idCard in taxes)
    .map(({ idCard, rowNumber, values }) => {
      const row = rowNumber - 1
      const oldTax = cellNumber(sheet, row, TAX) ?? values.当月个人所得税
      return { row, amount: taxes[idCard], change: taxes[idCard] - oldTax }
    })
  const totalChange = written.reduce((sum, { change }) => sum + change, 0)
  return [
    ...written.flatMap(({ row, amount, change }) => [
      { row, column: TAX, amount },
      ...movedResults(row, change),
    ]),
    { row: totalRow, column: TAX, resultChange: totalChange },
    ...movedResults(totalRow, totalChange),
  ]
}

function movedResults(row: number, taxChange: number): CellEdit[] {
  return [
    { row, column: DEDUCTIONS, resultChange: taxChange },
    { row, column: NET_PAY, resultChange: -taxChange },
  ]
}

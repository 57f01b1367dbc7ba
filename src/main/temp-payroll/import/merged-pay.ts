/*
 * Finds amounts whose merged cell reaches down to the next person read, leaving out employer
 * insurance.
 */
import { findMergedRange } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import type { SheetLayout } from './layout.ts'
import type { SheetLine } from './sheet-row.ts'

/** Pay or a deduction merged over several people would go to the first of them alone. */
export function findMergedPay(
  sheet: WorkbookSheet,
  { columns, amounts }: SheetLayout,
  people: readonly SheetLine[],
) {
  const own = amounts
    .filter(({ field }) => field.group !== 'employerInsurance')
    .map(({ field, column }) => ({ label: field.label, column }))
  if (columns.preTaxNetPay >= 0)
    own.push({ label: '扣五险后个税前金额', column: columns.preTaxNetPay })
  // Relies on people being in row order. With a merge over rows 5 to 7 and people in rows 5 and 6,
  // only row 5 is reported; if the next person is in row 8, nothing is.
  return people.flatMap((line, place) =>
    own
      .filter(({ column }) => {
        const range = findMergedRange(sheet, line.row, column)
        const isFirst = range?.firstRow === line.row && range.firstColumn === column
        const next = people[place + 1]
        return isFirst && next && next.row <= range.lastRow && line.figure(column)
      })
      .map(({ label }) => ({ line, label })),
  )
}

/** Whether the month pays somebody what the sheet states, and why not. */

import { formatMoneyZh } from '../../../shared/money.ts'
import { amountsDiffer, DECLARED_TOTALS } from '../../../shared/temp-payroll/checks.ts'
import {
  amountOf,
  copyLedgerRow,
  setAmount,
  TEMPORARY_AMOUNT_FIELDS,
} from '../../../shared/temp-payroll/fields.ts'
import { temporaryPersonKey } from '../../../shared/temp-payroll/people.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryPayrollRow,
  type TemporaryRowContent,
} from '../../../shared/temp-payroll/row.ts'
import { withTax } from '../../../shared/temp-payroll/tax-review.ts'
import type { NamedAmount, TemporarySheetRow } from './sheet-row.ts'

/** A line of the sheet, with its row of the month before and after the import. */
export interface ImportedPerson {
  sheetRow: TemporarySheetRow
  stored?: TemporaryPayrollRow
  row: TemporaryRowContent
}

type StatedTotal = Pick<(typeof DECLARED_TOTALS)[number], 'total'>

/** For columns that no field takes. */
export const RENAME_COLUMNS = '请把没有读入的列改成程序认识的名称，如“津贴补贴”，保存后重新导入'

/** The same for a line of the sheet and its row of the month. */
export function keyOf(row: TemporaryRowContent): string {
  return temporaryPersonKey(row).key
}

export function pairWithMonth(
  sheetRows: readonly TemporarySheetRow[],
  existing: readonly TemporaryPayrollRow[],
  rows: readonly TemporaryRowContent[],
): ImportedPerson[] {
  const [before, after] = [Map.groupBy(existing, keyOf), Map.groupBy(rows, keyOf)]
  return sheetRows.flatMap((sheetRow) => {
    const key = keyOf(sheetRow)
    const row = after.get(key)?.[0]
    return row ? [{ sheetRow, stored: before.get(key)?.[0], row }] : []
  })
}

export function findWrongTotals(person: ImportedPerson) {
  const possible = comparableTotals(person)
  return DECLARED_TOTALS.filter(({ declared, total }) => {
    const stated = person.sheetRow[declared]
    if (stated === undefined) return false
    return !possible.some((one) => one.complete[total] && !amountsDiffer(stated, one[total]))
  })
}

/** As paid and, where a tax was taken over after the sheet was made, also without that. */
export function comparableTotals(person: ImportedPerson) {
  return [person.row, withoutNewerTax(person)].map(computeTemporaryPayrollRowTotals)
}

/** Each cause with what to do about it. */
export function explainDifference(
  person: ImportedPerson,
  wrong: readonly StatedTotal[],
  afterClearing = '',
) {
  const { unread } = person.sheetRow
  const kept = findKeptAmounts(person, wrong)
  return [
    { cause: `没有读入：${namedAmountsText(unread)}`, advice: RENAME_COLUMNS, amounts: unread },
    {
      cause: `本月仍保留表中没有的${namedAmountsText(kept)}`,
      advice: `不再适用的金额，请在“校聘工资”中打开此人清空${afterClearing}`,
      amounts: kept,
    },
  ].filter(({ amounts }) => amounts.length)
}

/** What the sheet has no column for, as far as it changes one of the totals. */
export function findKeptAmounts(
  person: ImportedPerson,
  wrong: readonly StatedTotal[],
): NamedAmount[] {
  const { sheetRow } = person
  const row = withoutNewerTax(person)
  const paid = computeTemporaryPayrollRowTotals(row)
  const isMissedIn = (cleared: TemporaryRowContent) => {
    const rest = computeTemporaryPayrollRowTotals(cleared)
    return wrong.some(({ total }) => rest[total] !== paid[total])
  }
  const kept = TEMPORARY_AMOUNT_FIELDS.filter((field) => {
    if (amountOf(sheetRow, field) !== null) return false
    const cleared = copyLedgerRow(row)
    setAmount(cleared, field, 0)
    return isMissedIn(cleared)
  }).map((field) => ({ name: field.label, amount: amountOf(row, field) ?? 0 }))
  const { preTaxNetPay } = row
  if (preTaxNetPay === null || sheetRow.preTaxNetPay !== null) return kept
  const isNetPayKept = isMissedIn({ ...row, preTaxNetPay: null })
  return isNetPayKept ? [...kept, { name: '扣五险后个税前金额', amount: preTaxNetPay }] : kept
}

function withoutNewerTax({ sheetRow, stored, row }: ImportedPerson): TemporaryRowContent {
  const isNewer =
    sheetRow.otherDeductions.personalTax === null &&
    stored?.amountSources['otherDeductions.personalTax'] === 'manual'
  return isNewer ? withTax(row, 0) : row
}

/** Such as “课时费” 500.00、“餐补” 60.00 */
function namedAmountsText(amounts: readonly NamedAmount[]): string {
  return amounts.map(({ name, amount }) => `“${name}” ${formatMoneyZh(amount)}`).join('、')
}

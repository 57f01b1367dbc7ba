/** The retirees' housing subsidy, as 退休工资 and the archive hold it. */

import { normalizeIdCardKey } from '../identity.ts'
import { sameCents } from '../money.ts'
import { readNumber } from '../numbers.ts'
import type { HistorySalaryRecordInput } from '../payroll/history/history.ts'
import { historyRowsOfTable } from '../payroll/tables/history-rows.ts'
import type { SalaryRow } from '../payroll/tables/salary-people.ts'
import { toTrimmedText } from '../text.ts'

export const RETIRED_CATEGORIES = [
  { code: '003', name: '行政离休' },
  { code: '004', name: '行政退休' },
  { code: '005', name: '事业离休' },
  { code: '006', name: '事业退休' },
] as const

export type RetiredCategory = (typeof RETIRED_CATEGORIES)[number]

export type HousingAmountCell =
  { state: 'missing' } | { state: 'value'; value: number } | { state: 'invalid'; raw: string }

export interface RetiredHousingRow {
  idCard: string
  name: string
  categoryCode: string
  categoryName: string
  batchCode: string
  housing: HousingAmountCell
}

/** The housing view of a row of 退休工资, with the row it was read from. */
export interface RetiredSalaryRow extends RetiredHousingRow {
  raw: SalaryRow
}

export interface RetiredHousingDiff<Row> {
  changes: { row: Row; previous: number; current: number }[]
  newRetireeZero: Row[]
  invalidCurrent: Row[]
  unresolvedPrevious: Row[]
  baselineMissing: boolean
}

export function mapRetiredHousingRows(rows: readonly SalaryRow[]): RetiredSalaryRow[] {
  return rows.map((raw) => ({ ...housingRowOf(raw), raw })).filter(({ idCard }) => idCard)
}

/** The retirees among the records of an archived month. */
export function mapHistoryRetiredHousing(
  records: readonly HistorySalaryRecordInput[],
): RetiredHousingRow[] {
  return historyRowsOfTable('退休工资', records).map(housingRowOf)
}

/** `previous` is null when that month is not in the archive, which is not "no change". */
export function compareRetiredHousingAllowances<Row extends RetiredHousingRow>(months: {
  current: readonly Row[]
  previous: readonly RetiredHousingRow[] | null
}): RetiredHousingDiff<Row> {
  const diff: RetiredHousingDiff<Row> = {
    changes: [],
    newRetireeZero: [],
    invalidCurrent: [],
    unresolvedPrevious: [],
    baselineMissing: !months.previous,
  }
  if (!months.previous) return diff

  const currentRows = Map.groupBy(months.current, ({ idCard }) => idCard)
  const previousRows = Map.groupBy(months.previous, ({ idCard }) => idCard)
  for (const row of months.current) {
    const own = currentRows.get(row.idCard) ?? []
    const [before, second] = findPreviousRows(row, own, previousRows.get(row.idCard) ?? [])
    const previous = before?.housing.state === 'value' ? before.housing.value : 0
    // A further row is for another allowance.
    const main = own.find(({ housing }) => housing.state === 'value') ?? own[0]
    if (row.housing.state === 'missing' && row !== main && !previous) continue
    if (row.housing.state !== 'value') diff.invalidCurrent.push(row)
    else if (second || before?.housing.state === 'invalid') diff.unresolvedPrevious.push(row)
    else {
      const current = row.housing.value
      if (!sameCents(previous, current)) diff.changes.push({ row, previous, current })
      else if (!before) diff.newRetireeZero.push(row)
    }
  }
  return diff
}

/** Those of the same batch. A person's first new batch is compared with the batches that are gone. */
function findPreviousRows(
  { batchCode }: RetiredHousingRow,
  current: readonly RetiredHousingRow[],
  previous: readonly RetiredHousingRow[],
): RetiredHousingRow[] {
  const [before, now] = [previous, current].map((rows) => new Set(rows.map((row) => row.batchCode)))
  const [firstNew] = [...now].filter((code) => !before.has(code)).sort()
  return previous.filter((row) =>
    batchCode === firstNew ? !now.has(row.batchCode) : row.batchCode === batchCode,
  )
}

/** Nothing when neither names a retired category, or when code and name contradict each other. */
export function resolveRetiredCategory(code: string, name: string): RetiredCategory | undefined {
  const named = RETIRED_CATEGORIES.find((category) => name.includes(category.name))
  if (named) return !code || code === named.code ? named : undefined
  return RETIRED_CATEGORIES.find((category) => category.code === code)
}

export function parseHousingAmountCell(cell: unknown): HousingAmountCell {
  const raw = toTrimmedText(cell)
  if (!raw) return { state: 'missing' }
  const value = readNumber(raw.replaceAll(',', ''))
  return value === undefined ? { state: 'invalid', raw } : { state: 'value', value }
}

function housingRowOf(fields: Readonly<Record<string, unknown>>): RetiredHousingRow {
  return {
    idCard: normalizeIdCardKey(fields.证件号码),
    name: toTrimmedText(fields.姓名),
    categoryCode: toTrimmedText(fields.工资类别编码),
    categoryName: toTrimmedText(fields.工资类别名称),
    batchCode: toTrimmedText(fields.工资批次编码),
    housing: parseHousingAmountCell(fields.住房补贴),
  }
}

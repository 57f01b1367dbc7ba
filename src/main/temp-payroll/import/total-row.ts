/** The sheet's own total, held against the people above it. */

import { sumMoney } from '../../../shared/money.ts'
import type { SheetLayout } from './layout.ts'
import type { SheetLine } from './sheet-row.ts'

export interface TotalsDifference {
  /** What the row calls itself, and what it adds up. */
  label: string
  amountName: string
  stated: number
  people: number
}

/** 合计, 本页小计 or 共2人, but neither 保洁小计 nor 累计 */
const TOTAL_OF_ALL =
  /^(本页|本月|当月|本表|本校|全校|全部|全体|人员|工资|\d+年|\d+月)*([合小总共]计|汇总|总[额数金]|共.{1,3}人)/
/** Sums are often rounded otherwise than their parts. */
const ROUNDING = 1

/** Whoever is hidden or filtered out is read like everybody else, but missing in a SUBTOTAL. */
export function compareWithTotals(
  layout: SheetLayout,
  lines: readonly SheetLine[],
): TotalsDifference | undefined {
  const people = lines.filter(({ kind }) => kind === 'person')
  const totals = lines.filter(({ kind, row }) => kind === 'total' && row > people[0]?.row)
  const last = totals.findLast(
    (line) => TOTAL_OF_ALL.test(line.totalLabel) && comparedAmount(layout, line),
  )
  if (!last) return undefined

  const { name, columns } = comparedAmount(layout, last) ?? { name: '', columns: [] }
  const sumOf = (some: readonly SheetLine[]) =>
    sumMoney(some.flatMap((line) => columns.map((column) => line.figure(column) ?? 0)))
  // A total of a group or of a page begins after the one before it.
  const isOfPart = last.totalLabel.includes('小计')
  const starts = totals
    .filter(({ row, totalLabel }) => row < last.row && (isOfPart || totalLabel === last.totalLabel))
    .map(({ row }) => row)
  const sums = [0, ...starts].map((start) =>
    sumOf(people.filter(({ row }) => start < row && row < last.row)),
  )
  const stated = sumOf([last])
  if (sums.some((sum) => Math.abs(stated - sum) < ROUNDING)) return undefined
  const meant = Math.min(...sums.filter((sum) => sum > stated))
  const ofPeople = Number.isFinite(meant) ? meant : sums[0]
  return { label: last.totalLabel, amountName: name, stated, people: ofPeople }
}

/** The net pay where the row adds it up, else the pay nearest to it. */
function comparedAmount({ columns, amounts, statedNetPay }: SheetLayout, total: SheetLine) {
  const earnings = amounts.filter(({ field }) => field.group === 'earnings')
  const candidates = [
    { name: '实发工资', columns: [columns.declaredNetPay] },
    { name: statedNetPay?.name ?? '', columns: [statedNetPay?.column ?? -1] },
    { name: '本月实发数', columns: [columns.preTaxNetPay] },
    { name: '应发合计', columns: [columns.declaredGrossPay] },
    { name: '工资收入', columns: earnings.map(({ column }) => column) },
  ]
  return candidates
    .map(({ name, columns }) => ({
      name,
      columns: columns.filter((column) => total.figure(column) !== null),
    }))
    .find(({ columns }) => columns.length)
}

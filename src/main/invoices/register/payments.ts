/**
 * What each line of a register pays. The names say which columns may be an amount, a tax or a cut;
 * which of the amounts is paid, the numbers say: price + tax = total, bill − cut = what is paid.
 */

import { sum } from '../../../shared/lists.ts'

/** Those that say what is paid count most, a price without tax least. */
const AMOUNTS = ['paid', 'approved', 'withTax', 'bill', 'total', 'other', 'withoutTax']
export type AmountKind =
  | 'paid'
  | 'approved'
  | 'withTax'
  | 'bill'
  | 'total'
  | 'other'
  | 'withoutTax'
  | 'tax'
  | 'cut'
  | 'paidBefore'

/** Nothing in an empty cell, NaN where no number can be read, null below the first of merged cells. */
export type AmountCell = number | null | undefined

export interface AmountColumn {
  kind: AmountKind
  cells: AmountCell[]
  /** The lines where a cell begins that is merged over bills of several payees. */
  shared: ReadonlySet<number>
}

export interface Payment {
  /** NaN where the numbers leave it open, null where the line above has it. */
  amount?: AmountCell
  /** Before a tax or a cut. */
  bill?: AmountCell
}

/** What a tax adds in each line, or a cut takes; of fees to people the tax is withheld. */
interface Change {
  column: AmountColumn
  amounts: number[]
  isAdded: boolean
}

/** Line by line, `base` with its changes is `result`. */
interface Sum {
  base: AmountColumn
  changes: Change[]
  result: AmountColumn
}

interface Register {
  columns: AmountColumn[]
  sums: Sum[]
}

/** The columns stand as in the sheet, from left to right. */
export function paymentsOf(all: AmountColumn[]): Payment[] {
  const columns = columnsOfThisPayment(all)
  const used = columns.filter(isAmountInUse)
  const register = { columns, sums: findSums(columns, used) }
  const amounts = used.filter((it) => !isLimit(it, used, register))
  const named = mostTelling(amounts)
  if (!named) return all.at(0)?.cells.map(() => ({})) ?? []

  const paid = followSums(named, register)
  const cuts = changesToCome(register, paid)
  const doubts = isPaid(paid) ? [] : columns.filter((it) => isDoubt(it, paid, register))
  const contract = mostTelling(all.slice(0, -columns.length).filter(isAmountInUse))
  return readColumn(paid, amounts, register).map(({ amount, bill }, line) => {
    const isMissing = amount === undefined && contract?.cells[line]
    const isOpen = isMissing || doubts.some((it) => contradicts(it, line, amount ?? 0))
    const left = changed(amount, cuts, line)
    return {
      amount: isOpen ? Number.NaN : left,
      bill: bill ?? contract?.cells[line] ?? (left === amount ? undefined : amount),
    }
  })
}

/** Whether the line is a total of others above or below it, whatever it counts. */
export function isSumOfLines(payments: Payment[], line: number): boolean {
  const own = payments[line].amount
  if (!own) return false
  return [1, -1].some((step) => {
    let total = payments[line + step]?.amount || 0
    for (let at = line + 2 * step; total < own && payments[at]; at += step) {
      total += payments[at].amount || 0
      if (isSame(total, own)) return true
    }
    return false
  })
}

/** Before 已付金额 stands the whole contract, behind it what is paid now. */
function columnsOfThisPayment(columns: AmountColumn[]): AmountColumn[] {
  const isPaidBefore = ({ kind, cells }: AmountColumn) =>
    kind === 'paidBefore' && cells.some(Boolean)
  const behind = columns.slice(columns.findLastIndex(isPaidBefore) + 1)
  return behind.some((it) => isAmountInUse(it) && it.kind !== 'other') ? behind : columns
}

function isAmountInUse(column: AmountColumn): boolean {
  // What is paid may stay 0 until somebody has looked at the bills.
  const isUsed = (cell: AmountCell) =>
    cell === 0 ? !isPaid(column) : cell !== undefined && cell !== null
  return AMOUNTS.includes(column.kind) && column.cells.some(isUsed)
}

/** What was approved is a limit or a budget where it comes to more than the bills. */
function isLimit(column: AmountColumn, amounts: AmountColumn[], { sums }: Register): boolean {
  const bills = mostTelling(amounts.filter((it) => it !== column))
  const totalOf = ({ cells }: AmountColumn) => sum(cells.map((cell) => cell || 0))
  const isInSum = sums.some(({ base, result }) => base === column || result === column)
  return column.kind === 'approved' && !isInSum && !!bills && totalOf(column) > totalOf(bills)
}

/** A part paid before, or 申报金额 beside 发票金额: no name and no sum says what is paid now. */
function isDoubt(column: AmountColumn, paid: AmountColumn, { sums }: Register): boolean {
  const isInSum = sums.some(({ base, result }) => base === column || result === column)
  return column.kind === 'paidBefore' || (column.kind === paid.kind && column !== paid && !isInSum)
}

function contradicts({ kind, cells }: AmountColumn, line: number, amount: number): boolean {
  const other = cells[line]
  return !!other && (kind === 'paidBefore' || !isSame(other, amount))
}

function isPaid({ kind }: AmountColumn): boolean {
  return kind === 'paid' || kind === 'approved'
}

function mostTelling(amounts: AmountColumn[]): AmountColumn | undefined {
  // A bill is claimed, cut and paid from left to right.
  const inOrder = amounts.toSorted((a, b) => AMOUNTS.indexOf(a.kind) - AMOUNTS.indexOf(b.kind))
  return amounts.findLast(isPaid) ?? inOrder.at(0)
}

/** From the bill to its total with tax, and on to what a cut has left of that. */
function followSums(from: AmountColumn, register: Register): AmountColumn {
  const isPrice = !isPaid(from) && from.kind !== 'withTax'
  const next = register.sums.find(
    ({ base, changes }) =>
      base === from && (changes.some(isCut) || (isPrice && changes[0].isAdded)),
  )
  return next ? followSums(next.result, register) : from
}

function isCut({ column }: Change): boolean {
  return column.kind === 'cut'
}

function findSums(columns: AmountColumn[], amounts: AmountColumn[]): Sum[] {
  /** All of a kind together, and each alone. */
  const changesBy = (kind: AmountKind, isAdded: boolean): Change[][] => {
    const each = columns.filter((it) => it.kind === kind).map((it) => changeBy(it, isAdded))
    return [...(each.length > 1 ? [each] : []), ...each.map((it) => [it])]
  }
  const [taxes, cuts] = [changesBy('tax', true), changesBy('cut', false)]
  const both = taxes.flatMap((tax) => cuts.map((cut) => [...tax, ...cut]))
  return [...cuts, ...both, ...taxes, ...changesBy('tax', false)].flatMap((changes) =>
    amounts.flatMap((base) => {
      const expected = base.cells.map((cell, line) => changed(cell, changes, line))
      return amounts
        .filter((result) => result !== base && isSum(result, expected, base))
        .map((result) => ({ base, changes, result }))
    }),
  )
}

function changeBy(column: AmountColumn, isAdded = column.kind === 'tax'): Change {
  const amounts = column.cells.map((cell) => (isAdded ? 1 : -1) * (cell ?? 0))
  return { column, amounts, isAdded }
}

/** Most bills have no cut, and then any column fits: only those that are changed prove something. */
function isSum({ cells }: AmountColumn, expected: AmountCell[], base: AmountColumn): boolean {
  let [proofs, doubts] = [0, 0]
  cells.forEach((cell, line) => {
    if (!cell || Number.isNaN(cell) || Number.isNaN(expected[line])) return
    const lines = linesOfTotal(cells, line, expected)
    if (!lines.length) doubts++
    else if (!isSame(sum(lines.map((at) => base.cells[at] ?? 0)), cell)) proofs++
  })
  return proofs > doubts
}

function changed(amount: AmountCell, changes: Change[], line: number): AmountCell {
  if (amount === undefined || amount === null) return amount
  return changes.reduce((total, { amounts }) => total + amounts[line], amount)
}

/** Cuts behind an amount that no other column takes off, and the tax of a price without it. */
function changesToCome(
  { columns, sums }: Register,
  from: AmountColumn,
  to?: AmountColumn,
): Change[] {
  const isTaken = (column: AmountColumn) =>
    sums.some(({ changes }) => changes.some((it) => it.column === column))
  return columns
    .slice(columns.indexOf(from), to && columns.indexOf(to))
    .filter(({ kind }) => kind === 'cut' || (kind === 'tax' && from.kind === 'withoutTax'))
    .filter((column) => !isTaken(column))
    .map((column) => changeBy(column))
}

/** The column's own amounts, and what the others come to where it has none. */
function readColumn(column: AmountColumn, amounts: AmountColumn[], register: Register): Payment[] {
  const { columns, sums } = register
  const others = amounts.filter((it) => it !== column)
  const found = sums.find(({ result, base }) => result === column && others.includes(base))
  const base = found?.base ?? mostTelling(others)
  if (!base) return ownAmounts(column, [], false).map((amount) => ({ amount }))

  const before = readColumn(base, others, register)
  const changes = found?.changes ?? changesToCome(register, base, column)
  const expected = before.map(({ amount }, line) => changed(amount, changes, line))
  const isLimited = !found && (column.kind === 'approved' || isPaid(base))
  // What is paid after a cut stays 0 until somebody has looked at the bill.
  const isAfterCut = isPaid(column) && columns.some(({ kind }) => kind === 'cut')
  const cells = column.cells.map((cell) => (cell === 0 && isAfterCut ? undefined : cell))
  const isBehind = columns.indexOf(base) < columns.indexOf(column)
  const hasBill = isBehind || found?.changes.some((it) => it.isAdded || isCut(it))
  return ownAmounts({ ...column, cells }, expected, isLimited).map((amount, line) => ({
    amount,
    bill: hasBill ? (before[line].bill ?? before[line].amount) : undefined,
  }))
}

/** A total that stands for several lines is no line's amount: each gets what is expected of it. */
function ownAmounts(
  { cells, shared }: AmountColumn,
  expected: AmountCell[],
  isLimited: boolean,
): AmountCell[] {
  const own = cells.map((cell, line) => (cell === undefined ? expected[line] : cell))
  cells.forEach((cell, line) => {
    if (!cell) return
    const summed = linesOfTotal(cells, line, expected)
    if (summed.length === 1) return
    const isMore = cell > (expected[line] ?? cell) && cells[line + 1] !== null
    if (summed.length) for (const at of summed) own[at] = expected[at]
    else if (shared.has(line))
      for (const at of linesBeside(cells, line, 1)) own[at] = expected[at] ?? Number.NaN
    else if (isMore) {
      const cutTogether = linesCutTogether(cells, line, expected)
      for (const at of cutTogether) own[at] = Number.NaN
      if (!cutTogether.length && isLimited) own[line] = expected[line]
    }
  })
  return own
}

/** Their total is less than their bills, and nobody can tell which of them was cut. */
function linesCutTogether(cells: AmountCell[], line: number, bills: AmountCell[]): number[] {
  const total = cells[line] ?? 0
  const isBelowBills = (lines: number[]) =>
    lines.length > 1 && total < sum(lines.map((at) => bills[at] ?? 0))
  return [1, -1].map((step) => linesBeside(cells, line, step)).find(isBelowBills) ?? []
}

/** The lines that a total adds up: from its own downwards or, where it stands below them, upwards. */
function linesOfTotal(cells: AmountCell[], line: number, amounts: AmountCell[]): number[] {
  if (isSame(amounts[line] ?? 0, cells[line] ?? 0)) return [line]
  for (const step of [1, -1]) {
    const lines = linesBeside(cells, line, step)
    let total = 0
    // A red invoice was taken off the others' payment, and gets none of its own.
    if (lines.length > 1 && lines.some((at) => (amounts[at] ?? 0) < 0)) continue
    const end = lines.findIndex((at) => {
      total += amounts[at] ?? 0
      return isSame(total, cells[line] ?? 0)
    })
    if (end >= 0) return lines.slice(0, end + 1)
  }
  return []
}

/** The cell's line, and those next to it whose cells are empty or merged with it. */
function linesBeside(cells: AmountCell[], line: number, step: number): number[] {
  const beside = cells[line + step]
  const lines = [line]
  // What is merged with a cell above belongs to that one.
  if (beside === undefined || (beside === null && step > 0))
    for (let at = line + step; at >= 0 && at < cells.length && cells[at] === beside; at += step)
      lines.push(at)
  return lines
}

/** An invoice may round the tax of each of its goods. */
function isSame(a: number, b: number): boolean {
  return Math.abs(a - b) < 0.015
}

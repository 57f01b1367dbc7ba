/** Totals that stand in a line's own columns, though they are for several lines. */

import { sum } from '../../../shared/lists.ts'
import {
  type AmountLine,
  agree,
  amountIn,
  amountOf,
  isAmount,
  isSame,
  type Payment,
  paymentOf,
} from './payments.ts'

/** Lines that have a total together, and what each of them comes to without it. */
interface Group {
  places: number[]
  shares: number[]
}

/** What each line pays. Of a total for several lines each gets its own share. */
export function paymentsOf(lines: AmountLine[], payees: string[]): Payment[] {
  for (const column of lines.at(0)?.keys() ?? [])
    for (const first of lines.keys()) shareTotal(lines, payees, column, first)
  return lines.map(paymentOf)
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

function shareTotal(lines: AmountLine[], payees: string[], column: number, first: number) {
  const line = lines[first]
  const cell = line[column]
  const total = amountIn(cell)
  const isMerged = lines[first + 1]?.[column].value === null
  if (!total || !isAmount(cell) || !(isMerged || amountOf(line) === cell)) return

  const groups = [1, -1].flatMap((step) => groupsBeside(lines, payees, column, first, step))
  const shared = groups.find(({ shares }) => countOfSum(shares, total, isMerged) > 1)
  const setShares = ({ places, shares }: Group) => {
    for (const [place, at] of places.entries())
      lines[at][column] = { ...lines[at][column], value: shares[place] }
  }
  if (shared) {
    const count = countOfSum(shared.shares, total, isMerged)
    return setShares({ ...shared, places: shared.places.slice(0, count) })
  }
  // For less than all of them together, and nobody can tell how much less each gets.
  const others = line.filter((it) => isAmount(it) && it !== cell && it.value)
  const isForSeveral = ({ places, shares }: Group) =>
    isMerged
      ? shares.some(Boolean) || places.some((at) => payees[at] !== payees[first])
      : shares[0] > 0 && shares[0] < total && total < sum(shares) && !agree(cell, others, line)
  const open = groups.find(isForSeveral)
  if (open) setShares({ ...open, shares: open.places.map(() => Number.NaN) })
}

/** The line with those next to it whose cells are empty or merged with it; without and with tax. */
function groupsBeside(
  lines: AmountLine[],
  payees: string[],
  column: number,
  first: number,
  step: number,
): Group[] {
  const beside = lines[first + step]?.[column].value
  if (beside !== undefined && (beside !== null || step < 0)) return []
  const places = [first]
  const isOfGroup = (at: number) =>
    lines[at]?.[column].value === beside && (beside === null || payees[at] === payees[first])
  for (let at = first + step; lines[at] && isOfGroup(at); at += step) places.push(at)
  // Where only the first line has an amount, or it is merged, that too is for all of them.
  const isForAll = (other: number) => {
    const below = places.slice(1).map((at) => lines[at][other].value)
    const isAlone = isAmount(lines[first][other]) && below.every((it) => it === undefined)
    return isAlone || below.includes(null)
  }
  const others = [...lines[first].keys()].filter((it) => it !== column && !isForAll(it))
  const rest = places.map((at) => others.map((it) => lines[at][it]))
  const shares = rest.map((line) => paymentOf(line).amount || 0)
  // A red invoice was taken off the others' payment, and gets none of its own.
  if (places.length < 2 || shares.some((share) => share < 0)) return []
  const taxes = rest.map((line) => sum(line.filter(({ kind }) => kind === 'tax').map(amountIn)))
  return [
    { places, shares },
    { places, shares: shares.map((share, at) => share + taxes[at]) },
  ]
}

/** How many of the first ones come to the total. One that is merged is for all of them. */
function countOfSum(shares: number[], total: number, isMerged: boolean): number {
  if (isMerged) return isSame(sum(shares), total) ? shares.length : 0
  let left = total
  const last = shares.findIndex((share) => {
    left -= share
    return isSame(left, 0)
  })
  return last + 1
}

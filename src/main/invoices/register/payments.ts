/**
 * What a line of a register pays. What the sheet calls paid stands as it is written. Any other
 * amount counts only where the rest of the line agrees; where it doesn't, the line is asked about.
 */

import { sum } from '../../../shared/lists.ts'
import { roundMoney } from '../../../shared/money.ts'

/** Those that say what is paid count most. The last two count only where there is no other. */
const AMOUNTS = ['paid', 'decided', 'withTax', 'amount', 'withoutTax', 'source', 'unclear'] as const
export type AmountKind =
  | (typeof AMOUNTS)[number]
  | 'tax'
  | 'cut'
  | 'paidBefore'
  /** A part, a limit, what is left over, a number of things: nothing that could be due. */
  | 'other'
  /** Whatever else may be money: a fee, or what the school bears of it. */
  | 'number'

const MOST_PARTS = 10

export interface AmountCell {
  kind: AmountKind
  /** Nothing in an empty cell, NaN for what nobody can tell, null below the first of merged cells. */
  value: number | null | undefined
}

/** The cells of a line that may hold numbers, from left to right. */
export type AmountLine = AmountCell[]

export interface Payment {
  /** NaN where the line leaves it open, null where the line above has it. */
  amount: AmountCell['value']
  /** Before a tax or a cut. */
  bill?: number
}

export function isAmount({ kind }: { kind: AmountKind }): boolean {
  return (AMOUNTS as readonly string[]).includes(kind)
}

export function paymentOf(cells: AmountLine): Payment {
  const own = amountOf(cells)
  const hasWhole = own?.kind !== 'source'
  // What 财政 and 自筹 give are then parts of it.
  const line = cells.map(
    (it): AmountCell => (hasWhole && it.kind === 'source' ? { ...it, kind: 'other' } : it),
  )
  if (!own) {
    if (line.some(({ value }) => value === null)) return { amount: null }
    // Under a name that tells too little
    return {
      amount: line.some(({ kind, value }) => kind === 'number' && value) ? Number.NaN : undefined,
    }
  }
  const amount = own.kind === 'unclear' ? Number.NaN : amountIn(own)
  const isAlike = hasWhole ? isAmount : mayBeDue
  const others = line.filter((it) => isAlike(it) && it !== own && it.value)
  // Not a part of it, but the whole bill or its price without tax
  const bill = others.map(amountIn).find((value) => value * 1.14 > amount)
  if (Number.isNaN(amount) || isOpen(own, others, line)) return { amount: Number.NaN, bill }
  const left = roundMoney(amount + sum(changesOf(own, others, line)))
  return { amount: left, bill: bill ?? (left === amount ? undefined : amount) }
}

/** The rightmost of the most telling kind. */
export function amountOf(line: AmountLine): AmountCell | undefined {
  const filled = line.filter((it) => isAmount(it) && typeof it.value === 'number')
  // A total may not have been worked out yet, but a decision may be that nothing is due.
  const isTelling = ({ kind, value }: AmountCell) =>
    value !== 0 || kind === 'paid' || kind === 'decided'
  const kind = AMOUNTS.find((kind) => filled.some((it) => it.kind === kind && isTelling(it)))
  return filled.findLast((it) => it.kind === kind && isTelling(it)) ?? filled.at(-1)
}

/** Whether the line says something else too, so that only the clerk can tell. */
function isOpen(own: AmountCell, others: AmountCell[], line: AmountLine): boolean {
  if (own.kind === 'paid') return !agree(own, others.filter(isPaid), line)
  const paidBefore = line.findLastIndex(({ kind, value }) => kind === 'paidBefore' && value)
  const isAllCut = line.some(
    (it) => it.kind === 'cut' && isSame(Math.abs(amountIn(it)), amountIn(own)),
  )
  const behind = line.slice(line.indexOf(own) + 1)
  return (
    (paidBefore >= 0 && !isInstalment(own, line, paidBefore)) ||
    (isAllCut && !others.some((it) => amountIn(it) > amountIn(own))) ||
    behind.some((it) => isWorkedOut(it, own, line)) ||
    !agree(
      own,
      others.filter((it) => line.indexOf(it) > paidBefore),
      line,
    )
  )
}

function isPaid({ kind }: AmountCell): boolean {
  return kind === 'paid'
}

/** Before 已付金额 stands the whole contract, and behind it what is paid now. */
function isInstalment(own: AmountCell, line: AmountLine, paidBefore: number): boolean {
  const both = amountIn(own) + amountIn(line[paidBefore])
  const isContract = line.slice(0, paidBefore).some((it) => amountIn(it) >= both)
  return isContract && line.indexOf(own) > paidBefore
}

/** Each may belong to another one that does: price + tax = total, total − cut = what is paid. */
export function agree(own: AmountCell, others: AmountCell[], line: AmountLine): boolean {
  const known = [own]
  for (const it of known)
    known.push(...others.filter((other) => !known.includes(other) && belongsTo(it, other, line)))
  return known.length > others.length
}

function belongsTo(own: AmountCell, other: AmountCell, line: AmountLine): boolean {
  const [due, amount] = [own, other].map(amountIn)
  const before = line.slice(0, line.indexOf(own))
  const isHigher = amount > due
  if (isSame(amount, due) || isFactor(other, line) || other.kind === 'unclear') return true
  // A decision may be lower than the bill, and a total with tax is higher than the price.
  if (before.includes(other) && own.kind === (isHigher ? 'decided' : 'withTax')) return true
  // What has made the amount less stands before it, and is no amount of its own.
  const rest = (isHigher ? before.filter((it) => !isAmount(it)) : line)
    .filter((it) => it !== own && it !== other && it.value)
    .map(amountIn)
  const difference = Math.abs(due - amount)
  return rest.some((by) => isSame(difference, Math.abs(by))) || isSumOf(due - amount, rest)
}

/** Of a few of them: a wide sheet has more sums than can be tried. */
function isSumOf(total: number, numbers: number[]): boolean {
  const parts = numbers.filter((it) => it > 0 && it < total + 0.01).toSorted((a, b) => b - a)
  const isRest = (rest: number, from: number): boolean =>
    parts
      .slice(from, MOST_PARTS)
      .some((part, at) => isSame(part, rest) || (part < rest && isRest(rest - part, from + at + 1)))
  return isRest(total, 0)
}

/** A price, or what a discount is taken off: multiplied by a number beside it, it gives an amount. */
function isFactor(cell: AmountCell, line: AmountLine): boolean {
  // One of a thing would make a factor of every amount.
  const counts = line.filter((it) => !isAmount(it) && it.value !== 1).map(amountIn)
  return line
    .filter((it) => isAmount(it) && it.value)
    .some((it) => counts.some((count) => isSame(count * amountIn(cell), amountIn(it))))
}

/** The sheet goes on from the amount: total − others' share = ours. */
function isWorkedOut(cell: AmountCell, own: AmountCell, line: AmountLine): boolean {
  const [from, result] = [own, cell].map(amountIn)
  if (!mayBeDue(cell) || !result || isSame(from, result)) return false
  return line
    .filter((it) => it !== own && it !== cell && it.value)
    .map((it) => Math.abs(amountIn(it)))
    .some((by) => isSame(by, Math.abs(from - result)))
}

function mayBeDue(cell: AmountCell): boolean {
  return cell.kind === 'number' || (isAmount(cell) && cell.kind !== 'withoutTax')
}

/**
 * A cut behind a claim is still to be taken off, and so is one before it where the line has what it
 * leaves: 金额 960, 个税 40, 应发合计 1000. What is below its bill has been cut already.
 */
function changesOf(own: AmountCell, others: AmountCell[], line: AmountLine): number[] {
  const isCut = isPaid(own) || others.some((it) => amountIn(it) > amountIn(own))
  const cuts = line.filter(({ kind }) => kind === 'cut').map((it) => Math.abs(amountIn(it)))
  const left = amountIn(own) - sum(cuts)
  const hasLeft = own.kind !== 'withTax' && others.some((it) => isSame(amountIn(it), left))
  const from = hasLeft ? 0 : line.indexOf(own)
  return line.slice(from).map((it) => {
    if (it.kind === 'cut') return isCut ? 0 : -Math.abs(amountIn(it))
    return it.kind === 'tax' && own.kind === 'withoutTax' ? amountIn(it) : 0
  })
}

export function amountIn({ value }: AmountCell): number {
  return value ?? 0
}

/** An invoice may round the tax of each of its goods. */
export function isSame(a: number, b: number): boolean {
  return Math.abs(a - b) < 0.015
}

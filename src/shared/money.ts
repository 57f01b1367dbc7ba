import { toTrimmedText, withoutBlanks } from './text.ts'

const chineseMoney = new Intl.NumberFormat('zh-CN', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
})

/** Rounds to whole cents, half a cent upwards. */
export function roundMoney(value: number): number {
  const stored = value * 100
  const isNearHalf = Math.abs(stored - Math.round(stored)) > 0.4
  // 2.135 is stored as 2.13499…; fifteen digits bring back the half cent that was meant.
  const cents = Math.round(isNearHalf ? Number(stored.toPrecision(15)) : stored)
  return cents / 100 + 0 // + 0 turns -0 into 0
}

/** Rounds the number as it is stored, so 1.005 gives 1; what is not finite counts 0. */
export function roundCents(value: number): number {
  return Number.isFinite(value) ? Math.round(value * 100) / 100 + 0 : 0
}

export function sameCents(a: number, b: number): boolean {
  return roundCents(a) === roundCents(b)
}

/** Rounds half a cent away from zero, so that an amount and its negative round alike. */
export function roundCentsHalfAway(value: number): number {
  return (Math.sign(value) * Math.floor(Math.abs(value) * 100 + 0.5)) / 100 + 0
}

/** The whole cents of an amount, rounded as `roundMoney` does. */
export function toCents(amount: number): number {
  return Math.round(roundMoney(amount) * 100)
}

/** Adds whole cents, so that no fraction of a cent builds up. */
export function sumMoney(amounts: readonly number[]): number {
  return amounts.reduce((cents, amount) => cents + toCents(amount), 0) / 100
}

/**
 * The amounts in whole cents that add up to `total`. What rounding leaves goes to those that it
 * changed most; an amount that was whole already stays, and so does a true difference.
 */
export function roundTogether(amounts: readonly number[], total: number): number[] {
  const cents = amounts.map(toCents)
  const missing = toCents(total) - cents.reduce((sum, each) => sum + each, 0)
  const step = Math.sign(missing)
  const roundedAway = (at: number) => step * (amounts[at] * 100 - cents[at])
  const changed = [...amounts.keys()]
    .filter((at) => Math.abs(roundedAway(at)) > 0.001)
    .sort((a, b) => roundedAway(b) - roundedAway(a))
  if (changed.length >= Math.abs(missing))
    for (const at of changed.slice(0, Math.abs(missing))) cents[at] += step
  return cents.map((each) => each / 100)
}

/** The amount that a cell holds, commas allowed; whatever is no number counts 0. */
export function parseNumberLoose(value: unknown): number {
  const number = typeof value === 'number' ? value : Number(withoutCommas(value))
  return Number.isFinite(number) ? number : 0
}

/** Reads a plain number, commas allowed, and keeps any other text as it is. */
export function parseNumberOrKeepText(value: unknown): number | string {
  if (typeof value === 'number') return parseNumberLoose(value)
  const text = withoutCommas(value)
  return /^-?\d+(\.\d+)?$/.test(text) ? Number(text) : toTrimmedText(value)
}

/**
 * An amount as people type and paste it; null for nothing, undefined for anything else. A comma only
 * parts thousands: “100,50” is a slip of one key, and 10,050 would be paid.
 */
export function readTypedAmount(text: string): number | null | undefined {
  // Where Chinese is typed, the key of the decimal point gives “。”.
  const plain = withoutBlanks(text.normalize('NFKC')).replace('。', '.')
  if (!plain) return null
  const isNumber = /^[-+]?(\d+(,\d{3})*(\.\d*)?|\.\d+)$/.test(plain)
  return isNumber ? roundMoney(Number(plain.replaceAll(',', ''))) : undefined
}

export function formatMoneyZh(value: number): string {
  return chineseMoney.format(roundMoney(value))
}

function withoutCommas(value: unknown) {
  return toTrimmedText(value).normalize('NFKC').replaceAll(',', '')
}

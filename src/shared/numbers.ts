import { toTrimmedText } from './text.ts'

/** The number that a cell or a field holds; nothing when it is empty or holds none. */
export function readNumber(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined
  const number = Number(toTrimmedText(value) || Number.NaN)
  return Number.isFinite(number) ? number : undefined
}

export function readWholeNumber(value: unknown): number | undefined {
  const number = readNumber(value)
  return Number.isInteger(number) ? number : undefined
}

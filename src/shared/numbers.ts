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

export function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, value))
}

/** An id, a version or a row's number. */
export function isPositiveInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1
}

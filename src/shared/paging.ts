import { clamp } from './numbers.ts'

/** What a query asks for, in whole numbers and within bounds; what is no number counts as absent. */
export function pageOf(
  query: { limit?: number; offset?: number },
  { usualLimit, highestLimit }: { usualLimit: number; highestLimit: number },
): { limit: number; offset: number } {
  return {
    limit: clamp(wholeNumber(query.limit) ?? usualLimit, 1, highestLimit),
    offset: clamp(wholeNumber(query.offset) ?? 0, 0, Number.MAX_SAFE_INTEGER),
  }
}

function wholeNumber(value: unknown): number | undefined {
  const number = Math.trunc(Number(value ?? Number.NaN))
  return Number.isNaN(number) ? undefined : number
}

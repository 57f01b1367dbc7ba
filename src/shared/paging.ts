/** What a query asks for, in whole numbers and within bounds; what is no number counts as absent. */
export function pageOf(
  query: { limit?: number; offset?: number },
  { usualLimit, highestLimit }: { usualLimit: number; highestLimit: number },
): { limit: number; offset: number } {
  return {
    limit: Math.min(Math.max(wholeNumber(query.limit) ?? usualLimit, 1), highestLimit),
    offset: Math.min(Math.max(wholeNumber(query.offset) ?? 0, 0), Number.MAX_SAFE_INTEGER),
  }
}

function wholeNumber(value: unknown): number | undefined {
  const number = Math.trunc(Number(value ?? Number.NaN))
  return Number.isNaN(number) ? undefined : number
}

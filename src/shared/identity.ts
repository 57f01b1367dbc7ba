/** The form in which identity numbers are compared. */
export function normalizeIdCardKey(value: unknown): string {
  return String(value ?? '')
    .replace(/[,\s]+/g, '')
    .toUpperCase()
}

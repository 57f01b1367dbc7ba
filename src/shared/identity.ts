/** The form in which identity numbers are compared. */
export function normalizeIdCardKey(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC') // Full-width digits
    .replace(/[,\s\p{Cf}]+/gu, '') // Copied text may bring marks that nobody sees.
    .toUpperCase()
}

/** The form in which codes are compared: a csv file saved by Excel has lost the zeros of 001. */
export function normalizeCodeKey(value: unknown): string {
  return normalizeIdCardKey(value).replace(/^0+(?=\d+$)/, '')
}

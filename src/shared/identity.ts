/** The form in which identity numbers are compared. */
export function normalizeIdCardKey(value: unknown): string {
  const text = String(value ?? '')
  // Nearly all are in that form already, and a start compares everybody.
  if (/^[\dX]*$/.test(text)) return text
  return text
    .normalize('NFKC') // Full-width digits
    .replace(/[,\s\p{Cf}]+/gu, '') // Copied text may bring marks that nobody sees.
    .toUpperCase()
}

/** Has the shape of an identity number, the old one of 15 digits included. */
export function isIdCard(value: unknown): boolean {
  return /^(\d{15}|\d{17}[\dX])$/.test(normalizeIdCardKey(value))
}

export function isIdCard18(value: unknown): boolean {
  return /^\d{17}[\dX]$/.test(normalizeIdCardKey(value))
}

/** The form in which codes are compared: a csv file saved by Excel has lost the zeros of 001. */
export function normalizeCodeKey(value: unknown): string {
  return normalizeIdCardKey(value).replace(/^0+(?=\d+$)/, '')
}

/**
 * The form in which bank accounts are stored, compared and sent: banks print them in groups of four.
 * Hyphens and letters are part of some.
 */
export function normalizeAccount(value: unknown): string {
  return String(value ?? '')
    .replace(/[\s\p{Cf}]+/gu, '')
    .replace(/[０-９]/g, (digit) => digit.normalize('NFKC'))
}

/**
 * The form in which people's names are compared: offices space a name of two signs to the width of
 * three, and write the middle dot of a long one in several ways.
 */
export function normalizeNameKey(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC')
    .replace(/[\s\p{Cf}]+/gu, '')
    .replace(/[•‧∙⋅・●。.]/g, '·')
    .toUpperCase()
}

export function isSameName(one: unknown, other: unknown): boolean {
  return normalizeNameKey(one) === normalizeNameKey(other)
}

/** Excel keeps 15 digits of a number; an identity number beyond that has lost its end. */
const FIRST_NUMBER_WITH_LOST_DIGITS = 1e15
/** So the same number stands in a csv file that Excel has saved. */
const TEXT_WITH_LOST_DIGITS = /^\d(\.\d+)?E\+(1[5-9]|[2-9]\d)$/i

export function hasLostDigits(value: unknown, text: string | null): boolean {
  return typeof value === 'number'
    ? value >= FIRST_NUMBER_WITH_LOST_DIGITS
    : text !== null && TEXT_WITH_LOST_DIGITS.test(text.trim())
}

/** The forms in which what two worksheets say of a person is compared. */

import { toTrimmedText, withoutBlanks } from '../text.ts'

const YEAR_AND_MONTH = /^(\d{4})(?:[年/.-](\d\d?)月?|(0[1-9]|1[0-2]))$/
const FULL_DATE = /^(\d{4})[年/.-]?(\d\d?)[月/.-]?(\d\d?)日?$/

export function plainForm(value: unknown): string {
  return withoutBlanks(value).toUpperCase()
}

/** 汉族 is 汉. */
export function ethnicityForm(value: unknown): string {
  return withoutBlanks(value).replace(/族$/, '')
}

/** 1990-12-05, or 1990-12 where the text names no day: 1990.12 is December, not 2 January. */
export function dateForm(value: unknown): string {
  const text = toTrimmedText(value).replace(/\s+00:00:00$/, '')
  const [, ...parts] = YEAR_AND_MONTH.exec(text) ?? FULL_DATE.exec(text) ?? []
  return (
    parts
      .filter(Boolean)
      .map((part) => part.padStart(2, '0'))
      .join('-') || plainForm(text)
  )
}

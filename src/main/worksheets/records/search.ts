import { type WorksheetColumn, worksheetColumnType } from '../../../shared/worksheets/worksheets.ts'
import { quoteIdentifier } from '../../app/database/index.ts'

/** Finds the text, which is bound as the first parameter, in any of the columns. */
export function searchFilterSql(columns: readonly WorksheetColumn[], text: string): string {
  const { TEXT = [], REAL = [] } = Object.groupBy(columns, worksheetColumnType)
  const nameOf = ({ columnName }: WorksheetColumn) => quoteIdentifier(columnName)
  // Without a wildcard, or a letter whose case is to be ignored, the quicker `instr` finds the same.
  const holdsText = /[%_a-z]/i.test(text)
    ? (name: string) => `${name} LIKE '%' || ?1 || '%'`
    : (name: string) => `instr(${name}, ?1)`
  // Turning every amount into text takes most of a search's time. Above infinity there are only
  // texts, and to compare with a number costs half of what it does with ''.
  const amountHoldsText = canBeInNumber(text)
    ? holdsText
    : (name: string) => `(${name} > 9e999 AND ${holdsText(name)})`
  return [...TEXT.map(nameOf).map(holdsText), ...REAL.map(nameOf).map(amountHoldsText)].join(' OR ')
}

/** The text of a stored number has 17 digits at most, so it never contains an identity number. */
function canBeInNumber(text: string): boolean {
  return /^[-+.\deinf%_]*$/i.test(text) && !/[1-9]\d{17}/.test(text)
}

import { type WorksheetColumn, worksheetColumnType } from '../../../shared/worksheets/worksheets.ts'
import { quoteIdentifier } from '../../app/database/index.ts'

/** Finds the text in any of the columns; its pattern is bound as the first parameter. */
export function searchFilterSql(columns: readonly WorksheetColumn[], text: string): string {
  return columns
    .map((column) => {
      const name = quoteIdentifier(column.columnName)
      // Turning every amount into text takes most of a search's time. Above infinity there are only
      // texts, and to compare with a number costs half of what it does with ''.
      const mayHoldAmounts = worksheetColumnType(column) === 'REAL'
      return mayHoldAmounts && !canBeInNumber(text)
        ? `(${name} > 9e999 AND ${name} LIKE ?1)`
        : `${name} LIKE ?1`
    })
    .join(' OR ')
}

/** The text of a stored number has 17 digits at most, so it never contains an identity number. */
function canBeInNumber(text: string): boolean {
  return /^[-+.\deinf%_]*$/i.test(text) && !/[1-9]\d{17}/.test(text)
}

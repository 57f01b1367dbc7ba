import { columnIndex, columnLetter } from '../../shared/columns.ts'

const COLUMN = String.raw`\$?[A-Z]{1,3}`
const ROW = String.raw`\$?\d+`
/** Texts, quoted sheet names and brackets are matched only to be passed over. */
const LITERAL_OR_REFERENCE = new RegExp(
  String.raw`"[^"]*"|'[^']*'|\[[^\]]*\]|(?<![\p{L}\d_.$])(${COLUMN}${ROW}|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\p{L}\d_.(!])`,
  'gu',
)

/** The formula as it reads when copied so many rows down and columns to the right. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shiftPart = (part: string) => {
    if (part.startsWith('$')) return part
    return /\d/.test(part) ? String(Number(part) + rows) : columnLetter(columnIndex(part) + columns)
  }
  return formula.replace(LITERAL_OR_REFERENCE, (text, reference?: string) =>
    reference ? reference.replace(/\$?(?:[A-Z]+|\d+)/g, shiftPart) : text,
  )
}

import { type CellObject, read, SSF, set_cptable, utils, type WorkSheet } from '@e965/xlsx'
import { isZip, packUncompressed, readCheckedArchive, WorkbookRefusal } from './archive.ts'
import { CHINESE_FORMATS, hasNoResult, shownText } from './cell-text.ts'
import { isMacroModule, withKnownMacroSheets, withoutMacroModules } from './macro-modules.ts'
import { tooFarOut, type Workbook, type WorkbookSheet } from './workbook.ts'
import { hasLostBlock } from './xls-records.ts'

export interface WorkbookReadOptions {
  /** Only for `readWorkbookBuffer`: how its text argument is to be understood. */
  type?: 'base64' | 'buffer' | 'string'
  /** Date cells carry a date instead of their serial number. */
  cellDates?: boolean
  /** Column widths and hidden columns come along. */
  cellStyles?: boolean
  /** Tells which cells hold a formula. */
  cellFormula?: boolean
  /** Reads only so many rows of each sheet. */
  sheetRows?: number
  /** Of a csv file. */
  codepage?: number
}

type Cells = (CellObject | undefined)[][]

const MAX_ROWS = 200_000
const MAX_TEXT_LENGTH = 64 * 1024 * 1024

export async function parseWorkbook(
  bytes: Buffer,
  {
    cellDates = false,
    cellStyles = false,
    cellFormula = false,
    sheetRows,
    codepage,
  }: WorkbookReadOptions,
): Promise<Workbook> {
  const isArchive = isZip(bytes)
  if (!isArchive) set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  for (const [id, format] of CHINESE_FORMATS) SSF.load(format, id)
  const source = isArchive ? await packUncompressed(await readCheckedSheets(bytes)) : bytes
  const book = read(source, {
    type: 'buffer',
    dense: true,
    cellNF: true,
    cellFormula,
    cellHTML: false,
    // Text files keep 001 as it stands.
    raw: true,
    cellDates,
    cellStyles,
    sheetRows,
    codepage,
  })
  if (isCompoundFile(bytes) && hasLostBlock(bytes)) throw new Error('block lost')
  const options = {
    withColumns: cellStyles,
    isDate1904: book.Workbook?.WBProps?.date1904 ?? false,
    budget: { textLength: 0 },
  }
  const sheets = book.SheetNames.flatMap((name, position) => {
    const sheet = book.Sheets[name]
    if (!sheet && isCompoundFile(bytes) && isMacroModule(bytes, position)) return []
    // The reader leaves out a sheet that fails, without a word.
    if (!sheet) throw new Error('sheet missing')
    return toWorkbookSheet(name, sheet, options)
  })
  // What the reader does not know it takes for a text table, whatever it holds.
  const [firstCells]: Cells = book.Sheets[book.SheetNames[0]]?.['!data'] ?? []
  if (!isArchive && !isXls(bytes) && firstCells?.some((cell) => String(cell?.v).includes('\0')))
    throw new Error('unknown content')
  return { sheets }
}

function isCompoundFile(bytes: Buffer): boolean {
  return bytes.toString('hex', 0, 8) === 'd0cf11e0a1b11ae1'
}

/** The oldest ones, and some exports, are bare records without the compound file around them. */
export function isXls(bytes: Buffer): boolean {
  return isCompoundFile(bytes) || /^090[0248]/.test(bytes.toString('hex', 0, 2))
}

/** Adds what the reader does not know or would leave out. */
async function readCheckedSheets(bytes: Buffer): Promise<Map<string, Buffer>> {
  const contents = await readCheckedArchive(bytes)
  for (const [name, content] of contents) {
    if (/worksheets[\\/][^\\/]+\.xml$/i.test(name)) contents.set(name, markMissingResults(content))
    if (/workbook\.xml$/i.test(name)) contents.set(name, withoutMacroModules(content))
    if (/workbook\.xml\.rels$/i.test(name)) contents.set(name, withKnownMacroSheets(content))
    if (/styles\.xml$/i.test(name)) contents.set(name, addChineseFormats(content))
  }
  return contents
}

/** In front of the file's own formats, so that those count. */
function addChineseFormats(styles: Buffer): Buffer {
  const formats = [...CHINESE_FORMATS]
    .map(
      ([id, format]) =>
        `<numFmt numFmtId="${id}" formatCode="${format.replaceAll('"', '&quot;')}"/>`,
    )
    .join('')
  const text = styles.toString()
  return Buffer.from(
    /<(\w+:)?numFmts\b[^<>]*[^/]>/.test(text)
      ? text.replace(/<(\w+:)?numFmts\b[^<>]*>/, (start) => start + formats)
      : text.replace(/<(\w+:)?cellXfs\b/, (next) => `<numFmts>${formats}</numFmts>${next}`),
  )
}

function markMissingResults(sheet: Buffer): Buffer {
  if (!sheet.includes('<f') && !sheet.includes(':f')) return sheet
  // Some programs write every element with a prefix: <x:c>.
  const formulaWithoutResult =
    /<((?:\w+:)?)c\b([^<>]*)>\s*(<\1f\b[^<>]*(?:\/>|>[^<]*<\/\1f>))(?:\s*<\1v\s*\/>|\s*<\1v><\/\1v>)?\s*<\/\1c>/g
  return Buffer.from(
    sheet
      .toString('latin1')
      .replace(formulaWithoutResult, (cell, prefix: string, attributes: string, formula: string) =>
        /\bt="str"/.test(attributes)
          ? cell
          : `<${prefix}c${attributes.replace(' t="e"', '')}>${formula}<${prefix}v>NaN</${prefix}v></${prefix}c>`,
      ),
    'latin1',
  )
}

interface SheetOptions {
  withColumns: boolean
  isDate1904: boolean
  /** Shared by all sheets of a workbook. */
  budget: { textLength: number }
}

function toWorkbookSheet(name: string, sheet: WorkSheet, options: SheetOptions): WorkbookSheet {
  const data: Cells = sheet['!data'] ?? []
  const start = startOfUsedRange(data, sheet['!ref'])
  const result: WorkbookSheet = {
    name,
    firstRow: start.r,
    firstColumn: start.c,
    rows: [],
    values: [],
    failedCells: [],
    merges: (sheet['!merges'] ?? []).map(({ s, e }) => ({
      firstRow: s.r - start.r,
      firstColumn: s.c - start.c,
      lastRow: e.r - start.r,
      lastColumn: e.c - start.c,
    })),
  }
  const rowLimit = start.r + MAX_ROWS
  const lastRow = data.findLastIndex((cells) => cells?.some(isFilled))
  if (lastRow >= rowLimit)
    throw new WorkbookRefusal(tooFarOut(name, lastRow, data[lastRow].findLastIndex(isFilled)))

  // Beyond the limit there are at most cells that are only formatted.
  for (let row = start.r; row < Math.min(data.length, rowLimit); row++) {
    const texts: (string | null)[] = []
    const values: (number | boolean | Date | null)[] = []
    const cells = data[row] ?? []
    for (let column = start.c; column < cells.length; column++) {
      const cell = cells[column]
      const text = cell ? shownText(cell, options.isDate1904) : ''
      texts.push(text === '' ? null : text)
      values.push(cell ? plainValue(cell) : null)
      options.budget.textLength += text.length
      if (cell?.f !== undefined || cell?.F) {
        result.formulaCells ??= []
        result.formulaCells.push({ row: row - start.r, column: column - start.c })
      }
      if (cell && hasFailed(cell))
        result.failedCells.push({
          row: row - start.r,
          column: column - start.c,
          ...(cell.t === 'e' && { error: text }),
        })
    }
    // One cell can show a long text that the file holds only once, for a million others.
    if (options.budget.textLength > MAX_TEXT_LENGTH)
      throw new WorkbookRefusal('Excel 文件解压后过大')
    result.rows.push(texts)
    result.values.push(values)
  }
  if (options.withColumns) {
    const declared = sheet['!ref'] ? utils.decode_range(sheet['!ref']).e.c + 1 - start.c : 0
    result.columnCount = result.rows.reduce((count, row) => Math.max(count, row.length), declared)
    result.columns = Array.from(sheet['!cols'] ?? [])
      .slice(start.c)
      .map((column) => ({ pixelWidth: column?.wpx, isHidden: column?.hidden ?? false }))
  }
  return result
}

/** A file may declare a range that leaves out its first cells. */
function startOfUsedRange(
  data: Cells,
  declaredRange: string | undefined,
): { r: number; c: number } {
  const start = declaredRange ? utils.decode_range(declaredRange).s : { r: 0, c: 0 }
  data.forEach((cells, row) => {
    const column = cells.findIndex((cell) => cell !== undefined)
    if (column < 0) return
    start.r = Math.min(start.r, row)
    start.c = Math.min(start.c, column)
  })
  return start
}

function isFilled(cell: CellObject | undefined): boolean {
  return cell?.v !== undefined
}

function plainValue(cell: CellObject): number | boolean | Date | null {
  const { v: value } = cell
  if (cell.t === 'e' || hasFailed(cell)) return null
  return typeof value === 'number' || typeof value === 'boolean' || value instanceof Date
    ? value
    : null
}

function hasFailed(cell: CellObject): boolean {
  return cell.t === 'e' || hasNoResult(cell)
}

import { type CellObject, read, SSF, set_cptable, utils, type WorkSheet } from '@e965/xlsx'
import { packUncompressed, readCheckedArchive, WorkbookRefusal } from './archive.ts'
import type { Workbook, WorkbookSheet } from './workbook.ts'

export interface WorkbookReadOptions {
  /** Only for `readWorkbookBuffer`: how its text argument is to be understood. */
  type?: 'base64' | 'buffer' | 'string'
  /** Date cells carry a date instead of their serial number. */
  cellDates?: boolean
  /** Column widths and hidden columns come along. */
  cellStyles?: boolean
  /** Reads only so many rows of each sheet. */
  sheetRows?: number
  /** Of a csv file. */
  codepage?: number
}

const MAX_ROWS = 200_000
const MAX_TEXT_LENGTH = 64 * 1024 * 1024

/** Where a Chinese Excel shows the same built-in format in its own way. */
const CHINESE_DATE_FORMATS = new Map([
  ['m/d/yy', 'yyyy/m/d'],
  ['m/d/yy h:mm', 'yyyy/m/d h:mm'],
])

export async function parseWorkbook(
  bytes: Buffer,
  { cellDates = false, cellStyles = false, sheetRows, codepage }: WorkbookReadOptions,
): Promise<Workbook> {
  const isArchive = isZip(bytes)
  if (!isArchive) set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  const source = isArchive ? await packUncompressed(await readCheckedSheets(bytes)) : bytes
  const book = read(source, {
    type: 'buffer',
    dense: true,
    cellNF: true,
    cellFormula: false,
    cellHTML: false,
    // Text files keep 001 as it stands.
    raw: true,
    // Without this a sheet that fails is left out without a word.
    WTF: true,
    cellDates,
    cellStyles,
    sheetRows,
    codepage,
  })
  const budget = { textLength: 0 }
  const sheets = book.SheetNames.map((name) => {
    const sheet = book.Sheets[name]
    if (!sheet) throw new Error('sheet missing')
    return toWorkbookSheet(name, sheet, cellStyles, budget)
  })
  // What the reader does not know it takes for a text table, whatever it holds.
  if (!isArchive && sheets[0]?.rows[0]?.some((text) => text?.includes('\0')))
    throw new Error('unknown content')
  return { sheets }
}

export function isZip(bytes: Buffer): boolean {
  return bytes.length >= 4 && bytes.toString('latin1', 0, 2) === 'PK'
}

/** Marks formulas saved without a result, which the reader would give as 0 or leave out. */
async function readCheckedSheets(bytes: Buffer): Promise<Map<string, Buffer>> {
  const contents = await readCheckedArchive(bytes)
  for (const [name, content] of contents)
    if (/worksheets[\\/][^\\/]+\.xml$/i.test(name) && content.includes('<f'))
      contents.set(name, markMissingResults(content))
  return contents
}

function markMissingResults(sheet: Buffer): Buffer {
  const formulaWithoutResult =
    /<c\b([^<>]*)>\s*(<f\b[^<>]*(?:\/>|>[^<]*<\/f>))\s*(?:<v\s*\/>|<v><\/v>)?\s*<\/c>/g
  return Buffer.from(
    sheet
      .toString('latin1')
      .replace(formulaWithoutResult, (cell, attributes: string, formula: string) =>
        /\bt="str"/.test(attributes) ? cell : `<c${attributes}>${formula}<v>NaN</v></c>`,
      ),
    'latin1',
  )
}

function toWorkbookSheet(
  name: string,
  sheet: WorkSheet,
  withColumns: boolean,
  budget: { textLength: number },
): WorkbookSheet {
  const data: (CellObject | undefined)[][] = sheet['!data'] ?? []
  const start = sheet['!ref'] ? utils.decode_range(sheet['!ref']).s : { r: 0, c: 0 }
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
  if (data.length - start.r > MAX_ROWS)
    throw new WorkbookRefusal(`工作表“${name}”超过 ${MAX_ROWS} 行，请拆分后再导入`)

  for (let row = start.r; row < data.length; row++) {
    const texts: (string | null)[] = []
    const values: (number | boolean | Date | null)[] = []
    const cells = data[row] ?? []
    for (let column = start.c; column < cells.length; column++) {
      const cell = cells[column]
      const text = cell ? shownText(cell) : ''
      texts.push(text === '' ? null : text)
      values.push(cell ? plainValue(cell) : null)
      budget.textLength += text.length
      if (cell && hasFailed(cell))
        result.failedCells.push({
          row: row - start.r,
          column: column - start.c,
          ...(cell.t === 'e' && { error: text }),
        })
    }
    // One cell can show a long text that the file holds only once, for a million others.
    if (budget.textLength > MAX_TEXT_LENGTH) throw new WorkbookRefusal('Excel 文件解压后过大')
    result.rows.push(texts)
    result.values.push(values)
  }
  if (withColumns)
    result.columns = Array.from(sheet['!cols'] ?? [])
      .slice(start.c)
      .map((column) => ({ pixelWidth: column?.wpx, isHidden: column?.hidden ?? false }))
  return result
}

/** As a Chinese Excel shows the cell, but with all digits of a long whole number. */
function shownText(cell: CellObject): string {
  if (hasFailed(cell) && cell.t !== 'e') return ''
  if (cell.t === 's') return cell.w ?? String(cell.v)
  const text = cell.w ?? ''
  if (cell.t !== 'n' || typeof cell.v !== 'number') return text
  const chineseFormat = CHINESE_DATE_FORMATS.get(String(cell.z))
  if (chineseFormat) return SSF.format(chineseFormat, cell.v)
  // A Chinese date format that the reader knows by its number only.
  if (cell.z === undefined && /^\d+\/\d+\/\d+$/.test(text)) return SSF.format('yyyy/m/d', cell.v)
  if (/E\+/.test(text) && Number.isInteger(cell.v) && Math.abs(cell.v) < 1e15) return String(cell.v)
  return text
}

function plainValue(cell: CellObject): number | boolean | Date | null {
  const { v: value } = cell
  if (cell.t === 'e' || hasFailed(cell)) return null
  return typeof value === 'number' || typeof value === 'boolean' || value instanceof Date
    ? value
    : null
}

function hasFailed(cell: CellObject): boolean {
  return cell.t === 'e' || (cell.t === 'n' && Number.isNaN(cell.v))
}

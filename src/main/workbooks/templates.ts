/** Puts rows into one sheet of a template, in place of those that it held. */

import type { CellObject, WorkBook } from '@e965/xlsx'
import type { Worksheet } from 'exceljs'
import { columnIndex } from '../../shared/columns.ts'
import type { WorkbookFormat } from './write.ts'

type Cells = readonly (readonly (string | number)[])[]

export interface TemplateFill {
  format: WorkbookFormat
  /** Where the template has none of this name, its first sheet is filled. */
  sheetName: string
  /** Written over the template's own. */
  headerRows: Cells
  rows: Cells
  /** Column letters. Excel would round a long number that is edited in any other. */
  textColumns: readonly string[]
  /** One for each column that is filled. They and the merges hold only without a template. */
  widths: readonly number[]
  merges: readonly string[]
  /** The lines of the sheet 填表说明, for a template that has none. */
  instructions?: readonly string[]
}

const INSTRUCTIONS = '填表说明'
const TEXT_FORMAT = '@'

/** The template must have passed the reader's checks. */
export function fillTemplate(fill: TemplateFill, template?: Buffer): Promise<Buffer> {
  return fill.format === 'xls' ? fillXls(fill, template) : fillXlsx(fill, template)
}

async function fillXls(fill: TemplateFill, template?: Buffer): Promise<Buffer> {
  const { utils, write } = await import('@e965/xlsx')
  const book = template ? await readWholeBook(template) : utils.book_new()
  if (!book.SheetNames.length) {
    const layout = {
      '!data': [],
      '!cols': fill.widths.map((wch) => ({ wch })),
      '!merges': fill.merges.map((range) => utils.decode_range(range)),
    }
    utils.book_append_sheet(book, layout, fill.sheetName)
  }
  const sheet = book.Sheets[fill.sheetName] ?? book.Sheets[book.SheetNames[0]]
  const data: (CellObject | undefined)[][] = sheet['!data'] ?? []
  for (const cells of data.slice(fill.headerRows.length))
    cells?.fill(undefined, 0, fill.widths.length)
  visitCells(fill, (row, column, value, isText) => {
    data[row] ??= []
    const z = isText ? TEXT_FORMAT : data[row][column]?.z
    if (value === '') data[row][column] = z ? { t: 'z', z } : undefined
    else data[row][column] = { t: typeof value === 'number' ? 'n' : 's', v: value, z }
  })
  const { e: end } = utils.decode_range(sheet['!ref'] ?? 'A1')
  const last = { r: Math.max(end.r, data.length - 1), c: Math.max(end.c, fill.widths.length - 1) }
  sheet['!ref'] = utils.encode_range({ r: 0, c: 0 }, last)
  sheet['!data'] = data as CellObject[][]
  sheet['!merges'] = sheet['!merges']?.filter(
    ({ s, e }) => e.r < fill.headerRows.length || s.c >= fill.widths.length,
  )
  if (fill.instructions && !book.Sheets[INSTRUCTIONS]) {
    const lines = fill.instructions.map((line) => [line])
    utils.book_append_sheet(book, utils.aoa_to_sheet(lines), INSTRUCTIONS)
  }
  return write(book, { type: 'buffer', bookType: 'biff8', bookSST: true, WTF: true })
}

async function fillXlsx(fill: TemplateFill, template?: Buffer): Promise<Buffer> {
  const { default: excel } = await import('exceljs')
  const book = new excel.Workbook()
  if (template) await book.xlsx.load((await asXlsx(template)) as unknown as ArrayBuffer)
  if (!book.worksheets.length) layOut(book.addWorksheet(fill.sheetName), fill)
  const sheet = book.getWorksheet(fill.sheetName) ?? book.worksheets[0]
  sheet.eachRow((row, number) => {
    if (number <= fill.headerRows.length) return
    row.eachCell((cell, column) => {
      if (column > fill.widths.length) return
      if (cell.isMerged) sheet.unMergeCells(cell.address)
      cell.value = null
    })
  })
  visitCells(fill, (row, column, value, isText) => {
    const cell = sheet.getCell(row + 1, column + 1)
    // What is written into a merged range lands in its first cell.
    if (cell.master !== cell) {
      if (value === '') return
      sheet.unMergeCells(cell.address)
    }
    cell.value = value === '' ? null : value
    // Cells share their style objects.
    if (isText) cell.style = { ...cell.style, numFmt: TEXT_FORMAT }
  })
  if (fill.instructions && !book.getWorksheet(INSTRUCTIONS))
    book.addWorksheet(INSTRUCTIONS).addRows(fill.instructions.map((line) => [line]))
  return Buffer.from(await book.xlsx.writeBuffer())
}

function layOut(sheet: Worksheet, { widths, textColumns, merges }: TemplateFill) {
  sheet.columns = widths.map((width) => ({ width }))
  for (const letters of textColumns) sheet.getColumn(letters).numFmt = TEXT_FORMAT
  for (const range of merges) sheet.mergeCells(range)
}

function visitCells(
  { headerRows, rows, textColumns }: TemplateFill,
  visit: (row: number, column: number, value: string | number, isText: boolean) => void,
) {
  const textIndexes = textColumns.map(columnIndex)
  for (const [row, values] of [...headerRows, ...rows].entries())
    for (const [column, value] of values.entries())
      visit(row, column, value, row >= headerRows.length && textIndexes.includes(column))
}

async function asXlsx(template: Buffer): Promise<Buffer> {
  if (template.toString('latin1', 0, 2) === 'PK') return template
  const { write } = await import('@e965/xlsx')
  return write(await readWholeBook(template), { type: 'buffer', bookType: 'xlsx' })
}

/** Without the file's properties, some of which the library reads and then cannot write. */
async function readWholeBook(template: Buffer): Promise<WorkBook> {
  const { read } = await import('@e965/xlsx')
  const options = { dense: true, cellNF: true, cellStyles: true, cellFormula: false }
  const { Props, Custprops, ...book } = read(template, { type: 'buffer', ...options })
  return { ...book, SheetNames: book.SheetNames.filter((name) => book.Sheets[name]) }
}

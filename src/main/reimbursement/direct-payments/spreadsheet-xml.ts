/** The portal names its exports .xls, but they are XML (SpreadsheetML 2003). */

import { isRecord } from '../../../shared/json.ts'
import { withSingleBlanks } from '../../../shared/text.ts'
import { assertBufferWithinImportLimit, assertImportNotTimedOut } from '../../workbooks/index.ts'

/** Fewer filled cells make a title, not the headers. */
const FEWEST_HEADERS = 3

/** The rows of the first sheet that has any, as records by header. */
export async function readPortalSpreadsheetXml(
  bytes: Uint8Array,
  label: string,
): Promise<Record<string, string>[]> {
  assertBufferWithinImportLimit(bytes, label)
  const text = new TextDecoder().decode(bytes).trim()
  if (!text) return []
  const rows = childrenOf(await parseXml(text, label), 'Workbook')
    .flatMap((workbook) => childrenOf(workbook, 'Worksheet'))
    .map((sheet) => childrenOf(childrenOf(sheet, 'Table')[0], 'Row'))
    .find((rows) => rows.length)
  if (!rows) throw notAnExport(label)
  return recordsOf(rows.map(filledCellsOf))
}

async function parseXml(text: string, label: string): Promise<unknown> {
  // No export declares entities, and the reader would leave nested ones in the cells unresolved.
  if (text.includes('<!ENTITY')) throw notAnExport(label)
  const { XMLParser } = await import('fast-xml-parser')
  const parser = new XMLParser({
    ignoreAttributes: false,
    removeNSPrefix: true,
    parseTagValue: false,
    trimValues: false,
    // Also reads “&#10;”, as which a line break in a cell is written.
    htmlEntities: true,
  })
  const startedAt = performance.now()
  let document: unknown
  try {
    // Checked for its form: an export that broke off would pass for a shorter list.
    document = parser.parse(text, true)
  } catch (cause) {
    throw notAnExport(label, cause)
  }
  assertImportNotTimedOut(startedAt, label)
  return document
}

function notAnExport(label: string, cause?: unknown) {
  return new Error(`${label} 不是有效的一体化 Excel XML 文件：未找到工作表数据`, { cause })
}

/** By column, so that a huge index costs nothing. */
function filledCellsOf(row: unknown): Map<number, string> {
  const cells = new Map<number, string>()
  let column = 0
  for (const cell of childrenOf(row, 'Cell')) {
    const index = Number(childrenOf(cell, '@_Index')[0])
    column = index > 0 ? index : column + 1
    const [data] = childrenOf(cell, 'Data')
    const text = withSingleBlanks(isRecord(data) ? data['#text'] : data)
    if (text) cells.set(column, text)
  }
  return cells
}

function recordsOf(rows: Map<number, string>[]): Record<string, string>[] {
  const headerIndex = rows.findIndex((cells) => cells.size >= FEWEST_HEADERS)
  if (headerIndex < 0) return []
  const headers = [...rows[headerIndex]]
  return rows
    .slice(headerIndex + 1)
    .map((cells) =>
      Object.fromEntries(headers.map(([column, header]) => [header, cells.get(column) ?? ''])),
    )
    .filter((record) => Object.values(record).some(Boolean))
}

function childrenOf(element: unknown, name: string): unknown[] {
  return isRecord(element) ? [element[name] ?? []].flat() : []
}

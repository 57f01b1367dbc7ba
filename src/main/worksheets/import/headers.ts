import { distinct } from '../../../shared/lists.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'

/** Headers that stand for a field of another name. */
const HEADER_ALIASES: Record<string, Record<string, string>> = {
  在编教职工基本信息: { 单位全称: '单位名称' },
  人事信息: { 单位全称: '单位名称' },
}

const SEARCHED_ROWS = 30

type TextRow = readonly (string | null)[]

export interface HeaderRow {
  index: number
  /** Normalised, up to the last cell that says anything. */
  headers: string[]
}

function headerAliasesOf(worksheetName: string): Record<string, string> {
  return HEADER_ALIASES[worksheetName] ?? {}
}

export function normalizeHeaderCell(cell: unknown): string {
  return withoutBlanks(cell)
}

/** The form in which a header looks for its field. */
export function headerKey(header: unknown): string {
  return normalizeHeaderCell(header).toLowerCase()
}

/** From header keys to the columns they fill. */
export function importColumnMap(worksheet: WorksheetDefinition): Map<string, WorksheetColumn> {
  const columns = getWorksheetLocalColumns(worksheet)
  const map = new Map(
    columns.flatMap((column) => [
      [headerKey(column.name), column],
      [headerKey(column.columnName), column],
    ]),
  )
  for (const [header, fieldName] of Object.entries(headerAliasesOf(worksheet.name))) {
    const column = columns.find(({ name }) => name === fieldName)
    if (column) map.set(headerKey(header), column)
  }
  return map
}

/** The upper one of the rows that name the most fields of any one worksheet, at least two. */
export function findBestHeaderRow(
  rows: readonly TextRow[],
  worksheets: readonly WorksheetDefinition[],
): HeaderRow | undefined {
  const candidates = worksheets.map(registeredHeadersOf)
  let best: HeaderRow | undefined
  let bestScore = 1
  for (const [index, row] of rows.slice(0, SEARCHED_ROWS).entries()) {
    const headers = headersOf(row)
    const score = Math.max(0, ...candidates.map((registered) => countIn(registered, headers)))
    if (score <= bestScore) continue
    best = { index, headers }
    bestScore = score
  }
  return best
}

export function headersOf(row: TextRow): string[] {
  const headers = row.map(normalizeHeaderCell)
  return headers.slice(0, headers.findLastIndex((header) => header !== '') + 1)
}

export function countMatchedHeaders(
  headers: readonly string[],
  worksheet: WorksheetDefinition,
): number {
  return countIn(registeredHeadersOf(worksheet), headers)
}

/** Refuses a file with columns that the worksheet would silently drop. */
export function assertNoUnregisteredHeaders(
  headers: readonly string[],
  worksheet: WorksheetDefinition,
) {
  const registered = new Set([...registeredHeadersOf(worksheet)].map(headerKey))
  const unknown = distinct(headers).filter((header) => header && !registered.has(headerKey(header)))
  if (!unknown.length) return
  const more = unknown.length > 20 ? `等 ${unknown.length} 个字段` : ''
  throw new Error(
    [
      `导入已暂停：${worksheet.name} 发现系统未登记字段。`,
      `新增字段：${unknown.slice(0, 20).join('、')}${more}`,
      `请先到「${worksheet.name} - 字段结构」中新增这些字段后，再重新导入。`,
    ].join('\n'),
  )
}

/**
 * Gives the headers of a fixed layout their columns by walking both lists side by side; "" marks a
 * header that has none. Too few matches mean another layout.
 */
export function mapLayoutHeadersToColumns(
  headers: readonly string[],
  worksheet: WorksheetDefinition,
): string[] {
  const columns = getWorksheetLocalColumns(worksheet)
  const names = columns.map(({ name }) => normalizeHeaderCell(name))
  const fieldNames = withAliases(headers, worksheet)
  let cursor = 0
  let matched = 0
  const labels = fieldNames.map((fieldName) => {
    const index = fieldName ? names.indexOf(fieldName, cursor) : -1
    if (index < 0) return ''
    cursor = index + 1
    matched += 1
    return columns[index].columnName
  })
  if (matched < Math.max(2, 0.6 * Math.min(headers.length, names.length)))
    assertLayoutHeadersMatch(fieldNames.slice(0, names.length), names, worksheet.name)
  return labels
}

function assertLayoutHeadersMatch(
  headers: readonly string[],
  fieldNames: readonly string[],
  worksheetName: string,
) {
  const surplus = without(headers.filter(Boolean), fieldNames)
  const missing = without(fieldNames, headers)
  const misplaced = fieldNames.flatMap((fieldName, index) =>
    (headers[index] ?? '') === fieldName
      ? []
      : `第 ${index + 1} 列：${headers[index] || '空'} -> 应为 ${fieldName}`,
  )
  if (!surplus.length && !missing.length && !misplaced.length) return
  throw new Error(
    [
      `导入已暂停：${worksheetName} 的 Excel 表头与系统字段不匹配。`,
      surplus.length && `多出的字段：${surplus.slice(0, 12).join('、')}`,
      missing.length && `缺少的字段：${missing.slice(0, 12).join('、')}`,
      misplaced.length && `位置不一致：${misplaced.slice(0, 6).join('；')}`,
      '请确认导入模板与系统字段结构一致后再重新导入。',
    ]
      .filter(Boolean)
      .join('\n'),
  )
}

/** Field names and the aliases that lead to one. */
function registeredHeadersOf(worksheet: WorksheetDefinition): Set<string> {
  const names = new Set(worksheet.fields.map(({ name }) => normalizeHeaderCell(name)))
  for (const [header, fieldName] of Object.entries(headerAliasesOf(worksheet.name)))
    if (names.has(normalizeHeaderCell(fieldName))) names.add(header)
  return names
}

function countIn(registered: ReadonlySet<string>, headers: readonly string[]): number {
  return headers.filter((header) => registered.has(header)).length
}

function withAliases(headers: readonly string[], worksheet: WorksheetDefinition): string[] {
  const aliases = new Map(Object.entries(headerAliasesOf(worksheet.name)))
  return headers.map((header) => normalizeHeaderCell(aliases.get(header) ?? header))
}

/** What is left of `items` when each of `others` has taken away one equal item. */
function without(items: readonly string[], others: readonly string[]): string[] {
  const rest = [...others]
  return items.filter((item) => {
    const index = rest.indexOf(item)
    if (index >= 0) rest.splice(index, 1)
    return index < 0
  })
}

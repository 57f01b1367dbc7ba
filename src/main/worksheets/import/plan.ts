import { normalizeCodeKey, normalizeIdCardKey } from '../../../shared/identity.ts'
import type { ImportCellChange, ImportDiffSummary } from '../../../shared/worksheets/import.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import {
  findWorksheetColumn,
  getWorksheetLocalColumns,
  plainAccountValue,
  type WorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier, type Row } from '../../app/database/index.ts'
import { tableNameOf } from '../definitions/index.ts'
import { findIdentityKeyColumn } from '../identity/index.ts'
import { type ColumnRow, normalizeImportCell, sameImportValue } from './values.ts'

/** What becomes of one row of a file. */
export interface ImportRowPlan {
  row: ColumnRow
  /** Absent when the row has no key, or the worksheet none. */
  uniqueKey?: string
  action: 'insert' | 'update' | 'unchanged'
  /** Of the record found under the key. */
  recordId?: number
  changes: ImportCellChange[]
}

/** Where rows of a file and records of the table are told apart; `undefined`: every row is new. */
export interface ImportKey {
  column: WorksheetColumn
  /** One person may stand once for each of their values. */
  partitions: WorksheetColumn[]
}

const KEY_FIELDS: Record<string, string | undefined> = {
  职级简历: undefined,
  岗位工资对照: '金额',
  薪级工资对照: '薪级工资',
  乡镇工作年限对照: '乡镇工作年限',
  学校对照表: '单位预算编码',
}
/** Without them, a file of several months or benefits would leave one row of each person. */
const PARTITION_FIELDS: Record<string, readonly string[] | undefined> = {
  个税明细: ['税款所属期起', '所得项目'],
  公积金明细: ['年', '月'],
  人员明细导出: ['待遇类别', '费款所属期', '费款所属期起'],
}

export function importKeyOf(worksheet: WorksheetDefinition): ImportKey | undefined {
  const column = importUniqueKeyColumn(worksheet)
  return column && { column, partitions: importPartitionColumns(worksheet) }
}

/** Of rows with the same key the last one counts, at the place of the first; keyless rows lead. */
export function dedupeImportRows(rows: ColumnRow[], key: ImportKey | undefined): ColumnRow[] {
  if (!key) return rows
  const keyless = rows.filter((row) => !keyTextOf(row, key))
  const keyed = new Map<string, ColumnRow>()
  for (const row of rows) if (keyTextOf(row, key)) keyed.set(placeOf(row, key), row)
  return [...keyless, ...keyed.values()]
}

export function planImportRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
  key: ImportKey | undefined,
): ImportRowPlan[] {
  if (!key) return rows.map((row) => ({ row, action: 'insert', changes: [] }))
  const fieldNames = new Map(
    getWorksheetLocalColumns(worksheet).map(({ columnName, name }) => [columnName, name]),
  )
  const recordIds = findRecordIds(db, worksheet, key)
  const readRecord = `SELECT * FROM ${tableNameOf(worksheet)} WHERE id = ?`
  return rows.map((row) => {
    const uniqueKey = keyTextOf(row, key)
    const recordId = uniqueKey ? recordIds.get(placeOf(row, key)) : undefined
    if (recordId === undefined)
      return { row, action: 'insert', changes: [], ...(uniqueKey && { uniqueKey }) }
    const changes = changesBetween(db.get(readRecord, [recordId]) ?? {}, row, fieldNames)
    return { row, uniqueKey, recordId, changes, action: changes.length ? 'update' : 'unchanged' }
  })
}

export function summarizeImportPlan(
  plans: readonly ImportRowPlan[],
  key: ImportKey | undefined,
): ImportDiffSummary {
  const inserts = plans.filter(({ action }) => action === 'insert')
  const keyless = key ? inserts.filter(({ uniqueKey }) => !uniqueKey) : []
  const updatedRows = plans.filter(({ action }) => action === 'update').length
  return {
    uniqueFieldName: key?.column.name,
    insertedRows: inserts.length - keyless.length,
    updatedRows,
    unchangedRows: plans.length - inserts.length - updatedRows,
    missingKeyRows: keyless.length,
    changedCells: plans.reduce((sum, { changes }) => sum + changes.length, 0),
    requiresConfirmation: updatedRows > 0,
    examples: plans
      .filter((plan) => plan.action !== 'unchanged')
      .slice(0, 10)
      .map(({ uniqueKey, action, changes }) => ({
        key: uniqueKey ?? '缺少唯一键',
        action: action === 'update' ? 'update' : 'insert',
        changes: changes.slice(0, 8),
      })),
  }
}

function importUniqueKeyColumn(worksheet: WorksheetDefinition): WorksheetColumn | undefined {
  return worksheet.name in KEY_FIELDS
    ? findWorksheetColumn(worksheet, KEY_FIELDS[worksheet.name] ?? '')
    : findIdentityKeyColumn(worksheet)
}

function importPartitionColumns(worksheet: WorksheetDefinition): WorksheetColumn[] {
  const fields = isSalaryWorksheetName(worksheet.name)
    ? ['工资批次编码']
    : (PARTITION_FIELDS[worksheet.name] ?? [])
  return fields.flatMap((field) => findWorksheetColumn(worksheet, field) ?? [])
}

/** The newest record under each key: one pass over the table instead of a search per row. */
function findRecordIds(
  db: Connection,
  worksheet: WorksheetDefinition,
  key: ImportKey,
): Map<string, number> {
  const columns = [key.column, ...key.partitions].map(({ columnName }) => columnName)
  const records = db.all(`
    SELECT id, ${columns.map(quoteIdentifier).join(', ')}
    FROM ${tableNameOf(worksheet)}
    ORDER BY id`)
  return new Map(records.map((record) => [placeOf(record, key), Number(record.id)]))
}

function keyTextOf(row: Row, { column }: ImportKey): string {
  return normalizeIdCardKey(row[column.columnName])
}

/** The same for rows that stand for one record. */
export function placeOf(row: Row, key: ImportKey): string {
  const partitions = key.partitions.map(({ columnName }) => normalizeCodeKey(row[columnName]))
  return `${keyTextOf(row, key)}||${partitions.join('|')}`
}

function changesBetween(
  record: Row,
  row: ColumnRow,
  fieldNames: ReadonlyMap<string, string>,
): ImportCellChange[] {
  const changes: ImportCellChange[] = []
  for (const columnName in row) {
    const currentValue = normalizeImportCell(record[columnName])
    const nextValue = normalizeImportCell(row[columnName])
    if (!sameImportValue(plainAccountValue(columnName, currentValue), nextValue))
      changes.push({
        fieldName: fieldNames.get(columnName) ?? columnName,
        columnName,
        currentValue,
        nextValue,
      })
  }
  return changes
}

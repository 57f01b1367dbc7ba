import { isRecord, parseJsonList } from '../../json.ts'
import { readWholeNumber } from '../../numbers.ts'
import type { Period } from '../../periods.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'

/**
 * `local-active`, `local-retired`, `local-other` and `local-temporary` for the rows of a close,
 * `file-` and a worksheet's name for imported ones, else the portal's own id of a salary type.
 */
export type HistorySalaryTypeId = string

/** The salary tables that a month close seals, each with the type of its rows. */
export const LOCAL_SALARY_TYPE_IDS = {
  在职工资: 'local-active',
  退休工资: 'local-retired',
  其他工资: 'local-other',
} as const
export const TEMPORARY_SALARY_TYPE_ID = 'local-temporary'

/** What a row gets whose source names no batch. */
export const DEFAULT_HISTORY_BATCH = { batchId: '1', batchName: '[001]工资' } as const

/** `local` is the snapshot of a month close, `integrated` everything else. */
export type HistorySnapshotSource = 'local' | 'integrated'

export interface HistoryFieldColumn {
  code: string
  name: string
  order: number
  /** The portal's own description of the salary item; empty for other sources. */
  raw: Record<string, unknown>
}

export interface HistoryFieldConfig {
  salaryTypeId: HistorySalaryTypeId
  salaryCategory: string
  columns: HistoryFieldColumn[]
}

export interface HistorySalaryRecordInput extends Period {
  salaryTypeId: HistorySalaryTypeId
  salaryCategory: string
  batchId: string
  batchName: string
  unitCode: string
  unitName: string
  name: string
  idCard: string
  /** By the names of the fields. */
  values: Record<string, unknown>
  /** By the codes of the columns. */
  rawValues: Record<string, unknown>
}

export interface HistorySalaryRecord extends HistorySalaryRecordInput {
  id: number
  fieldColumns: HistoryFieldColumn[]
  rawComplete: boolean
}

export interface HistoryPeriodSummary extends Period {
  rowCount: number
  validRowCount: number
  /** False for months that were stored before raw values were kept. */
  rawComplete: boolean
  salaryCategories: string[]
  syncedAt: string
  snapshotSource: HistorySnapshotSource
  sealed: boolean
  schoolHireClosed: boolean
}

export interface HistorySalaryQuery {
  year?: number
  month?: number
  salaryCategory?: string
  keyword?: string
  page?: number
  pageSize?: number
}

export interface HistorySalaryRecordPage {
  /** Without their raw values. */
  records: HistorySalaryRecord[]
  total: number
  page: number
  pageSize: number
  fieldColumns: HistoryFieldColumn[]
  /** When one category is asked for: by record id, the raw values that put a code into words. */
  codeNames?: Record<number, Record<string, unknown>>
}

export interface HistoryClearResult {
  deletedPeriods: number
  deletedRows: number
  deletedSealedLocalPeriods: number
}

export interface HistorySyncResult {
  /** The months that the portal offers, or that the chosen workbooks hold. */
  availablePeriods: number
  existingPeriods: number
  syncedPeriods: Period[]
  syncedRows: number
  invalidRows: number
  warnings: string[]
}

export function historyUnitKey(unitImportCode: string, unitFullName: string): string {
  return `${withoutBlanks(unitImportCode)}|${withoutBlanks(unitFullName)}`
}

/** As the archive keeps it: unlike `normalizeIdCardKey` this leaves commas in. */
export function historyIdCard(value: unknown): string {
  return withoutBlanks(value).toUpperCase()
}

export function countUnnamedRecords(records: readonly HistorySalaryRecordInput[]): number {
  return records.filter(({ name, idCard }) => !name || !idCard).length
}

/** Leaves out whatever is unreadable. */
export function parseHistoryFieldConfigs(text: string): HistoryFieldConfig[] {
  return parseJsonList(text)
    .filter(isRecord)
    .map((config) => ({
      salaryTypeId: toTrimmedText(config.salaryTypeId),
      salaryCategory: toTrimmedText(config.salaryCategory),
      columns: Array.isArray(config.columns) ? config.columns.flatMap(readColumn) : [],
    }))
    .filter(({ salaryTypeId }) => salaryTypeId)
}

function readColumn(column: unknown, position: number): HistoryFieldColumn[] {
  if (!isRecord(column)) return []
  const [code, name] = [column.code, column.name].map(toTrimmedText)
  const order = readWholeNumber(column.order) ?? position
  return code && name ? [{ code, name, order, raw: isRecord(column.raw) ? column.raw : {} }] : []
}

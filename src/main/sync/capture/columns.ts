/*
 * Decides which columns of a synced table are captured. A column is left out if it is sync or
 * status bookkeeping, an integer primary key named id, listed for its table as local, or named
 * like a path in a table flagged for file paths. The trigger builder compares just the columns
 * that remain.
 */
import type { Connection } from '../../app/database/index.ts'
import { type SyncedTable, type TableColumn, tableColumnInfo } from '../tables.ts'

const CAPTURE_EXCLUDED_COLUMNS = new Set([
  'sync_uid',
  'md_status',
  'md_status_changed_at',
  'md_status_reason',
  'md_updated_at',
])

const CAPTURE_EXCLUDED_TABLE_COLUMNS: ReadonlyMap<string, readonly string[]> = new Map([
  [
    'monthly_payroll_runs',
    [
      'archive_manifest',
      'exchange_package_id',
      'exchange_package_status',
      'exchange_receipt_id',
      'exchange_receipt_at',
      'quota_match_local_summary',
    ],
  ],
  ['mobile_invoice_captures', ['local_invoice_id', 'updated_at', 'synced_at']],
  ['invoice', ['dup_warning_id']],
  // The workbook lies on this PC alone, and opening it may write it anew.
  ['reimbursement_batch', ['import_file_hash', 'import_status', 'updated_at']],
])

/**
 * Matches whole parts of a name: file_path, path_hash and archive_dir are caught, xpath is not.
 */
const PATH_COLUMN = /(^|_)((file)?path(_|$)|archive_dir$)/i

/** The columns whose change is recorded; they are also the only ones that travel. */
export function listCaptureColumns(db: Connection, table: SyncedTable): TableColumn[] {
  return tableColumnInfo(db, table.tableName).filter((column) => isCaptureColumn(column, table))
}

export function isCaptureColumn(column: TableColumn, table: SyncedTable): boolean {
  const { name, type, pk } = column
  return !(
    CAPTURE_EXCLUDED_COLUMNS.has(name) ||
    (name === 'id' && pk > 0 && /INT/i.test(type)) ||
    CAPTURE_EXCLUDED_TABLE_COLUMNS.get(table.tableName)?.includes(name) ||
    (table.hasFilePathColumns && PATH_COLUMN.test(name))
  )
}

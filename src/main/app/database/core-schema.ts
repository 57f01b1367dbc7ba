import type { Connection } from './connection.ts'
import { addMissingColumns, type ColumnAddition } from './structure.ts'
import { runInTransaction } from './transaction.ts'

/** Brings the tables of every version so far to the present shape; changes nothing when they have it. */
export function bootstrapCoreSchema(db: Connection) {
  db.exec(CORE_TABLES)
  addMissingColumns(db, 'import_batches', [
    { name: 'worksheet_id', definition: 'TEXT' },
    { name: 'worksheet_name', definition: 'TEXT' },
    { name: 'row_count', definition: 'INTEGER NOT NULL DEFAULT 0' },
    { name: 'message', definition: 'TEXT' },
    { name: 'waiting_file', definition: 'TEXT' },
  ])
  addMissingColumns(db, 'import_batch_rows', [
    { name: 'action', definition: `TEXT NOT NULL DEFAULT 'insert'` },
    { name: 'previous_values', definition: 'TEXT' },
  ])
  addMissingColumns(db, 'import_logs', [
    { name: 'batch_id', definition: 'INTEGER' },
    { name: 'warnings', definition: 'TEXT' },
  ])
  addMissingColumns(db, 'file_operation_logs', [{ name: 'target_path', definition: 'TEXT' }])
  runInTransaction(db, upgradePayrollRuns)
  addMissingColumns(db, 'monthly_payroll_source_versions', [
    { name: 'archive_path', definition: 'TEXT' },
  ])
  addMissingColumns(db, 'personnel_status_index', [
    { name: 'name', definition: 'TEXT' },
    { name: 'status', definition: `TEXT NOT NULL DEFAULT ''` },
    { name: 'source_tables', definition: `TEXT NOT NULL DEFAULT ''` },
    { name: 'is_conflict', definition: 'INTEGER NOT NULL DEFAULT 0' },
    { name: 'updated_at', definition: 'TEXT' },
  ])
  db.exec(INDEXES_OF_LATE_COLUMNS)
}

function upgradePayrollRuns(db: Connection) {
  const added = addMissingColumns(db, 'monthly_payroll_runs', LATE_PAYROLL_RUN_COLUMNS)
  if (!added.includes('voucher_push_status')) return
  // Until then the voucher was pushed together with the insurance.
  db.exec(`
    UPDATE monthly_payroll_runs
    SET voucher_push_status = insurance_push_status, voucher_pushed_at = insurance_pushed_at
    WHERE voucher_import_path IS NOT NULL
      AND voucher_import_path <> ''
      AND voucher_push_status = 'not-pushed'
      AND insurance_push_status <> 'not-pushed'`)
}

const TEXT = 'TEXT'
const AMOUNT = 'REAL NOT NULL DEFAULT 0'
const COUNT = 'INTEGER NOT NULL DEFAULT 0'
const PUSH_STATUS = `TEXT NOT NULL DEFAULT 'not-pushed'`

const LATE_PAYROLL_RUN_COLUMNS: ColumnAddition[] = Object.entries({
  retired_housing_count: COUNT,
  active_actual_pay: AMOUNT,
  survivor_actual_pay: AMOUNT,
  retired_housing_actual_pay: AMOUNT,
  report_fingerprint: TEXT,
  salary_import_path: TEXT,
  tax_field: TEXT,
  data_source_mode: TEXT,
  archived_at: TEXT,
  archive_dir: TEXT,
  archive_manifest: TEXT,
  report_snapshot: TEXT,
  is_outdated: COUNT,
  outdated_at: TEXT,
  outdated_reason: TEXT,
  insurance_push_status: PUSH_STATUS,
  voucher_push_status: PUSH_STATUS,
  salary_push_status: PUSH_STATUS,
  insurance_pushed_at: TEXT,
  voucher_pushed_at: TEXT,
  salary_pushed_at: TEXT,
  salary_review_status: `TEXT NOT NULL DEFAULT 'not-reviewed'`,
  salary_reviewed_at: TEXT,
  exchange_package_id: TEXT,
  exchange_package_status: TEXT,
  exchange_receipt_id: TEXT,
  exchange_receipt_at: TEXT,
  exchange_receipt_path: TEXT,
  quota_match_local_summary: TEXT,
  salary_tables_fingerprint: TEXT,
  retired_salary_import_path: TEXT,
  retired_backpay_path: TEXT,
  push_file_results: TEXT,
}).map(([name, definition]) => ({ name, definition }))

const CORE_TABLES = `
  CREATE TABLE IF NOT EXISTS app_settings (
    key TEXT PRIMARY KEY,
    value TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS import_batches (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    source_name TEXT,
    worksheet_id TEXT,
    worksheet_name TEXT,
    status TEXT NOT NULL DEFAULT 'pending',
    row_count INTEGER NOT NULL DEFAULT 0,
    message TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS import_batch_rows (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    batch_id INTEGER NOT NULL REFERENCES import_batches (id),
    worksheet_name TEXT NOT NULL,
    record_id INTEGER NOT NULL,
    action TEXT NOT NULL DEFAULT 'insert',
    previous_values TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_import_batch_rows_batch ON import_batch_rows (batch_id);

  CREATE TABLE IF NOT EXISTS monthly_payroll_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    year INTEGER NOT NULL,
    month INTEGER NOT NULL,
    unit_full_name TEXT,
    active_count INTEGER NOT NULL DEFAULT 0,
    survivor_count INTEGER NOT NULL DEFAULT 0,
    retired_housing_count INTEGER NOT NULL DEFAULT 0,
    salary_total REAL NOT NULL DEFAULT 0,
    withholding_total REAL NOT NULL DEFAULT 0,
    tax_total REAL NOT NULL DEFAULT 0,
    actual_pay REAL NOT NULL DEFAULT 0,
    active_actual_pay REAL NOT NULL DEFAULT 0,
    survivor_actual_pay REAL NOT NULL DEFAULT 0,
    retired_housing_actual_pay REAL NOT NULL DEFAULT 0,
    retired_housing REAL NOT NULL DEFAULT 0,
    source_salary_path TEXT,
    source_social_path TEXT,
    source_tax_path TEXT,
    insurance_import_path TEXT,
    voucher_import_path TEXT,
    salary_import_path TEXT,
    payroll_backpay_path TEXT,
    report_fingerprint TEXT,
    salary_tables_fingerprint TEXT,
    tax_field TEXT,
    data_source_mode TEXT,
    archived_at TEXT,
    archive_dir TEXT,
    archive_manifest TEXT,
    report_snapshot TEXT,
    is_outdated INTEGER NOT NULL DEFAULT 0,
    outdated_at TEXT,
    outdated_reason TEXT,
    insurance_push_status TEXT NOT NULL DEFAULT 'not-pushed',
    voucher_push_status TEXT NOT NULL DEFAULT 'not-pushed',
    salary_push_status TEXT NOT NULL DEFAULT 'not-pushed',
    insurance_pushed_at TEXT,
    voucher_pushed_at TEXT,
    salary_pushed_at TEXT,
    exchange_package_id TEXT,
    exchange_package_status TEXT,
    exchange_receipt_id TEXT,
    exchange_receipt_at TEXT,
    exchange_receipt_path TEXT,
    quota_match_local_summary TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_monthly_payroll_runs_ym
    ON monthly_payroll_runs (year DESC, month DESC, created_at DESC);

  CREATE TABLE IF NOT EXISTS monthly_payroll_backpay_push_ledger (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    year INTEGER NOT NULL,
    month INTEGER NOT NULL,
    kind TEXT NOT NULL,
    row_key TEXT NOT NULL,
    outcome TEXT NOT NULL,
    file_name TEXT,
    message TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_monthly_payroll_backpay_push_ledger_period
    ON monthly_payroll_backpay_push_ledger (year, month, row_key);

  CREATE TABLE IF NOT EXISTS monthly_payroll_source_versions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    year INTEGER NOT NULL,
    month INTEGER NOT NULL,
    kind TEXT NOT NULL,
    file_path TEXT NOT NULL,
    archive_path TEXT,
    file_name TEXT NOT NULL,
    file_size INTEGER NOT NULL DEFAULT 0,
    sha256 TEXT NOT NULL,
    row_count INTEGER NOT NULL DEFAULT 0,
    total_amount REAL NOT NULL DEFAULT 0,
    summary_json TEXT,
    status TEXT NOT NULL DEFAULT 'current',
    replaced_at TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_monthly_payroll_source_versions_ym
    ON monthly_payroll_source_versions (year DESC, month DESC, kind, status, created_at DESC);

  CREATE TABLE IF NOT EXISTS monthly_payroll_identity_aliases (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    worksheet_name TEXT NOT NULL,
    source_name TEXT,
    source_id_card TEXT NOT NULL,
    target_name TEXT,
    target_id_card TEXT NOT NULL,
    confirmed_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (worksheet_name, source_id_card, target_id_card)
  );
  CREATE INDEX IF NOT EXISTS idx_monthly_payroll_identity_aliases_source
    ON monthly_payroll_identity_aliases (worksheet_name, source_id_card);
  CREATE INDEX IF NOT EXISTS idx_monthly_payroll_identity_aliases_target
    ON monthly_payroll_identity_aliases (worksheet_name, target_id_card);

  -- Nothing writes these any more; the rows of earlier versions stay.
  CREATE TABLE IF NOT EXISTS exchange_packages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    package_id TEXT NOT NULL UNIQUE,
    package_sha256 TEXT NOT NULL,
    unit_code TEXT,
    unit_name TEXT,
    year INTEGER,
    month INTEGER,
    business_type TEXT,
    status TEXT NOT NULL,
    source_path TEXT,
    local_path TEXT,
    manifest_json TEXT,
    imported_run_id INTEGER,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    error_message TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_exchange_packages_ym
    ON exchange_packages (year DESC, month DESC, status, created_at DESC);

  CREATE TABLE IF NOT EXISTS import_logs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    file_name TEXT NOT NULL,
    worksheet_name TEXT,
    ok INTEGER NOT NULL,
    imported_rows INTEGER NOT NULL DEFAULT 0,
    message TEXT,
    warnings TEXT,
    batch_id INTEGER,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS workflow_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    workflow_name TEXT NOT NULL,
    ok INTEGER NOT NULL,
    affected_rows INTEGER NOT NULL DEFAULT 0,
    messages TEXT,
    warnings TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS field_mappings (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    worksheet_id TEXT NOT NULL,
    worksheet_name TEXT NOT NULL,
    field_id TEXT NOT NULL,
    field_name TEXT NOT NULL,
    local_column TEXT NOT NULL,
    UNIQUE (worksheet_id, field_id)
  );

  CREATE TABLE IF NOT EXISTS lookup_failures (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    workflow TEXT,
    worksheet TEXT,
    id_card TEXT,
    name TEXT,
    lookup_table TEXT,
    lookup_key TEXT,
    lookup_value TEXT,
    reason TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_lookup_failures_workflow ON lookup_failures (workflow);
  CREATE INDEX IF NOT EXISTS idx_lookup_failures_idcard ON lookup_failures (id_card);

  CREATE TABLE IF NOT EXISTS personnel_status_index (
    id_card TEXT PRIMARY KEY,
    name TEXT,
    status TEXT NOT NULL,
    source_tables TEXT NOT NULL,
    is_conflict INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS pivot_configs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    primary_worksheet_id TEXT NOT NULL,
    config_json TEXT NOT NULL,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS operation_batches (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    target_type TEXT,
    target_name TEXT,
    reason TEXT,
    meta_json TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS record_change_logs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    batch_id INTEGER NOT NULL REFERENCES operation_batches (id),
    table_name TEXT NOT NULL,
    worksheet_name TEXT,
    record_id INTEGER,
    action TEXT NOT NULL,
    before_values TEXT,
    after_values TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_record_change_logs_batch ON record_change_logs (batch_id);
  CREATE INDEX IF NOT EXISTS idx_record_change_logs_target
    ON record_change_logs (table_name, record_id);

  CREATE TABLE IF NOT EXISTS file_operation_logs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    batch_id INTEGER NOT NULL REFERENCES operation_batches (id),
    action TEXT NOT NULL,
    file_path TEXT NOT NULL,
    target_path TEXT,
    file_label TEXT,
    existed INTEGER NOT NULL DEFAULT 0,
    file_size INTEGER,
    sha256 TEXT,
    error TEXT,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_file_operation_logs_batch ON file_operation_logs (batch_id);`

const INDEXES_OF_LATE_COLUMNS = `
  CREATE INDEX IF NOT EXISTS idx_personnel_status_index_status ON personnel_status_index (status);
  CREATE INDEX IF NOT EXISTS idx_personnel_status_index_name ON personnel_status_index (name);`

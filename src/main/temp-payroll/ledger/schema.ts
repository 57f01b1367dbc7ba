/*
 * Creates the SQLite tables and indexes behind the payroll ledger and brings older databases up to
 * the same columns. The periods table holds one row per version of a unit's month; records,
 * declaration rows, reconciliations and outputs hang on a version by period_id and go with it when
 * it is deleted. Tables come first, then added columns, then a backfill that depends on one of
 * them. A new column therefore belongs in two places: the CREATE TABLE text for new databases and
 * an added-column call for existing ones.
 */
import { addColumnIfMissing, type Connection, tryAddColumn } from '../../app/database/index.ts'

/**
 * One bit for each of the six coverage columns of a record: 1 + 2 + 4 + 8 + 16 + 32 = 63. A
 * seventh coverage would need a wider mask.
 */
const ALL_SIX_COVERAGES_KNOWN = 0b111111

/** The payroll of school-hired staff: every save adds a whole new version of its month. */
export function createTemporaryPayrollTables(db: Connection) {
  // IF NOT EXISTS makes a repeated call harmless but leaves an existing table as it is, which is
  // why the calls below add columns. The indexes in these texts run before those calls, so an
  // index over an added column would fail here on an older database. Each text must end in a
  // semicolon, because they are joined into one script.
  db.exec(PERIODS + RECORDS + DECLARATION_ROWS + RECONCILIATIONS + OUTPUTS + LOCAL_FILES)
  const [periods, records] = ['temporary_payroll_periods', 'temporary_payroll_records']
  // Nullable and without a default, so rows saved before the column existed hold NULL, which stays
  // distinct from a real 0.
  addColumnIfMissing(db, records, 'pre_tax_net_pay', 'REAL')
  addColumnIfMissing(db, records, 'net_housing_included', 'INTEGER')
  // SQLite adds a NOT NULL column to an existing table only with a non-null default, so the
  // required columns here carry one.
  addColumnIfMissing(db, records, 'insurance_only', 'INTEGER NOT NULL DEFAULT 0')
  // Has to come before coverage_known_mask: the backfill filters on this column and would fail
  // without it.
  addColumnIfMissing(db, periods, 'has_coverage_flags', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(db, periods, 'version_source', `TEXT NOT NULL DEFAULT 'import'`)
  addColumnIfMissing(db, periods, 'has_manual_edits', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(db, periods, 'funding_json', `TEXT NOT NULL DEFAULT '{}'`)
  addColumnIfMissing(db, records, 'amount_sources_json', `TEXT NOT NULL DEFAULT '{}'`)
  // The backfill must not run again once the column exists, as it would overwrite masks saved
  // since: a record with mask 3 in a flagged period would turn into 63.
  if (tryAddColumn(db, records, 'coverage_known_mask', 'INTEGER NOT NULL DEFAULT 0'))
    markCoverageOfOldVersionsKnown(db)
}

/**
 * Sets the mask to 63 on records whose period has has_coverage_flags = 1, in one statement;
 * records of other periods keep the default 0.
 */
function markCoverageOfOldVersionsKnown(db: Connection) {
  db.run(
    `
      UPDATE temporary_payroll_records
      SET coverage_known_mask = ?
      WHERE period_id IN (SELECT id FROM temporary_payroll_periods WHERE has_coverage_flags = 1)`,
    [ALL_SIX_COVERAGES_KNOWN],
  )
}

/**
 * is_current defaults to 1 and the partial unique index allows one current row per unit and month,
 * so the old version's flag must be cleared before the next one goes in: with version 3 current,
 * inserting version 4 as current fails until 3 is set to 0. Superseded rows lie outside that
 * index, so a month can have many. The UNIQUE constraint stops a version number from being used
 * twice in a month.
 */
const PERIODS = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_periods (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    unit_key TEXT NOT NULL,
    unit_code TEXT NOT NULL DEFAULT '',
    unit_name TEXT NOT NULL DEFAULT '',
    year INTEGER NOT NULL,
    month INTEGER NOT NULL,
    import_version INTEGER NOT NULL DEFAULT 1,
    is_current INTEGER NOT NULL DEFAULT 1,
    status TEXT NOT NULL DEFAULT 'draft',
    source_file_name TEXT NOT NULL DEFAULT '',
    source_content_hash TEXT NOT NULL DEFAULT '',
    version_source TEXT NOT NULL DEFAULT 'import',
    has_manual_edits INTEGER NOT NULL DEFAULT 0,
    funding_json TEXT NOT NULL DEFAULT '{}',
    row_count INTEGER NOT NULL DEFAULT 0,
    people_count INTEGER NOT NULL DEFAULT 0,
    gross_pay REAL NOT NULL DEFAULT 0,
    deduction_total REAL NOT NULL DEFAULT 0,
    net_pay REAL NOT NULL DEFAULT 0,
    employer_total REAL NOT NULL DEFAULT 0,
    personal_tax REAL NOT NULL DEFAULT 0,
    salary_payment_status TEXT NOT NULL DEFAULT 'unpaid',
    insurance_payment_status TEXT NOT NULL DEFAULT 'unpaid',
    housing_payment_status TEXT NOT NULL DEFAULT 'unpaid',
    remark TEXT NOT NULL DEFAULT '',
    has_coverage_flags INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (unit_key, year, month, import_version)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_temporary_payroll_periods_current
    ON temporary_payroll_periods (unit_key, year, month) WHERE is_current = 1;`

/**
 * Nothing makes row_index or id_card unique within a period, so one person may fill several rows;
 * the period row counts rows and people separately. ON DELETE CASCADE works in SQLite only while
 * foreign keys are switched on for the connection.
 */
const RECORDS = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_records (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    period_id INTEGER NOT NULL REFERENCES temporary_payroll_periods (id) ON DELETE CASCADE,
    row_index INTEGER NOT NULL,
    name TEXT NOT NULL DEFAULT '',
    id_card TEXT NOT NULL DEFAULT '',
    department TEXT NOT NULL DEFAULT '',
    job_title TEXT NOT NULL DEFAULT '',
    business_type TEXT NOT NULL DEFAULT '',
    bank_name TEXT NOT NULL DEFAULT '',
    bank_account TEXT NOT NULL DEFAULT '',
    tax_income_category TEXT NOT NULL DEFAULT '',
    basic_salary REAL NOT NULL DEFAULT 0,
    allowance REAL NOT NULL DEFAULT 0,
    performance REAL NOT NULL DEFAULT 0,
    overtime REAL NOT NULL DEFAULT 0,
    other_salary REAL NOT NULL DEFAULT 0,
    back_pay REAL NOT NULL DEFAULT 0,
    gross_pay REAL NOT NULL DEFAULT 0,
    pension_personal REAL NOT NULL DEFAULT 0,
    medical_basic_personal REAL NOT NULL DEFAULT 0,
    medical_large_personal REAL NOT NULL DEFAULT 0,
    unemployment_personal REAL NOT NULL DEFAULT 0,
    housing_personal REAL NOT NULL DEFAULT 0,
    personal_tax REAL NOT NULL DEFAULT 0,
    attendance_deduction REAL NOT NULL DEFAULT 0,
    back_deduction REAL NOT NULL DEFAULT 0,
    other_deduction REAL NOT NULL DEFAULT 0,
    deduction_total REAL NOT NULL DEFAULT 0,
    net_pay REAL NOT NULL DEFAULT 0,
    pension_employer REAL NOT NULL DEFAULT 0,
    medical_basic_employer REAL NOT NULL DEFAULT 0,
    medical_large_employer REAL NOT NULL DEFAULT 0,
    unemployment_employer REAL NOT NULL DEFAULT 0,
    injury_employer REAL NOT NULL DEFAULT 0,
    maternity_employer REAL NOT NULL DEFAULT 0,
    housing_employer REAL NOT NULL DEFAULT 0,
    employer_total REAL NOT NULL DEFAULT 0,
    coverage_pension INTEGER NOT NULL DEFAULT 0,
    coverage_medical INTEGER NOT NULL DEFAULT 0,
    coverage_unemployment INTEGER NOT NULL DEFAULT 0,
    coverage_injury INTEGER NOT NULL DEFAULT 0,
    coverage_maternity INTEGER NOT NULL DEFAULT 0,
    coverage_housing INTEGER NOT NULL DEFAULT 0,
    coverage_known_mask INTEGER NOT NULL DEFAULT 0,
    base_pension REAL NOT NULL DEFAULT 0,
    base_medical REAL NOT NULL DEFAULT 0,
    base_unemployment REAL NOT NULL DEFAULT 0,
    base_injury REAL NOT NULL DEFAULT 0,
    base_maternity REAL NOT NULL DEFAULT 0,
    base_housing REAL NOT NULL DEFAULT 0,
    insurance_only INTEGER NOT NULL DEFAULT 0,
    amount_sources_json TEXT NOT NULL DEFAULT '{}',
    remark TEXT NOT NULL DEFAULT '',
    pre_tax_net_pay REAL,
    net_housing_included INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_records_period
    ON temporary_payroll_records (period_id);
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_records_id_card
    ON temporary_payroll_records (id_card);`

/**
 * The column "partition" is quoted because the word is an SQL keyword.
 */
const DECLARATION_ROWS = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_declaration_rows (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    period_id INTEGER NOT NULL REFERENCES temporary_payroll_periods (id) ON DELETE CASCADE,
    row_index INTEGER NOT NULL,
    source_sheet TEXT NOT NULL DEFAULT '',
    unit_code TEXT NOT NULL DEFAULT '',
    period_start TEXT NOT NULL DEFAULT '',
    period_end TEXT NOT NULL DEFAULT '',
    headcount INTEGER NOT NULL DEFAULT 0,
    charge_type TEXT NOT NULL DEFAULT '',
    project_name TEXT NOT NULL DEFAULT '',
    item_name TEXT NOT NULL DEFAULT '',
    contribution_wage REAL NOT NULL DEFAULT 0,
    contribution_base REAL NOT NULL DEFAULT 0,
    rate REAL NOT NULL DEFAULT 0,
    payable_amount REAL NOT NULL DEFAULT 0,
    reduction_amount REAL NOT NULL DEFAULT 0,
    supplement_amount REAL NOT NULL DEFAULT 0,
    offset_amount REAL NOT NULL DEFAULT 0,
    actual_amount REAL NOT NULL DEFAULT 0,
    classified_item TEXT NOT NULL DEFAULT '',
    classified_side TEXT NOT NULL DEFAULT '',
    classify_failure TEXT NOT NULL DEFAULT '',
    "partition" TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_declaration_period
    ON temporary_payroll_declaration_rows (period_id);`

/**
 * Tied to one version by period_id, so a new version of the month begins without a check result. A
 * version may have several rows; the ledger view takes the one with the highest id and reads the
 * default '{}' as no result.
 */
const RECONCILIATIONS = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_reconciliations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    period_id INTEGER NOT NULL REFERENCES temporary_payroll_periods (id) ON DELETE CASCADE,
    checked_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    passed INTEGER NOT NULL DEFAULT 0,
    blocked_reason TEXT NOT NULL DEFAULT '',
    result_json TEXT NOT NULL DEFAULT '{}'
  );
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_reconciliations_period
    ON temporary_payroll_reconciliations (period_id);`

/**
 * An output belongs to the version it was made from, not to the month. Several outputs of one kind
 * may exist for the same version.
 */
const OUTPUTS = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_outputs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    period_id INTEGER NOT NULL REFERENCES temporary_payroll_periods (id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    generated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    outdated INTEGER NOT NULL DEFAULT 0,
    voucher_json TEXT NOT NULL DEFAULT '{}',
    report_json TEXT NOT NULL DEFAULT '{}',
    output_file_name TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_outputs_period
    ON temporary_payroll_outputs (period_id);`

/** Paths mean something on this PC only, so no foreign key ties them to what the other PC may remove. */
const LOCAL_FILES = `
  CREATE TABLE IF NOT EXISTS temporary_payroll_local_files (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    period_id INTEGER NOT NULL,
    role TEXT NOT NULL,
    absolute_path TEXT NOT NULL DEFAULT '',
    recorded_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_temporary_payroll_local_files_period
    ON temporary_payroll_local_files (period_id);`

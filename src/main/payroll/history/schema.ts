/*
 * Creates the two archive tables, brings older databases up to the same columns and corrects an
 * old row count. Table creation has to run before the recount, which relies on columns that may
 * have been added only then. Both steps can be repeated: existing tables, columns and indexes are
 * left alone, and the recount touches only counts that differ.
 */
import { addColumnIfMissing, type Connection } from '../../app/database/index.ts'

/** The archive of paid months: one period per unit and month, one record per person row. */
export function ensureHistorySalaryTables(db: Connection) {
  // An existing table is not altered by this statement, which is why the column additions follow.
  // UNIQUE permits one period per unit key and month. SQLite carries out the cascade only while
  // foreign key enforcement is switched on for the connection.
  db.exec(`
    CREATE TABLE IF NOT EXISTS history_salary_periods (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      unit_key TEXT NOT NULL,
      unit_code TEXT NOT NULL DEFAULT '',
      unit_name TEXT NOT NULL DEFAULT '',
      year INTEGER NOT NULL,
      month INTEGER NOT NULL,
      row_count INTEGER NOT NULL,
      valid_row_count INTEGER NOT NULL DEFAULT 0,
      raw_complete INTEGER NOT NULL DEFAULT 0,
      salary_categories TEXT NOT NULL,
      field_configs_json TEXT NOT NULL DEFAULT '{}',
      synced_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (unit_key, year, month)
    );

    CREATE TABLE IF NOT EXISTS history_salary_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      period_id INTEGER NOT NULL REFERENCES history_salary_periods (id) ON DELETE CASCADE,
      salary_type_id TEXT NOT NULL,
      salary_category TEXT NOT NULL,
      batch_id TEXT NOT NULL,
      batch_name TEXT NOT NULL,
      unit_code TEXT NOT NULL DEFAULT '',
      unit_name TEXT NOT NULL DEFAULT '',
      name TEXT NOT NULL,
      id_card TEXT NOT NULL,
      row_index INTEGER NOT NULL,
      values_json TEXT NOT NULL,
      raw_json TEXT NOT NULL DEFAULT '{}'
    );`)
  const periods = 'history_salary_periods'
  // SQLite adds a NOT NULL column only with a default other than NULL, so each addition names one,
  // and existing rows take that value.
  addColumnIfMissing(db, periods, 'valid_row_count', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(db, periods, 'raw_complete', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(db, periods, 'field_configs_json', `TEXT NOT NULL DEFAULT '{}'`)
  // This column and sealed are missing from the CREATE above, so new databases get them here as
  // well. Older months count as integrated and unsealed.
  addColumnIfMissing(db, periods, 'snapshot_source', `TEXT NOT NULL DEFAULT 'integrated'`)
  addColumnIfMissing(db, periods, 'sealed', 'INTEGER NOT NULL DEFAULT 0')
  addColumnIfMissing(db, 'history_salary_records', 'raw_json', `TEXT NOT NULL DEFAULT '{}'`)
  // A foreign key brings no index of its own in SQLite, and the archive's reads select records by
  // period_id.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_history_salary_records_period
      ON history_salary_records (period_id)`)
}

/** Months stored before raw values were kept never got a count of their valid rows. */
export function recountOldPeriods(db: Connection) {
  // CASE without ELSE yields NULL, which COUNT passes over: of three rows, one with a blank name
  // and one with a blank number, 1 is counted. The LEFT JOIN keeps periods without records, which
  // get 0. The last condition spares rows whose count is already right.
  db.exec(`
    UPDATE history_salary_periods
    SET valid_row_count = counted.valid_rows
    FROM (
      SELECT
        period.id,
        COUNT(CASE WHEN TRIM(record.name) <> '' AND TRIM(record.id_card) <> '' THEN 1 END)
          AS valid_rows
      FROM history_salary_periods AS period
      LEFT JOIN history_salary_records AS record ON record.period_id = period.id
      WHERE period.raw_complete = 0
      GROUP BY period.id
    ) AS counted
    WHERE history_salary_periods.id = counted.id
      AND history_salary_periods.valid_row_count <> counted.valid_rows`)
}

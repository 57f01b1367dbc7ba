/*
 * Reduces the contents of the salary worksheets to one fingerprint, so that a later one can be
 * compared with it. Both exported functions share `fingerprintWith` and differ only in where the
 * rows come from: the database, or rows the caller already holds.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  computeLocalReconcileFingerprint,
  type FingerprintEntry,
} from '../../../shared/payroll/history/fingerprint.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabaseSync, type Row } from '../../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../definitions/index.ts'

/** What a run remembers of the salary tables; null when one of them is not defined. */
export function fingerprintSalaryTables(): string | null {
  return fingerprintWith((worksheet) =>
    getDatabaseSync().all(`SELECT * FROM ${tableNameOf(worksheet)}`),
  )
}

/** The same over stored rows that the caller has read, given by worksheet name. */
export function fingerprintSalaryTableRows(
  tables: Readonly<Record<string, readonly Row[]>>,
): string | null {
  // A defined worksheet that is absent from `tables` counts as empty; it does not make the result
  // null.
  return fingerprintWith((worksheet) => tables[worksheet.name] ?? [])
}

function fingerprintWith(rowsOf: (worksheet: WorksheetDefinition) => readonly Row[]) {
  // Undefined worksheets drop out here, so a shorter list means that one is lacking.
  const worksheets = SALARY_WORKSHEET_NAMES.flatMap((name) => findWorksheetByName(name) ?? [])
  if (worksheets.length < SALARY_WORKSHEET_NAMES.length) return null
  return computeLocalReconcileFingerprint(
    worksheets.flatMap((worksheet) => entriesOf(worksheet, rowsOf(worksheet))),
  )
}

function entriesOf(worksheet: WorksheetDefinition, rows: readonly Row[]): FingerprintEntry[] {
  const columns = getWorksheetLocalColumns(worksheet)
  return rows.map((row) => {
    const values = Object.fromEntries(
      columns.map(({ name, columnName }) => [name, row[columnName]]),
    )
    // Rows of one person in the same worksheet share an identity, and only their values tell them
    // apart.
    return { identity: `${worksheet.name}|${normalizeIdCardKey(values.证件号码)}`, values }
  })
}

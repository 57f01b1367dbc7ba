import { createHash } from 'node:crypto'
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import {
  computeLocalReconcileFingerprint,
  type FingerprintEntry,
} from '../../../shared/payroll/fingerprint.ts'
import type { ReportSheet } from '../../../shared/payroll/report.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabaseSync, type Row } from '../../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'

const RETIRED_SHEETS = ['退休工资', '退休房补']
const INSURANCE_SHEETS = ['五险一金', '凭证', '保险导入', '报销凭证']

/** Stored fingerprints are compared with new ones: the members and their order never change. */
export function fingerprintReportSheets(sheets: readonly ReportSheet[]): string {
  const reduced = without(RETIRED_SHEETS, sheets).map((sheet) => ({
    name: sheet.name,
    columns: sheet.columns,
    rows: sheet.rows,
    showColumnHeader: sheet.showColumnHeader ?? true,
    merges: sheet.merges ?? [],
    columnWidths: sheet.columnWidths ?? [],
    rowHeights: sheet.rowHeights ?? [],
  }))
  return createHash('sha256').update(JSON.stringify(reduced)).digest('hex')
}

/** Stays the same when only the declaration is added to a month. */
export function fingerprintSalaryScopeSheets(sheets: readonly ReportSheet[]): string {
  return fingerprintReportSheets(without(INSURANCE_SHEETS, sheets))
}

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
  return fingerprintWith((worksheet) => tables[worksheet.name] ?? [])
}

function fingerprintWith(rowsOf: (worksheet: WorksheetDefinition) => readonly Row[]) {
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
    return { identity: `${worksheet.name}|${normalizeIdCardKey(values.证件号码)}`, values }
  })
}

function without(names: readonly string[], sheets: readonly ReportSheet[]) {
  return sheets.filter(({ name }) => !names.includes(name))
}

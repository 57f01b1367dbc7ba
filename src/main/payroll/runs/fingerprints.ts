import type { ReportSheet } from '../../../shared/payroll/outputs/report.ts'
import { sha256OfJson } from '../../app/digests.ts'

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
  return sha256OfJson(reduced)
}

/** Stays the same when only the declaration is added to a month. */
export function fingerprintSalaryScopeSheets(sheets: readonly ReportSheet[]): string {
  return fingerprintReportSheets(without(INSURANCE_SHEETS, sheets))
}

function without(names: readonly string[], sheets: readonly ReportSheet[]) {
  return sheets.filter(({ name }) => !names.includes(name))
}

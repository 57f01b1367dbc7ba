/*
 * Turns a database row of monthly_payroll_runs into the run object that the rest of the program
 * works with. The column list leaves out report_snapshot, so a reader that needs the snapshot must
 * select it as well. The list query instead selects process_scope on its own, and the mapper falls
 * back to that. Missing columns and unreadable JSON become zeros, nulls or empty lists rather than
 * errors.
 */
import { parseJsonList, parseJsonRecord } from '../../../shared/json.ts'
import { roundMoney } from '../../../shared/money.ts'
import { normalizeDataSourceMode } from '../../../shared/payroll/month/input.ts'
import type { PayrollReportSnapshot } from '../../../shared/payroll/outputs/report.ts'
import {
  normalizePushStatus,
  normalizeReviewStatus,
  parsePushFileResults,
} from '../../../shared/payroll/runs/push.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Row } from '../../app/database/index.ts'

/** What a run is read from, apart from its snapshot. */
export const RUN_COLUMNS = `
  id, year, month, unit_full_name, active_count, survivor_count, retired_housing_count,
  salary_total, withholding_total, tax_total, actual_pay, active_actual_pay, survivor_actual_pay,
  retired_housing_actual_pay, retired_housing, source_salary_path, source_social_path,
  source_tax_path, insurance_import_path, voucher_import_path, salary_import_path,
  payroll_backpay_path, retired_salary_import_path, retired_backpay_path, push_file_results,
  report_fingerprint, tax_field, data_source_mode, archived_at, archive_dir, archive_manifest,
  is_outdated, outdated_at, outdated_reason, insurance_push_status, voucher_push_status,
  salary_push_status, insurance_pushed_at, voucher_pushed_at, salary_pushed_at,
  salary_review_status, salary_reviewed_at, quota_match_local_summary, created_at`

/** Unreadable JSON never fails it: such a run must still be seen. */
export function mapMonthlyPayrollRunRow(row: Row): MonthlyPayrollRun {
  // Null and a column that was not selected both give 0, so a caller cannot tell a missing total
  // from a stored zero.
  const number = (column: string) => Number(row[column] ?? 0)
  // An empty string also becomes null, as does a 0, so the fields below need to test for null
  // only.
  const text = (column: string) => (row[column] ? String(row[column]) : null)
  // Undefined both for a row read without its snapshot and for one whose JSON does not parse. The
  // data source mode then rests on its column, and the process scope on process_scope.
  const snapshot = parseJsonRecord(text('report_snapshot')) as PayrollReportSnapshot | undefined
  // The fallbacks for net pay use ||, so a stored 0 is replaced just like a missing value. With
  // actual_pay 1000, retired_housing 200 and no group figures, active pay becomes 1000 - 200 = 800
  // and retired housing pay 200. Survivors' pay has no fallback and stays 0. Where retired housing
  // exceeds the total, active pay stops at 0 instead of going negative.
  return {
    id: number('id'),
    year: number('year'),
    month: number('month'),
    unitFullName: text('unit_full_name') ?? '',
    activeCount: number('active_count'),
    survivorCount: number('survivor_count'),
    retiredHousingCount: number('retired_housing_count'),
    salaryTotal: number('salary_total'),
    withholdingTotal: number('withholding_total'),
    taxTotal: number('tax_total'),
    actualPay: number('actual_pay'),
    // Runs of earlier versions kept no net pay for each group.
    activeActualPay:
      number('active_actual_pay') ||
      Math.max(0, roundMoney(number('actual_pay') - number('retired_housing'))),
    survivorActualPay: number('survivor_actual_pay'),
    retiredHousingActualPay: number('retired_housing_actual_pay') || number('retired_housing'),
    retiredHousing: number('retired_housing'),
    sourceSalaryPath: text('source_salary_path'),
    sourceSocialPath: text('source_social_path'),
    sourceTaxPath: text('source_tax_path'),
    insuranceImportPath: text('insurance_import_path'),
    voucherImportPath: text('voucher_import_path'),
    salaryImportPath: text('salary_import_path'),
    payrollBackpayPath: text('payroll_backpay_path'),
    retiredSalaryImportPath: text('retired_salary_import_path'),
    retiredBackpayPath: text('retired_backpay_path'),
    pushFileResults: parsePushFileResults(text('push_file_results')),
    reportFingerprint: text('report_fingerprint'),
    taxField: taxFieldOf(text('tax_field')),
    dataSourceMode: normalizeDataSourceMode(row.data_source_mode ?? snapshot?.dataSourceMode),
    archivedAt: text('archived_at'),
    archiveDir: text('archive_dir'),
    archiveManifest: parseJsonList(text('archive_manifest')).filter(
      (file) => typeof file === 'string',
    ),
    reportSnapshot: snapshot ?? null,
    processScope: (snapshot?.processScope ??
      text('process_scope')) as MonthlyPayrollRun['processScope'],
    isOutdated: Boolean(row.is_outdated),
    outdatedAt: text('outdated_at'),
    outdatedReason: text('outdated_reason'),
    insurancePushStatus: normalizePushStatus(row.insurance_push_status),
    voucherPushStatus: normalizePushStatus(row.voucher_push_status),
    salaryPushStatus: normalizePushStatus(row.salary_push_status),
    insurancePushedAt: text('insurance_pushed_at'),
    voucherPushedAt: text('voucher_pushed_at'),
    salaryPushedAt: text('salary_pushed_at'),
    salaryReviewStatus: normalizeReviewStatus(row.salary_review_status),
    salaryReviewedAt: text('salary_reviewed_at'),
    quotaMatchLocalSummary: parseJsonRecord(text('quota_match_local_summary')) ?? null,
    createdAt: text('created_at') ?? '',
  }
}

/**
 * Null and empty stay null, meaning no field was stored. Any other text than 当月个人所得税 is read as
 * 补扣工资, so an unknown value still gives a valid field.
 */
function taxFieldOf(stored: string | null): MonthlyPayrollRun['taxField'] {
  if (!stored) return null
  return stored === '当月个人所得税' ? stored : '补扣工资'
}

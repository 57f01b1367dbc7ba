/** The ledger as the pages read it; also while school-hired staff are switched off. */

import { isRecord } from '../../../shared/json.ts'
import { payrollPeriodKey } from '../../../shared/periods.ts'
import type {
  StoredReconciliationReport,
  TemporaryPaymentStatuses,
  TemporaryPayrollLedgerQuery,
  TemporaryPayrollLedgerView,
  TemporaryPayrollPeriodSummary,
  TemporaryVersionFacts,
} from '../../../shared/temp-payroll/ledger.ts'
import { summarizeTemporaryPayrollLedger } from '../../../shared/temp-payroll/totals.ts'
import type { Connection } from '../../app/database/index.ts'
import { loadTemporaryPayrollRecords } from './records.ts'
import { parseStoredJsonObject } from './stored-json.ts'
import {
  findTemporaryPayrollPeriod,
  fundingOf,
  getTemporaryPayrollVersion,
  guessCurrentTemporaryPayrollPeriod,
  listCurrentVersions,
  listTemporaryPayrollPeriodVersions,
  parseYearMonthKey,
  readTemporaryPayrollUnitContext,
  type TemporaryPayrollPeriodRow,
} from './versions.ts'

/**
 * Takes the totals stored on the version rows and loads no records, whereas the view of a single
 * month sums its rows afresh.
 */
export function listTemporaryPayrollLedgerPeriodsForUnit(
  db: Connection,
): TemporaryPayrollPeriodSummary[] {
  return listCurrentVersions(db).map((stored) => ({
    period: payrollPeriodKey(stored),
    year: stored.year,
    month: stored.month,
    ...factsOf(stored),
    ...paymentStatusesOf(stored),
    rowCount: stored.row_count,
    peopleCount: stored.people_count,
    grossPay: stored.gross_pay,
    deductionTotal: stored.deduction_total,
    netPay: stored.net_pay,
    employerTotal: stored.employer_total,
    personalTax: stored.personal_tax,
    updatedAt: stored.updated_at,
  }))
}

export function getTemporaryPayrollLedgerView(
  db: Connection,
  query: TemporaryPayrollLedgerQuery = {},
): TemporaryPayrollLedgerView {
  // The default value replaces only undefined, so null or another wrong type from a caller gets as
  // far as this check.
  if (!isRecord(query as unknown)) throw new Error('临时工资读取参数无效')
  const unit = readTemporaryPayrollUnitContext(db)
  const period = query.period ?? guessCurrentTemporaryPayrollPeriod(db)
  // Asking for a version that does not exist throws, while a month without a current version goes
  // on as undefined and yields an empty view.
  const stored =
    query.version === undefined
      ? findTemporaryPayrollPeriod(db, unit.unitKey, period)
      : getTemporaryPayrollVersion(db, period, query.version)
  const rows = stored ? loadTemporaryPayrollRecords(db, stored.id) : []
  const versions = listTemporaryPayrollPeriodVersions(db, unit.unitKey, parseYearMonthKey(period))
  // A month without a ledger comes out as version 0, status draft and isCurrent true, since
  // undefined !== 0. That makes it editable while the unit is enabled, and 0 is the version a
  // first save has to expect. The version list is turned round from oldest first to newest first.
  return {
    period,
    unitName: stored?.unit_name || unit.unitName,
    ...factsOf(stored),
    ...paymentStatusesOf(stored),
    isCurrent: stored?.is_current !== 0,
    readOnlyReason: readOnlyReason(stored, unit.enabled),
    sourceContentHash: stored?.source_content_hash ?? '',
    funding: fundingOf(stored),
    remark: stored?.remark ?? '',
    rows,
    totals: summarizeTemporaryPayrollLedger(rows),
    versions: versions.toReversed().map((version) => ({
      ...factsOf(version),
      isCurrent: version.is_current === 1,
      createdAt: version.created_at,
      updatedAt: version.updated_at,
    })),
    lastReconciliation: stored ? readLastReconciliation(db, stored) : null,
  }
}

/**
 * Defaults for a missing version live here, shared by the month list, the view and its version
 * history. A version_source other than 'manual' reads as 'import'.
 */
function factsOf(stored?: TemporaryPayrollPeriodRow): TemporaryVersionFacts {
  return {
    importVersion: stored?.import_version ?? 0,
    status: stored?.status ?? 'draft',
    versionSource: stored?.version_source === 'manual' ? 'manual' : 'import',
    hasManualEdits: stored?.has_manual_edits === 1,
    sourceFileName: stored?.source_file_name ?? '',
  }
}

function paymentStatusesOf(stored?: TemporaryPayrollPeriodRow): TemporaryPaymentStatuses {
  // With || an empty stored text also reads as unpaid, which ?? would let through.
  return {
    salaryPaymentStatus: stored?.salary_payment_status || 'unpaid',
    insurancePaymentStatus: stored?.insurance_payment_status || 'unpaid',
    housingPaymentStatus: stored?.housing_payment_status || 'unpaid',
  }
}

/**
 * An empty string means editable, and writeClose relies on that by testing the result for truth.
 * The order picks the message: an old version that is also archived is reported as an old version,
 * and a switched-off unit is named last.
 */
function readOnlyReason(stored: TemporaryPayrollPeriodRow | undefined, isEnabled: boolean) {
  if (stored?.is_current === 0) return '历史版本只读，请选择当前版本编辑'
  if (stored?.status === 'archived') return '本月已归档，不能编辑'
  return isEnabled ? '' : '校聘人员工资功能已停用，历史仍可查看'
}

function readLastReconciliation(db: Connection, stored: TemporaryPayrollPeriodRow) {
  // Ordered by id because CURRENT_TIMESTAMP counts whole seconds, so two checks in the same second
  // would tie on checked_at.
  const last = db.get<{ checkedAt: string; json: string }>(
    `
    SELECT checked_at AS checkedAt, result_json AS json
    FROM temporary_payroll_reconciliations
    WHERE period_id = ?
    ORDER BY id DESC
    LIMIT 1`,
    [stored.id],
  )
  const report = parseStoredJsonObject(last?.json, '临时工资核对快照')
  // Both a version never checked and a row still holding the default '{}' count as no
  // reconciliation.
  if (!last || !Object.keys(report).length) return null
  if (!isReportOf(stored, report))
    throw new Error('临时工资核对快照格式或版本无效，请核实数据后重试')
  return {
    importVersion: stored.import_version,
    checkedAt: last.checkedAt,
    report,
    note: '核对中的大额医疗推算只作核对观察值，未写入本版工资或单位承担明细。',
  }
}

/**
 * Guards against showing a report for the wrong month or version. A report without importVersion
 * takes the stored number and passes that test; one that says 2 on version 3 fails. Extra checks
 * belong here, since the type predicate lets the caller treat the parsed JSON as a full report.
 */
function isReportOf(
  stored: TemporaryPayrollPeriodRow,
  report: Partial<StoredReconciliationReport>,
): report is StoredReconciliationReport {
  const { period, passed, blockers, importVersion = stored.import_version } = report
  return (
    period === payrollPeriodKey(stored) &&
    typeof passed === 'boolean' &&
    Array.isArray(blockers) &&
    importVersion === stored.import_version
  )
}

/*
 * Stores a month's ledger as a new current version and retires the one before it. The unit, the
 * expected version and the protection of manual edits are checked before anything is written. The
 * sums that regular runs depend on are read before the switch and compared after the rows are in,
 * which outdates the runs they no longer fit. No transaction is opened here, so a failure halfway
 * is undone only by the caller's.
 */
import type { TemporaryPayrollFunding } from '../../../shared/temp-payroll/funding.ts'
import type { TemporaryVersionSource } from '../../../shared/temp-payroll/ledger.ts'
import type { TemporaryPayrollRow } from '../../../shared/temp-payroll/row.ts'
import { summarizeTemporaryPayrollLedger } from '../../../shared/temp-payroll/totals.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'
import { insertTemporaryPayrollRecord } from './records.ts'
import { outdateRunsWithChangedLines, readSchoolHiredLines } from './regular-runs.ts'
import {
  findEditableTemporaryPayrollPeriod,
  fundingOf,
  listTemporaryPayrollPeriodVersions,
  parseYearMonthKey,
  readTemporaryPayrollUnitContext,
  type TemporaryPayrollPeriodRow,
  type TemporaryPayrollUnitContext,
} from './versions.ts'

/** What is left out is carried over from the version before. */
export interface TemporaryVersionSaveRequest {
  period: string
  expectedVersion: number
  /** As the caller read it. */
  unit: TemporaryPayrollUnitContext
  rows: readonly TemporaryPayrollRow[]
  versionSource: TemporaryVersionSource
  /**
   * Stored with the version and consulted when the next import arrives.
   */
  hasManualEdits: boolean
  funding?: TemporaryPayrollFunding
  /**
   * An empty text replaces the old remark; undefined keeps it.
   */
  remark?: string
  sourceFileName?: string
  sourceContentHash?: string
  sourceFilePath?: string
  /**
   * Matters only when an import meets a version with manual edits.
   */
  confirmReplaceManualEdits?: boolean
}

/** The one way a month changes: a whole new version, inside the caller's transaction. */
export function saveTemporaryPayrollVersion(db: Connection, request: TemporaryVersionSaveRequest) {
  // The unit is compared with the present one because the caller read it earlier, and saving after
  // a switch would file the rows under the wrong unit.
  const { period, unit, rows, sourceFilePath } = request
  const month = parseYearMonthKey(period)
  if (readTemporaryPayrollUnitContext(db).unitKey !== unit.unitKey)
    throw new Error('当前单位已变化，请刷新临时工资台账后重试')
  const previous = findEditableTemporaryPayrollPeriod(db, period, request.expectedVersion)
  // Manual saves and other sources pass without confirmation; the question is put to imports
  // alone.
  const importsOverManualEdits = request.versionSource === 'import' && previous?.has_manual_edits
  if (importsOverManualEdits && !request.confirmReplaceManualEdits)
    throw new Error('本月含人工修改，必须重新预览差异并明确确认整月替换')

  const versions = listTemporaryPayrollPeriodVersions(db, unit.unitKey, month)
  // Counts on from the last listed version, superseded ones included: after versions 1 and 2 comes
  // 3, and an empty month starts at 1.
  const importVersion = (versions.at(-1)?.import_version ?? 0) + 1
  // Has to come before superseding. The sums cover current versions, so reading them after the
  // insert would compare the new ledger with itself and outdate nothing.
  const linesBefore = readSchoolHiredLines(db)
  // Done before the insert, or the new row would be retired along with the old one.
  supersede(db, [unit.unitKey, month.year, month.month])
  const periodId = insertRow(db, 'temporary_payroll_periods', {
    ...month,
    import_version: importVersion,
    ...versionColumns(request, previous),
  })
  for (const row of rows) insertTemporaryPayrollRecord(db, periodId, row)
  outdateRunsWithChangedLines(db, linesBefore)
  // The path belongs to this version alone. Unlike the file name and hash, it is not taken over
  // from the previous one.
  if (sourceFilePath)
    insertRow(db, 'temporary_payroll_local_files', {
      period_id: periodId,
      role: 'source',
      absolute_path: sourceFilePath,
    })
  return { periodId, importVersion, replacedVersion: previous?.import_version ?? 0 }
}

/**
 * Outputs are marked outdated for all versions of the month, not just for the one being replaced.
 */
function supersede(db: Connection, month: [unitKey: string, year: number, month: number]) {
  const ofMonth = 'unit_key = ? AND year = ? AND month = ?'
  db.run(
    `
    UPDATE temporary_payroll_periods
    SET is_current = 0, updated_at = CURRENT_TIMESTAMP
    WHERE ${ofMonth} AND is_current = 1`,
    month,
  )
  db.run(
    `
    UPDATE temporary_payroll_outputs
    SET outdated = 1
    WHERE outdated = 0 AND period_id IN (SELECT id FROM temporary_payroll_periods WHERE ${ofMonth})`,
    month,
  )
}

function versionColumns(
  request: TemporaryVersionSaveRequest,
  previous?: TemporaryPayrollPeriodRow,
) {
  const { unit, rows } = request
  // One stated flag is enough, and false counts as stated: null and false give 1, null alone gives
  // 0.
  const flags = rows.flatMap(({ coverage }) => Object.values(coverage))
  // Each new version starts as a draft but keeps the payment statuses. An empty status falls back
  // to 'unpaid', whereas an empty remark is kept as it is.
  return {
    unit_key: unit.unitKey,
    unit_code: unit.unitCode,
    unit_name: unit.unitName,
    is_current: 1,
    status: 'draft',
    source_file_name: toTrimmedText(request.sourceFileName ?? previous?.source_file_name),
    source_content_hash: toTrimmedText(request.sourceContentHash ?? previous?.source_content_hash),
    version_source: request.versionSource,
    has_manual_edits: Number(request.hasManualEdits),
    funding_json: JSON.stringify(request.funding ?? fundingOf(previous)),
    ...totalColumns(rows),
    salary_payment_status: previous?.salary_payment_status || 'unpaid',
    insurance_payment_status: previous?.insurance_payment_status || 'unpaid',
    housing_payment_status: previous?.housing_payment_status || 'unpaid',
    remark: request.remark ?? previous?.remark ?? '',
    has_coverage_flags: Number(flags.some((flag) => flag !== null)),
  }
}

/**
 * Summed from the rows themselves, so the stored totals agree with the records saved beside them.
 */
export function totalColumns(rows: readonly TemporaryPayrollRow[]) {
  const totals = summarizeTemporaryPayrollLedger(rows)
  return {
    row_count: totals.rowCount,
    people_count: totals.peopleCount,
    gross_pay: totals.grossPay,
    deduction_total: totals.deductionTotal,
    net_pay: totals.netPay,
    employer_total: totals.employerTotal,
    personal_tax: totals.personalTax,
  }
}

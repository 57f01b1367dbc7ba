/** What an assessment reads of the database besides the salary tables, with its fingerprints. */

import type { AssessmentHistoryRecord } from '../../../shared/adjustments/assessment/arrears.ts'
import { idCardOfSalaryRow } from '../../../shared/adjustments/assessment/rows.ts'
import type {
  AssessmentContext,
  InsuranceAssessmentRequest,
} from '../../../shared/adjustments/assessment/types.ts'
import { TEMPORARY_SALARY_TYPE_ID } from '../../../shared/payroll/history/history.ts'
import { payrollPeriodKey } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { sha256OfJson } from '../../app/digests.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { currentHistoryUnitKey } from '../../payroll/history/index.ts'
import { collectFinalDeductionResults } from '../../payroll/runs/index.ts'
import type { PayrollWriteBackState } from '../../payroll/write-back/index.ts'
import {
  findTemporaryPayrollPeriod,
  loadTemporaryPayrollRecords,
} from '../../temp-payroll/ledger/index.ts'

/**
 * Derived from what the loader returns, so the hashes kept in a session follow any change made
 * there.
 */
export type AssessmentBasis = ReturnType<typeof loadAssessmentBasis>

/**
 * Everything is read through the caller's connection and hashed in three separate parts.
 * revalidateInsuranceAssessmentSession calls this again with the stored request and state, and the
 * separate hashes let it say which part has changed.
 */
export function loadAssessmentBasis(
  db: Connection,
  request: InsuranceAssessmentRequest,
  state: PayrollWriteBackState,
) {
  const unitKey = currentHistoryUnitKey(db)
  const { context, ledger } = buildInsuranceAssessmentContext(db, unitKey, request, state)
  const history = loadAssessmentHistoryRecords(db, unitKey)
  const { rows: runs, items } = collectFinalDeductionResults(db, context.unitFullName)
  // The context hash also covers the ledger, which is not returned, and the final hash covers the
  // run rows themselves, so a changed row shows even when its parsed results stay the same.
  return {
    unitKey,
    context,
    history,
    finalResults: items.map(({ result }) => result),
    hashes: {
      context: sha256OfJson([context, ledger]),
      history: sha256OfJson(history),
      final: sha256OfJson(runs),
    },
  }
}

/**
 * Regular staff come from the rows of the given state and are not read again. A change among them
 * is therefore caught by the state's fingerprint, not by the context hash.
 */
function buildInsuranceAssessmentContext(
  db: Connection,
  unitKey: string,
  { mode, employment }: InsuranceAssessmentRequest,
  { period, activeRows }: PayrollWriteBackState,
) {
  const unit = readUnitSettings(db)
  const { unitFullName, unitImportCode, largeMedicalMonthlyRate } = unit
  // Any value but a literal true, an unset one included, counts as having no temporary staff.
  const hasTemporaryStaff = unit.hasTemporaryStaff === true
  if (employment === 'temporary' && !hasTemporaryStaff)
    throw new Error('本单位未启用临时人员，不能核定临时人员保险。')
  // A rate of 0 is accepted; a missing, non-numeric, infinite or negative one stops the
  // assessment.
  if (!Number.isFinite(largeMedicalMonthlyRate) || largeMedicalMonthlyRate < 0)
    throw new Error('单位大额医疗月标准缺失或无效')

  // The ledger is looked up only in auto mode and with a known period; in the other cases the list
  // of temporary people stays empty.
  const ledger =
    hasTemporaryStaff && mode === 'auto' && period
      ? findTemporaryPayrollPeriod(db, unitKey, payrollPeriodKey(period))
      : undefined
  const context: AssessmentContext = {
    unitFullName,
    unitImportCode,
    hasTemporaryStaff,
    largeMedicalMonthlyRate,
    regularPeople: activeRows.map((row) => ({
      idCard: idCardOfSalaryRow(row),
      name: toTrimmedText(row.姓名),
    })),
    temporaryPeople: ledger ? loadTemporaryPayrollRecords(db, ledger.id) : [],
  }
  return { context, ledger }
}

/**
 * `IS NOT` keeps records whose salary type is NULL, which `<>` would drop. The fixed order by id
 * keeps the history hash stable between two reads of the same data. Months are padded: year 2025
 * and month 3 give '2025-03'.
 */
function loadAssessmentHistoryRecords(db: Connection, unitKey: string) {
  return db.all<AssessmentHistoryRecord>(
    `
    SELECT record.id, printf('%d-%02d', period.year, period.month) AS month,
      record.id_card AS idCard, record.name, record.values_json AS valuesJson,
      period.raw_complete AS rawComplete
    FROM history_salary_records AS record
    CROSS JOIN history_salary_periods AS period ON period.id = record.period_id
    WHERE period.unit_key = ? AND record.salary_type_id IS NOT ?
    ORDER BY record.id`,
    [unitKey, TEMPORARY_SALARY_TYPE_ID],
  )
}

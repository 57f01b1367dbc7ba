/** Everything that a confirmed write depends on, reduced to fingerprints. */

import { parseJsonRecord } from '../../../shared/json.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import type { SalaryRow } from '../../../shared/payroll/tables/salary-people.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import { getWorksheetLocalColumns } from '../../../shared/worksheets/worksheets.ts'
import type { Connection } from '../../app/database/index.ts'
import { guardDevIsolatedPath } from '../../app/development/index.ts'
import { sha256OfFile, sha256OfJson } from '../../app/digests.ts'
import { readMonthlyPayrollSettings, readUnitSettings } from '../../app/settings/index.ts'
import { findSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import { currentHistoryUnitKey, findHistoryPeriod } from '../history/index.ts'
import { loadSalaryTable, loadSalaryTableRowsCache } from '../tables/index.ts'

export interface PayrollWriteBackState {
  fingerprint: string
  /** Absent while the tables are empty. */
  period?: Period
  sealed: boolean
  /** The people whose insurance an assessment of this month has set. */
  formalInsuranceIds: string[]
  activeRows: readonly SalaryRow[]
  activeFields: string[]
}

export function snapshotPayrollWriteBackState(
  db: Connection,
  cache = loadSalaryTableRowsCache(),
): PayrollWriteBackState {
  const tables = SALARY_WORKSHEET_NAMES.map((name) => {
    const { worksheet, rows } = loadSalaryTable(name, cache)
    const columns = getWorksheetLocalColumns(worksheet).map((c) => [c.name, c.columnName])
    return { name, columns, rows }
  })
  const period = findSalaryTablesPeriod()
  const sealedFlag = period && findHistoryPeriod(db, period)?.sealed
  const formalInsuranceIds = period ? listFormalInsuranceIds(db, period) : []
  const settings = [readUnitSettings(db), readMonthlyPayrollSettings(db)]
  const [active] = tables
  return {
    fingerprint: sha256OfJson([settings, tables, period, sealedFlag, formalInsuranceIds]),
    period,
    sealed: Boolean(sealedFlag),
    formalInsuranceIds,
    activeRows: active.rows,
    activeFields: active.columns.map(([name]) => name),
  }
}

/** Waits for nothing: the write-back checks the files once more inside its transaction. */
export function sourceFilesFingerprint(input: MonthlyPayrollInput): string {
  const paths = [input.salaryWorkbookPath, input.taxWorkbookPath, input.socialSecurityWorkbookPath]
  return sha256OfJson(paths.flatMap((path) => (path ? [[path, sha256OfSourceFile(path)]] : [])))
}

function sha256OfSourceFile(path: string) {
  const guarded = guardDevIsolatedPath(path)
  try {
    return sha256OfFile(guarded)
  } catch (cause) {
    throw new Error(`来源文件“${path}”无法读取，请确认该文件还在，然后重新预览`, { cause })
  }
}

function listFormalInsuranceIds(db: Connection, period: Period) {
  const unitKey = currentHistoryUnitKey(db)
  const batches = db.all<{ meta: string | null }>(
    `
    SELECT meta_json AS meta
    FROM operation_batches
    WHERE kind = 'insurance-assessment.apply' AND target_name = ?
    ORDER BY id`,
    [payrollPeriodKey(period)],
  )
  return batches.flatMap((batch) => {
    const meta = parseJsonRecord(batch.meta)
    return meta?.unitKey === unitKey && Array.isArray(meta.normalIds)
      ? meta.normalIds.map(String)
      : []
  })
}

/*
 * Checks a month of the temporary payroll ledger against the social security declaration, the
 * insurance basis and the current tax source, and stores the result with the ledger version it was
 * made from. The sources are read before the transaction begins, so the storing step looks at the
 * unit and version again. The report is answered whether it passed or not.
 */
import {
  buildReconciliationReport,
  type TemporaryPayrollReconciliationReport,
} from '../../../shared/temp-payroll/reconciliation.ts'
import { type Connection, getDatabase, insertRow, transact } from '../../app/database/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import {
  loadInsuranceBasisForMonth,
  readSocialDeclarationWorkbook,
  reloadCurrentTaxSource,
} from '../../payroll/split/index.ts'
import {
  assertTemporaryPayrollMonthEditable,
  findTemporaryPayrollPeriod,
  loadTemporaryPayrollRecords,
  readTemporaryPayrollUnitContext,
  setTemporaryVersionStatus,
  type TemporaryPayrollPeriodRow,
} from '../ledger/index.ts'

/** A report that does not pass is no failure: it is stored and answered like any other. */
export function reconcileTemporaryPayrollExclusive(period: string, declarationPath: string) {
  return runExclusiveOperation('核对临时工资台账', async () => {
    const db = await getDatabase()
    const { enabled, unitKey } = readTemporaryPayrollUnitContext(db)
    if (!enabled) throw new Error('临时人员工资功能已停用，不能重新核对')
    const version = findTemporaryPayrollPeriod(db, unitKey, period)
    // Without a ledger the report is built from version 0 and no rows. It is still answered, but
    // there is no version to store it under.
    const report = buildReconciliationReport({
      period,
      importVersion: version?.import_version ?? 0,
      rows: version ? loadTemporaryPayrollRecords(db, version.id) : [],
      declaration: (await readSocialDeclarationWorkbook(declarationPath)).rows,
      basis: await loadInsuranceBasisForMonth(period),
      tax: await reloadCurrentTaxSource(period),
      largeMedicalRate: readUnitSettings(db).largeMedicalMonthlyRate,
    })
    if (version) await transact((db) => storeReconciliation(db, version, report))
    return report
  })
}

function storeReconciliation(
  db: Connection,
  version: TemporaryPayrollPeriodRow,
  report: TemporaryPayrollReconciliationReport,
) {
  // Reading the files took time, so everything that could have changed meanwhile is checked before
  // the first write.
  assertTemporaryPayrollMonthEditable(db, report.period)
  const { enabled, unitKey } = readTemporaryPayrollUnitContext(db)
  if (unitKey !== version.unit_key) throw new Error('核对期间单位已变化，请重新核对')
  if (!enabled) throw new Error('临时人员工资功能已停用，不能保存核对结果')
  // A ledger saved in between has another id. The report describes the old rows and would mark the
  // new ones as checked.
  if (findTemporaryPayrollPeriod(db, unitKey, report.period)?.id !== version.id)
    throw new Error('临时工资版本已变化，本次核对结果不能标记为当前；请重新核对')
  insertRow(db, 'temporary_payroll_reconciliations', {
    period_id: version.id,
    passed: Number(report.passed),
    blocked_reason: report.blockers.join('；'),
    result_json: JSON.stringify(report),
  })
  setTemporaryVersionStatus(db, version.id, report.passed ? 'passed' : 'reconciling')
}

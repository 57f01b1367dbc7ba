/*
 * Defines the kinds of operations that can be recorded and writes one row for each into
 * `operation_batches`. The id it returns is what related records, such as file logs, refer to.
 */
import { type Connection, insertRow } from '../../app/database/index.ts'

/**
 * The last member multiplies out: three names and two endings give six kinds, among them
 * 'salary-brief.apply'.
 */
type OperationBatchKind =
  | 'worksheet.delete-record'
  | 'worksheet.delete-records'
  | 'worksheet.clear'
  | 'system.wipe-all'
  | 'recycle-bin.restore-batch'
  | 'worksheet.retire-active-employee'
  | 'worksheet.retire-active-employee.revert'
  | 'integrated-salary.initialize'
  | 'history-salary.clear-all'
  | 'monthly-payroll.detail-replace'
  | 'monthly-payroll.replace-generated-files'
  | 'monthly-payroll.append-social'
  | 'monthly-payroll.archive-month'
  | 'monthly-payroll.cancel-month-close'
  | 'monthly-payroll.cancel-incomplete'
  | 'monthly-payroll.delete-run'
  | 'schoolhire.delete-outputs'
  | 'schoolhire.close-month'
  | 'insurance-assessment.apply'
  | 'insurance-assessment.execute'
  | 'insurance-assessment.cancel'
  | `${'salary-brief' | 'township-check' | 'retiree-housing'}.${'apply' | 'revert'}`

export interface OperationBatch {
  kind: OperationBatchKind
  targetType?: string
  targetName?: string
  /** A Chinese sentence, shown in the recycle bin. */
  reason?: string
  /**
   * Details of the operation, stored as JSON text, so they must survive `JSON.stringify`.
   */
  meta?: object
}

/** Records an operation inside the caller's transaction and answers its id. */
export function insertOperationBatch(db: Connection, batch: OperationBatch): number {
  const { kind, targetType, targetName, reason, meta } = batch
  // Without `meta` the column gets undefined and not a text; an empty object is still stored as
  // "{}".
  return insertRow(db, 'operation_batches', {
    kind,
    target_type: targetType,
    target_name: targetName,
    reason,
    meta_json: meta && JSON.stringify(meta),
  })
}

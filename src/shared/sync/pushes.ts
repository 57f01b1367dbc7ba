import { joinAdvanceClaims } from '../invoices/advance-claims.ts'
import { joinRunPushes } from '../payroll/runs/push.ts'
import { joinLedgers } from '../reimbursement/ledger.ts'
import { joinBatchPushes } from '../reimbursement/pushes.ts'
import { joinVoucherPushes } from '../temp-payroll/outputs.ts'
import type { StoredValues } from './changes.ts'

type Join = (kept: StoredValues, other: StoredValues) => StoredValues

const JOINS: ReadonlyMap<string, Join> = new Map<string, Join>([
  ['monthly_payroll_runs', joinRunPushes],
  ['reimbursement_batch', joinBatchPushes],
  ['invoice', joinInvoices],
  ['temporary_payroll_outputs', joinVoucherPushes],
])

/** The columns in which a kept version would forget what may be paid already, by a push or a colleague. */
export function joinPushes(tableName: string, kept: StoredValues, other: StoredValues) {
  return JOINS.get(tableName)?.(kept, other) ?? {}
}

function joinInvoices(kept: StoredValues, other: StoredValues): StoredValues {
  return { ...joinLedgers(kept, other), ...joinAdvanceClaims(kept, other) }
}

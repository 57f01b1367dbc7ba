import type { TableRow } from '../../src/shared/reimbursement/tables.ts'
import type { TestCore } from './core.ts'

/** An open invoice of 100.00 that lacks nothing for a batch; `number` tells it from the others. */
export function sampleInvoice(number: number, changes: TableRow = {}): TableRow {
  return {
    invoice_no: `2533200000${String(number).padStart(10, '0')}`,
    invoice_date: '2025-03-10',
    seller_name: '澄阜县文汇文具店',
    total_amount: 100,
    pay_amount: 100,
    payee_name: '澄阜县文汇文具店',
    payee_bank: '澄阜农商银行城东支行',
    payee_account: '6200000000000000011',
    reimbursement_subject: '办公费',
    status: '待报销',
    ...changes,
  }
}

/** Asks the reimbursement side, as `crud:insert`; answers `data`, and fails with a failed envelope. */
export async function askReimbursement(core: TestCore, action: string, ...values: unknown[]) {
  const answer = await core.request(`reimbursement:${action}`, ...values)
  if (!answer.success) throw new Error(answer.error)
  return answer.data
}

import { writeFileSync } from 'node:fs'
import path from 'node:path'
import type {
  BatchOverrides,
  PreparedBatch,
  PushDoubt,
} from '../../src/shared/reimbursement/batches.ts'
import type { TableRow } from '../../src/shared/reimbursement/tables.ts'
import type { TestCore } from './core.ts'
import { eventually } from './waiting.ts'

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

let reimbursedCount = 0

/** Stores sample invoices with these changes and confirms them as one batch, which it answers. */
export async function reimburseInvoices(
  core: TestCore,
  date: string,
  changes: readonly TableRow[],
  installment?: number,
): Promise<PreparedBatch> {
  const ids: number[] = []
  for (const change of changes) {
    reimbursedCount += 1
    const invoice = sampleInvoice(9000 + reimbursedCount, change)
    ids.push(await askReimbursement(core, 'crud:insert', 'invoice', invoice))
  }
  return reimburse(core, ids, date, installment ? { [ids[0]]: { amount: installment } } : {})
}

/** Confirms these stored invoices as one batch. */
export async function reimburse(
  core: TestCore,
  ids: readonly number[],
  date: string,
  overrides: BatchOverrides = {},
): Promise<PreparedBatch> {
  const ask = (action: string, ...values: unknown[]) =>
    askReimbursement(core, `reimbursement:${action}`, ids, date, ...values)
  const batch = await ask('prepareBatchPackage', overrides)
  await ask('confirmBatch', batch.batchNo, overrides, batch)
  return batch
}

/** Each as one text: the advice, then a line for each name. */
export async function listPushDoubts(core: TestCore, batchNo: string): Promise<string[]> {
  const doubts: PushDoubt[] = await askReimbursement(core, 'reimbursement:listPushDoubts', batchNo)
  return doubts.map(({ advice, names = [] }) => [advice, ...names].join('\n'))
}

/** Puts a file into the watch folder and answers its path. */
export async function dropInvoiceFile(core: TestCore, name: string, bytes: Buffer | string) {
  const { data: folder } = await core.request('reimbursement:invoice:getWatchDir')
  writeFileSync(path.join(folder, name), bytes)
  return path.join(folder, name)
}

/** Enqueues a watch file and answers how its recognition ended. */
export async function recognize(core: TestCore, filePath: string) {
  const from = core.events.length
  await core.request('reimbursement:invoice:enqueueProcess', filePath)
  return nextEvent(core, 'invoice:processItemDone', from)
}

/** Waits for the first such event from place `from` of `core.events`, and answers its payload. */
// biome-ignore lint/suspicious/noExplicitAny: a test knows what its event carries
export async function nextEvent(core: TestCore, name: string, from: number): Promise<any> {
  const found = await eventually(() => core.events.slice(from).find(({ event }) => event === name))
  return found.payload
}

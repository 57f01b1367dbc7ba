/**
 * What both PCs push. Whoever is asked looks into the portal first, and pays nothing twice. So once
 * both PCs know everything, neither may push again unasked what has arrived.
 */

import assert from 'node:assert/strict'
import type { TestCore } from '../core.ts'
import { askReimbursement, reimburse } from '../invoices.ts'
import type { Dice } from './dice.ts'
import { anyBatch, listInvoicesOf, payingBatchOf } from './office.ts'

const OUTCOMES = ['success', 'failed', 'unknown', 'cut off'] as const
const TARGETS = ['insurance', 'voucher']

export class CommonPortal {
  /** By identity, as the runs below. */
  readonly #paidInvoices = new Set<string>()
  readonly #pushedTargets = new Set<string>()

  async pushBatch(pc: TestCore, dice: Dice) {
    const batchNo = await anyBatch(pc, dice)
    const invoices = (await listInvoicesOf(pc, batchNo)).map(({ sync_uid }) => sync_uid)
    const [doubt] = await doubtsOf(pc, batchNo)
    if (doubt && invoices.some((it) => this.#paidInvoices.has(it))) throw new Error(doubt)

    await askReimbursement(pc, 'reimbursement:prepareBatchImportPush', batchNo)
    const outcome = dice.pick(OUTCOMES)
    const hasArrived = outcome === 'success' || (outcome !== 'failed' && dice.below(2))
    if (hasArrived) for (const invoice of invoices) this.#paidInvoices.add(invoice)
    if (outcome !== 'cut off')
      await askReimbursement(pc, 'reimbursement:markBatchImportPushResult', {
        batchNo,
        success: outcome === 'success',
        result: { outcome },
      })
  }

  async pushRun(pc: TestCore, dice: Dice) {
    const runs = await pc.sql('SELECT id, sync_uid FROM monthly_payroll_runs ORDER BY id')
    const run = dice.pick(runs)
    const target = dice.pick(TARGETS)
    const status = dice.pick(['queued', 'success', 'failed'])
    await pc.request('monthly-payroll:update-push-status', run.id, target, status)
    this.#pushedTargets.add(`${run.sync_uid} ${target}`)
  }

  async assertRemembered(pc: TestCore) {
    for (const run of await pc.sql('SELECT * FROM monthly_payroll_runs'))
      for (const target of TARGETS)
        if (this.#pushedTargets.has(`${run.sync_uid} ${target}`))
          assert.notEqual(run[`${target}_push_status`], 'not-pushed', `${target} is forgotten`)

    for (const { id } of await pc.sql('SELECT id FROM invoice ORDER BY id')) {
      const [invoice] = await pc.sql('SELECT * FROM invoice WHERE id = ?', id)
      if (!this.#paidInvoices.has(invoice.sync_uid)) continue
      const batchNo = payingBatchOf(invoice) ?? (await reimburse(pc, [id], '2026-12-31')).batchNo
      const doubts = await doubtsOf(pc, batchNo)
      assert.ok(doubts.length, `${invoice.invoice_no} would be paid again unasked in ${batchNo}`)
    }
  }
}

function doubtsOf(pc: TestCore, batchNo: string): Promise<string[]> {
  return askReimbursement(pc, 'reimbursement:listPushDoubts', batchNo)
}

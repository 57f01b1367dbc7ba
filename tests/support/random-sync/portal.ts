/**
 * What both PCs push. Whoever is asked looks into the portal first, and pays nothing twice. So once
 * each PC has the other one's packages, neither may push again unasked what has arrived, whichever
 * of them lists the conflicts that are still open.
 */

import assert from 'node:assert/strict'
import { formatLocalDate } from '../../../src/shared/dates.ts'
import type { TestCore } from '../core.ts'
import { askReimbursement, listPushDoubts, reimburse } from '../invoices.ts'
import { listRuns } from '../month.ts'
import type { Dice } from './dice.ts'
import { anyBatch, listInvoicesOf, payingBatchOf } from './office.ts'

const OUTCOMES = ['success', 'failed', 'unknown', 'cut off'] as const
const TARGETS = ['insurance', 'voucher'] as const

/**
 * Both PCs have to share one instance, like the portal it stands for. What it remembers is keyed
 * by `sync_uid`; the numeric id serves for requests to the PC at hand.
 */
export class CommonPortal {
  /** By identity, as the runs below. */
  readonly #paidInvoices = new Set<string>()
  readonly #pushedTargets = new Set<string>()
  #lastDay = 0

  async pushBatch(pc: TestCore, dice: Dice) {
    const batchNo = await anyBatch(pc, dice)
    const invoices = (await listInvoicesOf(pc, batchNo)).map(({ sync_uid }) => sync_uid)
    const [doubt] = await listPushDoubts(pc, batchNo)
    // A doubt alone does not stop the push. The user backs off when the portal also has one of the
    // invoices, and then nothing has been prepared yet.
    if (doubt && invoices.some((it) => this.#paidInvoices.has(it))) throw new Error(doubt)

    await askReimbursement(pc, 'reimbursement:prepareBatchImportPush', batchNo)
    const outcome = dice.pick(OUTCOMES)
    // A success has arrived and a failure has not; for the other two outcomes the dice decide.
    const hasArrived = outcome === 'success' || (outcome !== 'failed' && dice.below(2))
    if (hasArrived) for (const invoice of invoices) this.#paidInvoices.add(invoice)
    // A push that is cut off stays prepared without a result, whereas an unknown one is reported,
    // with `success` false.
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
    // Comes after the request, so a refused one is not remembered. Queued and failed pushes count
    // too, since the later check asks for anything but `not-pushed`.
    this.#pushedTargets.add(`${run.sync_uid} ${target}`)
  }

  async assertRemembered(pc: TestCore) {
    const runs = await listRuns(pc)
    for (const { id, sync_uid } of await pc.sql('SELECT id, sync_uid FROM monthly_payroll_runs'))
      for (const target of TARGETS)
        if (this.#pushedTargets.has(`${sync_uid} ${target}`)) {
          const run = runs.find((run) => run.id === id)
          assert.notEqual(run?.[`${target}PushStatus`], 'not-pushed', `${target} is forgotten`)
        }

    for (const { id } of await pc.sql('SELECT id FROM invoice ORDER BY id')) {
      const [invoice] = await pc.sql('SELECT * FROM invoice WHERE id = ?', id)
      if (!this.#paidInvoices.has(invoice.sync_uid)) continue
      // An invoice whose batch was reverted goes into a new one, to see that the doubt outlives
      // the reversal. This check therefore writes to the PC.
      const batchNo = payingBatchOf(invoice) ?? (await this.#reimburseAnew(pc, id))
      const doubts = await listPushDoubts(pc, batchNo)
      assert.ok(doubts.length, `${invoice.invoice_no} would be paid again unasked in ${batchNo}`)
    }
  }

  /** On a day of its own, as every batch. */
  async #reimburseAnew(pc: TestCore, id: number): Promise<string> {
    // The first day is 1 January 2028, and the counter runs on across both PCs. The batches of the
    // office start at 1 April 2025 and would get here at mark 1006.
    const date = formatLocalDate(new Date(2028, 0, ++this.#lastDay))
    return (await reimburse(pc, [id], date)).batchNo
  }
}

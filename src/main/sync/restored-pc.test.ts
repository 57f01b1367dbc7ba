/** One PC of a pair gets its own backup back. The other one doubts only what it cannot have heard of. */

import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { listPushDoubts, reimburseInvoices } from '../../../tests/support/invoices.ts'
import { generateMonth, listRuns, prepareMonth } from '../../../tests/support/month.ts'
import {
  assertInStep,
  backUp,
  PAYDAY_PC,
  pairPcs,
  restoreBackup,
  sync,
  syncUntilStill,
} from '../../../tests/support/two-pcs.ts'

/**
 * The tests share these two PCs and run in the order written, so each one starts from what the one
 * before has left behind.
 */
const [accountant, assistant] = await Promise.all([1, 2].map(() => startTestCore(PAYDAY_PC)))
after(() => Promise.all([accountant.stop(), assistant.stop()]))
await generateMonth(accountant, await prepareMonth(accountant))
const oldBill = { invoice_date: '2025-02-10' }
const { batchNo } = await reimburseInvoices(accountant, '2025-03-10', [oldBill])
await assistant.login()
await pairPcs(accountant, assistant)

/**
 * Only the status is set, as if the insurance part of the first run had been pushed successfully.
 */
async function push(pc: TestCore) {
  const [{ id }] = await listRuns(pc)
  await pc.request('monthly-payroll:update-push-status', id, 'insurance', 'success')
}

/** The other one's data is complete, so that one makes the first-sync file. */
async function restoreAndPair(pc: TestCore, backup: string) {
  const other = pc === accountant ? assistant : accountant
  await restoreBackup(pc, backup)
  for (const each of [pc, other]) await each.request('sync:reset')
  await pairPcs(other, pc)
  return other
}

/**
 * The doubts are read right after the pairing, before the clean-up changes what they rest on. The
 * clean-up then empties the ledger, syncs until nothing moves and removes the note of the last
 * restore on both PCs, so that the next round is not judged by this one.
 */
async function restore(pc: TestCore, backup: string) {
  const other = await restoreAndPair(pc, backup)
  await assertInStep(pc, other)
  const doubts = { here: await doubtsOn(pc), there: await doubtsOn(other) }
  // What follows happens as if long after.
  await pc.sql('DELETE FROM monthly_payroll_backpay_push_ledger')
  await syncUntilStill([pc, other])
  for (const { instance } of [pc, other])
    rmSync(join(instance.userDataRoot, 'last-business-restore.json'), { force: true })
  return doubts
}

async function doubtsOn(pc: TestCore) {
  const [{ id }] = await listRuns(pc)
  await pc.request('monthly-payroll:export-import-files', id)
  const { untracedTargets } = await pc.request('monthly-payroll:assert-pushable', id)
  const { backpayFiles, backpayDoubt } = await pc.request('monthly-payroll:prepare-salary-push', id)
  const ofBatch = await listPushDoubts(pc, batchNo)
  // The date in the pattern is the day on which the PCs' clocks stand, so a hold for some other
  // reason does not count. The three answers in asks are for the run, the back pay and the invoice
  // batch, in that order. Even an empty array is true for Boolean, so false for the run means that
  // the answer had no untracedTargets at all.
  return {
    holdsBackpay: /^本机在 2025-03-10 恢复过备份/.test(backpayFiles[0].blockedReason),
    asks: [untracedTargets, backpayDoubt, ofBatch[0]].map(Boolean),
  }
}

const NO_DOUBT = { holdsBackpay: false, asks: [false, false, false] }
/**
 * Back pay that is held back needs no question, hence the false in the middle.
 */
const RESTORED = { holdsBackpay: true, asks: [true, false, true] }
/**
 * Here nothing is blocked, so all three questions are left to the user.
 */
const ASKING = { holdsBackpay: false, asks: [true, true, true] }

test('nobody is asked on the PC that pushes, whichever backup the one that never does gets', async () => {
  const ownBackup = await backUp(assistant)
  assert.deepEqual(await restore(assistant, ownBackup), { here: RESTORED, there: NO_DOUBT })
  const othersBackup = await backUp(accountant)
  assert.deepEqual(await restore(assistant, othersBackup), { here: RESTORED, there: NO_DOUBT })
  // Once more before the accountant has read a package.
  await restoreAndPair(assistant, ownBackup)
  // Leaves a package that the accountant does not read before the next restore; this must not give
  // the accountant any doubt.
  await sync(assistant)
  assert.deepEqual(await restore(assistant, ownBackup), { here: RESTORED, there: NO_DOUBT })
})

test('the other PC asks about what was pushed after the last package that it has read', async () => {
  const backup = await backUp(accountant)
  await push(accountant)
  // The accountant goes first, so that the assistant's run finds the package with the push. The
  // push is thereby known there, and the restore that follows raises no doubt on that side.
  for (const pc of [accountant, assistant]) await sync(pc)
  assert.deepEqual(await restore(accountant, backup), { here: RESTORED, there: NO_DOUBT })

  // Neither a clock that is put back nor a package that nobody has read makes the push known.
  await accountant.setNow('2025-03-10T08:00:00')
  // This time only the accountant syncs afterwards. The package lies unread when the restore
  // comes, so the assistant has to ask.
  await push(accountant)
  await sync(accountant)
  assert.deepEqual(await restore(accountant, backup), { here: RESTORED, there: ASKING })
})

test('back pay that the clerk was sent to enter by hand is uploaded by neither PC', async () => {
  const backup = await backUp(accountant)
  const reasonOn = async (pc: TestCore) => {
    const [{ id }] = await listRuns(pc)
    await pc.request('monthly-payroll:export-import-files', id)
    const { backpayFiles } = await pc.request('monthly-payroll:prepare-salary-push', id)
    return backpayFiles[0].blockedReason
  }
  // Restores without pairing anew, unlike restore(), to see the hold on the back pay before any
  // reset.
  await restoreBackup(accountant, backup)
  assert.match(await reasonOn(accountant), /恢复过备份/)
  // That the pairing anew forgets; the other PC then asks.
  for (const pc of [accountant, assistant]) await pc.request('sync:reset')
  await pairPcs(assistant, accountant)
  await assertInStep(accountant, assistant)
  // Index 1 is the question about the back pay.
  assert.equal((await doubtsOn(assistant)).asks[1], true)

  for (const _ of 'twice') assert.match(await reasonOn(accountant), /恢复过备份/)
  await assertInStep(accountant, assistant)
  // The assistant never restored anything here, so its reason is a different one: it speaks of one
  // person whose back pay may not have been entered.
  assert.match(
    await reasonOn(assistant),
    /^1 人的补发补扣（包括个税）可能还没有进入一体化.*\n人员：王文华$/,
  )
  // All the asking and syncing must end in a single ledger row, with its outcome still open.
  const rows = await assistant.sql('SELECT outcome FROM monthly_payroll_backpay_push_ledger')
  assert.deepEqual(rows, [{ outcome: 'unknown' }])
})

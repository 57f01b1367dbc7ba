/** A PC breaks down after it has pushed, and a new one takes its place with its last backup. */

import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { generateMonth, listRuns, prepareMonth } from '../../../tests/support/month.ts'
import {
  assertInStep,
  backUp,
  createFirstSyncFile,
  importFirstSyncFile,
  joinFerry,
  PAYDAY_PC,
  pairPcs,
  restoreBackup,
  sync,
} from '../../../tests/support/two-pcs.ts'

const [old, other, replacement] = await Promise.all([1, 2, 3].map(() => startTestCore(PAYDAY_PC)))
after(() => Promise.all([old, other, replacement].map((pc) => pc.stop())))
const input = await prepareMonth(old)
await generateMonth(old, input)
await Promise.all([other.login(), replacement.login()])

/**
 * Looks at the first run listed; an answer that names no targets counts as no doubt.
 */
async function doubtsOn(pc: TestCore): Promise<string[]> {
  const [run] = await listRuns(pc)
  return (await pc.request('monthly-payroll:assert-pushable', run.id)).untracedTargets ?? []
}

/** Whether the back pay is held back, and whether the user is asked about it. */
async function backpayOn(pc: TestCore): Promise<boolean[]> {
  const [{ id }] = await listRuns(pc)
  await pc.request('monthly-payroll:export-import-files', id)
  const { backpayFiles, backpayDoubt } = await pc.request('monthly-payroll:prepare-salary-push', id)
  // [true, false] reads as: the file is blocked, and the user is not asked.
  return [backpayFiles[0].blockedReason, backpayDoubt].map(Boolean)
}

test('both PCs go on asking before they push what the lost one may have pushed', async () => {
  await pairPcs(old, other)
  await assertInStep(old, other)
  const backup = await backUp(old)
  await old.stop()

  await restoreBackup(replacement, backup)
  // Both sides drop the old pairing, and the surviving PC makes the file, since its data is more
  // recent than the backup.
  for (const pc of [other, replacement]) await pc.request('sync:reset')
  const file = await createFirstSyncFile(other)
  // Stands for a power cut in the middle of the import. A TEMP trigger lives only as long as its
  // database connection, so the restart removes it and the same file can then be imported to the
  // end.
  await replacement.sql(
    `CREATE TEMP TRIGGER cut BEFORE INSERT ON account_subject BEGIN SELECT RAISE(ABORT, '断电'); END`,
  )
  await assert.rejects(importFirstSyncFile(replacement, file), /断电/)
  await replacement.restart()
  await replacement.login()
  await importFirstSyncFile(replacement, file)
  for (const pc of [other, replacement]) await joinFerry(pc, `${other.root}/ferry`)
  // So far only the PC filled from the backup has doubts; the other one has not yet read a package
  // from it.
  assert.deepEqual(await doubtsOn(replacement), ['insurance', 'voucher'])
  assert.deepEqual(await doubtsOn(other), [])

  // The order matters: the replacement has to leave its package before the other PC runs and reads
  // it.
  for (const pc of [replacement, other]) await sync(pc)
  assert.deepEqual(await doubtsOn(other), ['insurance', 'voucher'])
  const backpay = [await backpayOn(replacement), await backpayOn(other)]
  // The replacement blocks the file outright and so asks nothing, while the other PC leaves it
  // free but asks.
  assert.deepEqual(backpay, [
    [true, false],
    [false, true],
  ])
  await assertInStep(other, replacement)
})

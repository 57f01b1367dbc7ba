/** The natural way to set up a second PC: it gets a full backup of the first, and then they are paired. */

import assert from 'node:assert/strict'
import { join } from 'node:path'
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
  syncStatus,
} from '../../../tests/support/two-pcs.ts'

const [p, q] = await Promise.all([startTestCore(PAYDAY_PC), startTestCore(PAYDAY_PC)])
after(() => Promise.all([p.stop(), q.stop()]))
await generateMonth(p, await prepareMonth(p))
await q.login()
// Gives it the id that its backup will carry.
await syncStatus(p)

/** What may have been pushed, although the data of the PC says nothing of it. */
async function doubtsOn(pc: TestCore): Promise<string[]> {
  const [run] = await listRuns(pc)
  const answer = await pc.request('monthly-payroll:assert-pushable', run.id)
  assert.ok(answer.ok, answer.reason)
  return answer.untracedTargets ?? []
}
const ALL_DOUBTS = ['insurance', 'voucher']

test('a PC filled from the other one’s backup can be paired with it', async () => {
  const backup = await backUp(p)
  await restoreBackup(q, backup)
  for (const channel of ['sync:create-initial-package', 'sync:import-initial-package'])
    await assert.rejects(q.request(channel), /请先在本机“重建首次同步”/)
  await q.request('sync:reset')
  assert.equal((await syncStatus(q)).selfNodeId, (await syncStatus(p)).selfNodeId)
  await q.sql(
    `CREATE TEMP TRIGGER cut BEFORE INSERT ON account_subject BEGIN SELECT RAISE(ABORT, '断电'); END`,
  )
  await assert.rejects(importFirstSyncFile(q, await createFirstSyncFile(p)), /断电/)
  await q.sql('DROP TRIGGER cut')
  for (const pc of [p, q]) await pc.request('sync:reset')
  const file = await createFirstSyncFile(p)
  await importFirstSyncFile(q, file)
  assert.notEqual((await syncStatus(q)).selfNodeId, (await syncStatus(p)).selfNodeId)
  for (const pc of [p, q]) await joinFerry(pc, join(p.root, 'ferry'))
  await p.sql(`INSERT INTO bank_account (payee_account) VALUES ('6217001')`)
  await assertInStep(p, q)

  // Whatever its maker goes through, it never takes its own file for the other PC's.
  await p.request('sync:reset')
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
  await restoreBackup(p, backup)
  await p.request('sync:reset')
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
})

test('only a PC that had pushed before its restore doubts more than the data of both tells', async () => {
  assert.deepEqual([await doubtsOn(p), await doubtsOn(q)], [ALL_DOUBTS, []])
  await q.request('sync:reset')
  await pairPcs(q, p)
  assert.deepEqual([await doubtsOn(p), await doubtsOn(q)], [ALL_DOUBTS, []])

  for (const pc of [p, q]) await pc.request('sync:reset')
  await pairPcs(p, q)
  assert.deepEqual([await doubtsOn(p), await doubtsOn(q)], [ALL_DOUBTS, ALL_DOUBTS])
})

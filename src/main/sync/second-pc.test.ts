/** The natural way to set up a second PC: it gets a full backup of the first, and then they are paired. */

import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'
import {
  assertInStep,
  backUp,
  createFirstSyncFile,
  importFirstSyncFile,
  joinFerry,
  PAYDAY_PC,
  restoreBackup,
  syncStatus,
} from '../../../tests/support/two-pcs.ts'

const [p, q] = await Promise.all([startTestCore(PAYDAY_PC), startTestCore(PAYDAY_PC)])
after(() => Promise.all([p.stop(), q.stop()]))
await p.login()
await q.login()
await p.storeSchool()
// Gives it the id that its backup will carry.
await syncStatus(p)

test('a PC filled from the other one’s backup can be paired with it', async () => {
  const backup = await backUp(p)
  await restoreBackup(q, backup)
  for (const channel of ['sync:create-initial-package', 'sync:import-initial-package'])
    await assert.rejects(q.request(channel), /请先在本机“重建首次同步”/)
  await q.request('sync:reset')
  assert.equal((await syncStatus(q)).selfNodeId, (await syncStatus(p)).selfNodeId)
  const file = await createFirstSyncFile(p)
  await importFirstSyncFile(q, file)
  assert.notEqual((await syncStatus(q)).selfNodeId, (await syncStatus(p)).selfNodeId)
  for (const pc of [p, q]) await joinFerry(pc, join(p.root, 'ferry'))
  await p.sql(`UPDATE 在职工资 SET 交通费 = 5`)
  await assertInStep(p, q)

  // Whatever its maker goes through, it never takes its own file for the other PC's.
  await p.request('sync:reset')
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
  await restoreBackup(p, backup)
  await p.request('sync:reset')
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
})

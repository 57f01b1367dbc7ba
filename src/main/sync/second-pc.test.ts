/** The natural way to set up a second PC: it gets a full backup of the first, and then they are paired. */

import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import {
  assertInStep,
  createFirstSyncFile,
  importFirstSyncFile,
  joinFerry,
  PAYDAY_PC,
  syncStatus,
} from '../../../tests/support/two-pcs.ts'

const [p, q] = await Promise.all([startTestCore(PAYDAY_PC), startTestCore(PAYDAY_PC)])
after(() => Promise.all([p.stop(), q.stop()]))
await p.login()
await p.storeSchool()
await p.request('sync:get-status')
const backup = join(p.root, '旧电脑.qhxcbackup')
await p.queueDialogs(backup)
await p.request('backup:create-full')

async function restoreBackup(pc: TestCore) {
  await pc.login()
  await pc.queueDialogs(backup, '保存后重启恢复', '确认恢复并重启')
  await pc.request('backup:restore-full')
  await pc.login()
  await pc.request('sync:reset')
}

test('a PC filled from the other one’s backup can be paired with it', async () => {
  await restoreBackup(q)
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
  await restoreBackup(p)
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
})

/*
 * Plays through what happens when a third PC joins with a first-sync file that another has already
 * used, and when a package claims more than was sent. Three real app cores exchange packages
 * through one shared folder, and the warnings of a sync show whether the split was noticed. The
 * tests share these cores and their data, so they depend on running in this order: each starts
 * from the logins, resets and packages left by the one before.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { askReimbursement } from '../../../tests/support/invoices.ts'
import {
  createFirstSyncFile,
  importFirstSyncFile,
  joinFerry,
  PAYDAY_PC,
  packagesIn,
  repackage,
  sync,
  syncStatus,
} from '../../../tests/support/two-pcs.ts'

// The replacement is bought later: its packages must be newer than those of the lost PC.
const [p, q, replacement] = await Promise.all(
  [{}, {}, { now: '2025-03-20T09:00:00' }].map((later) =>
    startTestCore({ ...PAYDAY_PC, ...later }),
  ),
)
after(() => Promise.all([p, q, replacement].map((pc) => pc.stop())))
/**
 * Made once, before any test, so that q and later the replacement can both import the very same
 * file.
 */
const firstSyncFile = await p.login().then(() => createFirstSyncFile(p))

/**
 * Counts across all PCs, so no two of them enter the same account number and the alarms cannot
 * stem from colliding records.
 */
let accounts = 0
async function addAccounts(pc: TestCore, count: number) {
  for (let added = 0; added < count; added++)
    await askReimbursement(pc, 'crud:insert', 'bankAccount', {
      payee_name: '收款人',
      payee_account: `${++accounts}`,
    })
}

const join = (pc: TestCore) => joinFerry(pc, `${p.root}/ferry`)

/**
 * Each call runs a real sync, which sends and receives packages; the order and number of calls is
 * therefore part of the scenario.
 */
const isAlarmed = async (pc: TestCore) => /都“重建首次同步”/.test((await sync(pc)).warnings.join())

test('a PC that goes back to the old first-sync file is noticed on both sides', async () => {
  await q.login()
  await importFirstSyncFile(q, firstSyncFile)
  for (const pc of [p, q]) await join(pc)
  await addAccounts(p, 3)
  await addAccounts(q, 3)
  // Two rounds, so that each PC can also hear back about the changes it sent in the first.
  for (const pc of [p, q, p, q]) assert.equal(await isAlarmed(pc), false)

  await replacement.login()
  await importFirstSyncFile(replacement, firstSyncFile)
  await join(replacement)
  await addAccounts(p, 1)
  await sync(p)
  assert.ok(await isAlarmed(replacement))
  assert.ok(await isAlarmed(p))
  // More than the lost PC ever made: nothing looks wrong any longer, and yet changes were passed over.
  await addAccounts(replacement, 9)
  for (const pc of [p, replacement, p]) assert.ok(await isAlarmed(pc))

  await q.request('sync:reset')
  // The reset made q leave this pairing, so the old file must not lead it back in.
  await assert.rejects(importFirstSyncFile(q, firstSyncFile), /已经离开这次配对/)
})

test('a forged acknowledgement is never recorded', async () => {
  // Q was already reset at the end of the previous test.
  for (const pc of [p, replacement]) await pc.request('sync:reset')
  await importFirstSyncFile(q, await createFirstSyncFile(p))
  for (const pc of [p, q]) await join(pc)
  await addAccounts(p, 1)
  await addAccounts(q, 1)
  await sync(q)
  const { mediaPath, syncPairId, selfNodeId, pendingChanges } = await syncStatus(p)
  const [file] = packagesIn(`${mediaPath}/${syncPairId}`)
  await repackage(file, (entries) => {
    const manifest = JSON.parse(String(entries['manifest.json']))
    // Claims, in q's package, that p's changes have arrived up to a number far beyond any that p
    // has made.
    manifest.ackCursors = { [selfNodeId]: 1_000_000 }
    entries['manifest.json'] = Buffer.from(JSON.stringify(manifest))
  })
  assert.ok(await isAlarmed(p))
  // Had the claim been recorded, p's waiting change would count as received and the number would
  // drop.
  assert.equal((await syncStatus(p)).pendingChanges, pendingChanges)
})

test('it is noticed too where only one PC ever has changes', async () => {
  for (const pc of [p, q]) await pc.request('sync:reset')
  const file = await createFirstSyncFile(p)
  for (const pc of [q, replacement]) await importFirstSyncFile(pc, file)
  for (const pc of [p, q, replacement]) {
    await join(pc)
    // P adds nothing, so the split has to be noticed from the changes of the other two alone.
    if (pc !== p) await addAccounts(pc, 3)
  }
  // The replacement must not sync before this point: p first takes in q's changes, and only then
  // do others arrive under the same numbers.
  for (const pc of [q, p]) assert.equal(await isAlarmed(pc), false)
  // It hears that changes have arrived which it has not even sent.
  assert.ok(await isAlarmed(replacement))
  // They come under the numbers of the lost PC's.
  assert.ok(await isAlarmed(p))
})

/*
 * Plays the first sync between two test PCs, p with the complete data and q as the receiver. The
 * tests build on each other and must run in order: the first one pairs p and leaves its package in
 * `file`, which the next ones damage in copies and then import into q through two interruptions.
 * The last two use the finished pair, for an automatic sync after a start and for a reset while
 * the baseline counts as incomplete.
 */
import assert from 'node:assert/strict'
import { copyFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'
import {
  assertEqualData,
  assertInStep,
  createFirstSyncFile,
  importFirstSyncFile,
  repackage,
  sync,
  syncStatus,
} from '../../../tests/support/two-pcs.ts'
import { eventually } from '../../../tests/support/waiting.ts'

/**
 * p starts without secure storage, so that its first attempt fails at storing the pairing key.
 */
const [p, q] = await Promise.all([startTestCore({ secureStorage: false }), startTestCore()])
after(() => Promise.all([p.stop(), q.stop()]))
await p.login()
await q.login()
await p.storeSchool()
// This account exists on q alone. It must outlive the refused files, where the count stays 1, and
// be gone after the import, where it is 0.
await q.sql(`INSERT INTO bank_account (payee_account) VALUES ('本机独有')`)
// An import must leave these settings of the PC as they are; 35 is checked again after it.
await q.request('sync:set-auto-settings', { enabled: false, intervalMinutes: 35 })

const accountsOfQ = async () => (await q.sql('SELECT 1 FROM bank_account')).length
let file = ''

test('a pairing that fails or is cancelled leaves no file and no pair', async () => {
  assert.equal((await p.request('sync:create-initial-package')).canceled, true)
  // The key is stored after the package file is written, so this failure also exercises the
  // removal of that file, which the next line looks for.
  await assert.rejects(createFirstSyncFile(p), /保险柜不可用/)
  assert.ok(!readdirSync(p.root).some((name) => name.endsWith('.zip')))
  assert.equal((await syncStatus(p)).baselineStatus, 'not-paired')

  // These are recorded by now, and must not be sent again after the baseline.
  await p.sql(`UPDATE 在职工资 SET 交通费 = 5`)
  await p.sql(`
    INSERT INTO history_salary_periods (unit_key, year, month, row_count, valid_row_count, salary_categories)
    VALUES ('440101', 2024, 3, 1, 1, '[]')`)
  await p.sql(`
    INSERT INTO history_salary_records
      (period_id, salary_type_id, salary_category, batch_id, batch_name, name, id_card, row_index, values_json)
    VALUES (1, '', '', '', '', '甲', '1', 0, '{}')`)
  await p.restart({ secureStorage: true })
  await p.login()
  file = await createFirstSyncFile(p)
  // The changes made above are contained in the baseline, and exporting it voids their log
  // entries.
  assert.equal((await syncStatus(p)).pendingChanges, 0)
  await assert.rejects(p.request('sync:create-initial-package'), /不能重复创建/)
  await assert.rejects(importFirstSyncFile(p, file), /不能在创建首次同步包的本机导入/)
})

/**
 * Rewrites fields of the offer and leaves the baseline package beside it as it was, so that the
 * checks of the offer itself have to catch the change.
 */
const offerWith = (changes: object) => (entries: Record<string, Buffer>) => {
  const offer = { ...JSON.parse(String(entries['initial.json'])), ...changes }
  entries['initial.json'] = Buffer.from(JSON.stringify(offer))
}
/**
 * Each case holds its title, the damage and the expected message. The changed byte may be noticed
 * by the unzipping or by the hash, so the first case accepts either message.
 */
const damages: [string, Parameters<typeof repackage>[1], RegExp][] = [
  ['a damaged baseline', (entries) => entries['baseline.pkg'][2000]++, /同步包(校验失败|无法解析)/],
  ['no baseline', (entries) => delete entries['baseline.pkg'], /不是首次同步数据包/],
  ['another version', offerWith({ appVersion: '0.9' }), /两端版本不一致（数据包 0.9\/协议3/],
  ['a short key', offerWith({ keyBase64: 'AAAA' }), /同步密钥无效/],
  ['a path for a pair', offerWith({ syncPairId: '../x' }), /初始化信息无效/],
]
for (const [what, damage, message] of damages)
  test(`a file with ${what} changes nothing`, async () => {
    // The damage goes into a copy, because the tests below still need the original file.
    const copy = join(q.root, 'copy.zip')
    copyFileSync(file, copy)
    await repackage(copy, damage)
    await assert.rejects(importFirstSyncFile(q, copy), message)
    // `not-paired` and the one account together show that the file was refused before the pairing
    // and before the tables were emptied.
    assert.deepEqual([(await syncStatus(q)).baselineStatus, await accountsOfQ()], ['not-paired', 1])
  })

test('an import that is cut short closes the PC until the same file has completed it', async () => {
  // Once before the subjects, which a start would seed; once between a month and its records.
  for (const table of ['account_subject', 'history_salary_records']) {
    // A temporary trigger lives as long as its database connection, so the kill and restart below
    // remove it and the next import gets past this table.
    await q.sql(
      `CREATE TEMP TRIGGER cut BEFORE INSERT ON ${table} BEGIN SELECT RAISE(ABORT, '断电'); END`,
    )
    await assert.rejects(importFirstSyncFile(q, file), /断电/)
    await q.kill()
    await q.restart()
    await q.login()
    await assert.rejects(sync(q), /首次同步尚未完成/)
  }
  // The second cut fell on the chunk with the history records, and the chunks before it were kept.
  // That leaves 1 chunk for this import and 0 for the one after it.
  assert.match((await importFirstSyncFile(q, file)).message, /已恢复 1 个数据分块/)
  assert.match((await importFirstSyncFile(q, file)).message, /已恢复 0 个数据分块/)
  await assertEqualData(p, q)
  assert.equal(await accountsOfQ(), 0)
  assert.deepEqual(await q.request('sync:set-auto-settings'), {
    enabled: false,
    intervalMinutes: 35,
  })
  const backups = readdirSync(join(q.instance.dataRoot, 'backups'))
  // A resumed import reuses the backup noted in its progress. A second one would be a copy of
  // half-replaced data.
  assert.equal(backups.filter((name) => name.includes('before-unified-sync')).length, 1)
})

test('soon after its start a PC syncs by itself and tells the window, also of older conflicts', async () => {
  // With its timer off, p sends nothing but what the explicit `sync` below writes.
  await p.request('sync:set-auto-settings', { enabled: false })
  for (const pc of [p, q]) {
    await pc.queueDialogs(join(p.root, 'ferry'))
    await pc.request('sync:choose-media')
  }
  await p.sql(`UPDATE 在职工资 SET 交通费 = 6`)
  await sync(p)
  await q.request('sync:set-auto-settings', { enabled: true })
  // The conflict is put in by hand and has nothing to do with p's package. The result must
  // therefore count 1 received change and 1 conflict from different sources.
  await q.sql(`
    INSERT INTO sync_conflicts (table_name, sync_uid, source_node_id, sequence)
    VALUES ('在职工资', 'uid', 'node', 1)`)
  await q.restart()
  const told = () => q.events.find(({ event }) => event === 'unified-sync:auto-result')
  await eventually(told)
  assert.partialDeepStrictEqual(told()?.payload, {
    ok: false,
    receivedChanges: 1,
    conflicts: 1,
  })
  await q.sql('DELETE FROM sync_conflicts')
  await q.login()
  await assertInStep(p, q)
})

test('a rebuild does not open a PC that holds half a baseline', async () => {
  // Stands in for an import that broke off after a chunk. The reset drops the pairing, yet the
  // status must become `failed` and go on refusing ordinary requests such as the summary.
  await q.sql(`UPDATE sync_local_state SET value = 'importing' WHERE key = 'baseline_status'`)
  await q.restart()
  await q.login()
  assert.match((await syncStatus(q)).baselineError ?? '', /上次首次同步中断/)
  assert.partialDeepStrictEqual(await q.request('sync:reset'), {
    paired: false,
    baselineStatus: 'failed',
  })
  await assert.rejects(q.request('app:get-summary'), /首次同步尚未完成/)
})

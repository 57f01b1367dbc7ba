/*
 * Checks the daily snapshots, their pruning and their consistency against one business that is
 * opened once for all tests. The tests share its backup folder and database, so their order
 * matters: later ones find the snapshots that earlier ones left. The last test damages the
 * database file and therefore has to stay last. Ages are set through file times instead of
 * waiting.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { after, test } from 'node:test'
import { damageTable } from '../../../tests/support/backups.ts'
import { openBusiness } from '../../../tests/support/business.ts'
import { closeDatabase, getDatabasePath, run } from '../app/database/index.ts'
import { getBackupFolder } from './folder.ts'
import { createBackup, listBackups, runDailyAutoBackup, withDatabaseSnapshot } from './snapshots.ts'

const HOUR_MS = 60 * 60 * 1000

const business = await openBusiness()
after(() => business.close())

/**
 * Writes an empty file and sets its times back by `ageMs`; a negative age puts it in the future.
 * An existing file of that name loses its content.
 */
function putFile(name: string, ageMs: number) {
  const file = path.join(getBackupFolder(), name)
  const time = new Date(Date.now() - ageMs)
  writeFileSync(file, '')
  utimesSync(file, time, time)
}

test('a start takes a snapshot when the newest is a day old, and keeps 14', async () => {
  assert.match((await runDailyAutoBackup())?.fileName ?? '', /^salary-system-[\dTZ-]+\.sqlite$/)
  assert.equal(await runDailyAutoBackup(), undefined)

  // There is just one snapshot so far, and `ageFirstBy` keeps moving this same file.
  const [{ filePath }] = await listBackups()
  const ageFirstBy = (ms: number) =>
    utimesSync(filePath, new Date(Date.now() - ms), new Date(Date.now() - ms))
  ageFirstBy(23 * HOUR_MS)
  assert.equal(await runDailyAutoBackup(), undefined)

  // Lies 999 days ahead. It is the newest in the list, yet must not pass for today's snapshot, or
  // none would be taken below.
  putFile('salary-system-2099.sqlite', -999 * 24 * HOUR_MS)
  // One second more than a day, because a snapshot of exactly 24 hours still counts as today's.
  ageFirstBy(24 * HOUR_MS + 1000)
  // Thirteen more, 2 to 14 days old. Of the 14 places, the new snapshot, the one from the future
  // and the one just aged take three, and days 2 to 12 take the other eleven. So 12 stays and 13
  // goes.
  for (let day = 2; day <= 14; day++) putFile(`salary-system-${day}.sqlite`, day * 24 * HOUR_MS)
  putFile('salary-system-before-unified-sync-1.sqlite', 99 * 24 * HOUR_MS)
  putFile('手工.qhxcbackup', 99 * 24 * HOUR_MS)
  // A leftover draft goes even at age zero, while the manual backup stays, however old it is.
  putFile('salary-system-x.sqlite.part', 0)
  assert.ok(await runDailyAutoBackup())

  const kept = (await listBackups()).map(({ fileName }) => fileName)
  assert.equal(kept.length, 14)
  assert.ok(kept.includes('salary-system-12.sqlite'))
  assert.ok(!kept.includes('salary-system-13.sqlite'))
  assert.deepEqual(
    readdirSync(getBackupFolder()).filter((name) => !name.endsWith('.sqlite')),
    ['手工.qhxcbackup'],
  )

  // Makes 16 files, with no new snapshot due: pruning has to run all the same and bring them back
  // to 14.
  for (const name of ['a', 'b']) putFile(`salary-system-${name}.sqlite`, HOUR_MS)
  assert.equal(await runDailyAutoBackup(), undefined)
  assert.equal((await listBackups()).length, 14)
})

test('a snapshot holds what is committed, never half of an open transaction', async () => {
  const { db } = business
  db.run(`INSERT INTO 绩效工资 (姓名) VALUES ('王秀英')`)
  // Leaves a transaction open on the shared connection while the backup runs; only the row
  // inserted before it is committed.
  await run(db, 'BEGIN')
  await run(db, `INSERT INTO 绩效工资 (姓名) VALUES ('李建国')`)
  const { filePath } = await createBackup()
  await run(db, 'ROLLBACK')

  const copy = new DatabaseSync(filePath, { readOnly: true })
  const names = copy.prepare('SELECT 姓名 FROM 绩效工资').all()
  copy.close()
  assert.deepEqual(
    names.map((row) => row.姓名),
    ['王秀英'],
  )
})

test('the temporary copy goes away, also after a failure', async () => {
  let copy = ''
  await assert.rejects(
    withDatabaseSnapshot(async (snapshot) => {
      copy = snapshot
      assert.ok(existsSync(snapshot))
      throw new Error('磁盘已满')
    }),
    /磁盘已满/,
  )
  // Looks at the folder around the copy, so an empty folder left behind would fail as well.
  assert.ok(!existsSync(path.dirname(copy)))
})

test('a damaged database pushes out no snapshot, and the user is told', async (context) => {
  const told = context.mock.method(business.shell, 'showErrorBox', async () => {})
  // Two days old for all of them, so that a new snapshot is due and the damage is met.
  for (const { fileName } of await listBackups()) putFile(fileName, 48 * HOUR_MS)
  const before = await listBackups()
  await closeDatabase()
  damageTable(getDatabasePath(), 'record_change_logs')

  await assert.rejects(runDailyAutoBackup(), /当前数据库已损坏/)
  // Neither added to nor pruned: with the second test's snapshot there are more than 14, so a
  // pruning run would show here.
  assert.deepEqual(await listBackups(), before)
  // Turned into a string, the arguments are joined by a comma: title first, then text.
  assert.match(String(told.mock.calls[0].arguments), /^每日自动备份失败,当前数据库已损坏/)
})

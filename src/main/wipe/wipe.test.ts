/*
 * Checks the wipe through a running core: what it empties, what it leaves, and that the recycle
 * bin can bring it back. The tests share one core and run in order, each starting from what the
 * last one left.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'
import { eventually } from '../../../tests/support/waiting.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'

const core = await startTestCore()
after(() => core.stop())
await core.login()

/**
 * The fixed order lets the rows before and after be compared directly.
 */
const rowsOf = (...tables: string[]) =>
  Promise.all(tables.map((table) => core.sql(`SELECT * FROM ${table} ORDER BY 1`)))
const WIPED = ['在职工资', '退休工资', '其他工资', 'bank_account']
const KEPT = ['岗位工资对照', '薪级工资对照', '乡镇工作年限对照', '学校对照表']

// This must run first, while there is no business data yet.
test('a wipe of nothing is not listed in the recycle bin', async () => {
  assert.equal((await core.request('system:wipe-all')).rows, 0)
  assert.deepEqual(await core.request('recycle-bin:list-batches'), [])
})

test('a wipe is all or nothing, and the recycle bin undoes it', async () => {
  const { unit } = await core.storeSchool()
  await core.sql(`INSERT INTO bank_account (payee_name) VALUES ('澄阜文具店')`)
  const [wiped, kept] = [await rowsOf(...WIPED), await rowsOf(...KEPT)]

  // The trigger makes one delete fail in the middle of the wipe, so the rows deleted before it
  // have to come back.
  await core.sql(`
    CREATE TRIGGER refuse BEFORE DELETE ON personnel_status_index
    BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  await assert.rejects(core.request('system:wipe-all'), /磁盘已满/)
  assert.deepEqual(await rowsOf(...WIPED), wiped)
  assert.deepEqual(await core.request('recycle-bin:list-batches'), [])
  await core.sql('DROP TRIGGER refuse')

  // Three salaries, two people in 人事信息 and the account.
  assert.equal((await core.request('system:wipe-all')).rows, 6)
  assert.deepEqual((await rowsOf(...WIPED, '人事信息', 'personnel_status_index')).flat(), [])
  // Lookup tables and the unit's settings outlive the wipe.
  assert.deepEqual(await rowsOf(...KEPT), kept)
  assert.deepEqual(await core.request('unit-settings:get'), unit)

  // Only the successful wipe left a batch, and restoring it returns the same 6 rows.
  const [batch] = await core.request('recycle-bin:list-batches')
  assert.equal((await core.request('recycle-bin:restore-batch', batch.id)).restoredRows, 6)
  assert.deepEqual(await rowsOf(...WIPED), wiped)
})

test('after a wipe no earlier import is told again', async () => {
  const importLogs = async () => (await core.request('import-watcher:get-status', true)).logs
  const rows = [
    ['薪级', '薪级工资'],
    ['1', '260'],
  ]
  writeFileSync(
    join(core.instance.importFolder, '薪级工资对照.xlsx'),
    workbookBytes({ Sheet1: rows }),
  )
  // The folder is watched in the background, so the test waits for the import to be logged before
  // it wipes.
  await eventually(async () => (await importLogs()).length)
  await core.request('system:wipe-all')
  assert.deepEqual(await importLogs(), [])
})

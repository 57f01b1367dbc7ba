/*
 * Checks how tables are classed for the sync, how their rows get a `sync_uid`, and in what order
 * the tables travel. The tests run in order on one shared database, so a table that would disturb
 * a later test is dropped again. The test of an older database closes and reopens it, which is why
 * `db` can be reassigned.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { closeDatabase, getDatabase, transact } from '../app/database/index.ts'
import { ensureSyncTableRegistry, prepareUnifiedSyncSchema } from './index.ts'
import { listSyncedTables, orderSyncTablesByForeignKeys } from './tables.ts'

const business = await openBusiness()
let { db } = business
after(() => business.close())

/**
 * Gives undefined when no row fits and null when the row has no identity. It reads `db` at each
 * call and so follows the reopened connection.
 */
const uidOf = (table: string, condition: string) =>
  db.get<{ sync_uid: string | null }>(`SELECT sync_uid FROM ${table} WHERE ${condition}`)?.sync_uid
const isNewUid = /^[0-9a-f]{32}$/

test('every table of a fresh database has a class, and a foreign one stops a strict start', async () => {
  const register = (strict: boolean) => transact((db) => ensureSyncTableRegistry(db, { strict }))
  const { counts, unclassified } = await register(true)
  assert.deepEqual(unclassified, [])
  assert.ok(counts.sync > 20 && counts.local > 3 && counts.derived === 2)

  // The same unknown table is fatal to a strict call and only reported by a lenient one.
  db.exec('CREATE TABLE foo (id INTEGER)')
  await assert.rejects(register(true), {
    message:
      '[sync] 发现 1 张未登记同步分类的表：foo。请在 src/shared/syncTableRegistry 中登记分类（同步/本地/派生）。',
  })
  assert.deepEqual((await register(false)).unclassified, ['foo'])
  db.exec('DROP TABLE foo')
})

test('rows get an identity when they are inserted and keep the one they bring', () => {
  db.run(`INSERT INTO 绩效工资 (姓名) VALUES ('王秀英')`)
  db.run(`INSERT INTO 绩效工资 (姓名, sync_uid) VALUES ('李建国', 'aa11')`)
  // A blank identity counts as none and is replaced, while 'aa11' stays although it lacks the
  // usual 32 hex digits.
  db.run(`INSERT INTO 绩效工资 (姓名, sync_uid) VALUES ('赵敏', ' ')`)
  assert.match(uidOf('绩效工资', `姓名 = '王秀英'`) ?? '', isNewUid)
  assert.equal(uidOf('绩效工资', `姓名 = '李建国'`), 'aa11')
  assert.match(uidOf('绩效工资', `姓名 = '赵敏'`) ?? '', isNewUid)
})

test('of the settings only those that travel get an identity, made from their key', () => {
  const keys = ['voucher-check-rules', 'invoice_config.seller', 'unified-sync.auto']
  for (const key of keys) db.run('INSERT INTO app_settings (key, value) VALUES (?, ?)', [key, '1'])
  const [named, prefixed, local] = keys.map((key) => uidOf('app_settings', `key = '${key}'`))
  // The identity is the hex of 'setting' and the key, not a random one, so the same setting has
  // the same identity on both PCs.
  assert.equal(named, Buffer.from('settingvoucher-check-rules').toString('hex'))
  assert.equal(prefixed, Buffer.from('settinginvoice_config.seller').toString('hex'))
  assert.equal(local, null)
})

test('an older database gets its identities at the next start, removed features only the column', async () => {
  // The trigger and the index go first, as SQLite refuses to drop a column that either of them
  // still uses.
  db.exec(`
    DROP TRIGGER sync_identity_新房补;
    DROP INDEX uniq_sync_uid_新房补;
    ALTER TABLE 新房补 DROP COLUMN sync_uid;
    INSERT INTO 新房补 (姓名) VALUES ('王秀英'), ('李建国');
    CREATE TABLE 工资年报 (id INTEGER PRIMARY KEY, 年度 TEXT);
    INSERT INTO 工资年报 (年度) VALUES ('2019');`)
  // Reopening alone must bring the identities back; nothing else is called before they are read.
  await closeDatabase()
  db = await getDatabase()

  const uids = db.all<{ sync_uid: string }>('SELECT sync_uid FROM 新房补')
  assert.equal(new Set(uids.map(({ sync_uid }) => sync_uid)).size, 2)
  for (const { sync_uid } of uids) assert.match(sync_uid, isNewUid)
  // Null means that the column was added and left empty; without the column the query would throw.
  assert.equal(uidOf('工资年报', `年度 = '2019'`), null)
  assert.throws(
    () => db.run('INSERT INTO 新房补 (sync_uid) VALUES (?)', [uids[0].sync_uid]),
    /UNIQUE/,
  )
  // The opening has done all the work, so a second run finds nothing to add.
  assert.deepEqual(prepareUnifiedSyncSchema(db), { addedSyncUidTables: [] })
})

test('tables that travel come with parents first and Chinese names by pinyin', () => {
  // A table that refers to itself is never ready, so it is left over until the end.
  db.exec(`
    CREATE TABLE invoice (id INTEGER PRIMARY KEY, parent INTEGER REFERENCES invoice (id));`)
  const names = orderSyncTablesByForeignKeys(db).map(({ tableName }) => tableName)
  const isOrdered = (...expected: string[]) => {
    // A name that is not listed gets the place -1, which only the expected side filters out, so a
    // missing table fails as well.
    const places = expected.map((name) => names.indexOf(name))
    assert.deepEqual(
      places,
      [...places].filter((place) => place >= 0).sort((a, b) => a - b),
    )
  }
  isOrdered('绩效工资', '退休工资', '在职工资', 'file_operation_logs')
  isOrdered('operation_batches', 'record_change_logs')
  assert.equal(names.at(-1), 'invoice')
  // Ordering neither loses nor doubles a table.
  assert.equal(names.length, listSyncedTables(db).length)
  db.exec('DROP TABLE invoice')
})

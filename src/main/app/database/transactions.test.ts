/*
 * Exercises how flows share one database connection: statements sent through `run` and blocks
 * given to `transact` take turns, while direct synchronous writes are refused as long as another
 * flow holds a transaction. Each test opens its own business and uses gates to fix the moment at
 * which one flow acts against another. The keys left in `app_settings` then show which writes
 * survived. The later tests cover timeout, rollback of the whole or of a part, text columns and a
 * failed start.
 */
import assert from 'node:assert/strict'
import { mkdirSync, rmSync } from 'node:fs'
import test from 'node:test'
import { setImmediate as nextRound } from 'node:timers/promises'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  type Connection,
  closeDatabase,
  getDatabase,
  getDatabasePath,
  getDatabaseSync,
  run,
  runInTransaction,
  transact,
} from './index.ts'

// The third asks while the first is still open, yet the expected order puts it behind the second,
// which queued before it.
test('a transaction waits until the one before it has ended', async () => {
  await using business = await openBusiness()
  const steps: string[] = []
  const begins = [gate(), gate()]
  const flow = async (name: string, begun: Gate) => {
    const db = await getDatabase()
    await run(db, 'BEGIN')
    steps.push(`${name} begins`)
    begun.open()
    // Leaves the transaction open for a whole round of the event loop, in which the second flow
    // would begin if its BEGIN did not wait.
    await nextRound()
    await addSetting(db, name)
    await run(db, 'COMMIT')
    steps.push(`${name} has ended`)
  }
  const [first, second] = begins as [Gate, Gate]
  const flows = [flow('first', first), flow('second', second)]
  const third = first.opened.then(() => transact(() => steps.push('third')))
  await Promise.all([...flows, third])
  assert.deepEqual(steps, [
    'first begins',
    'first has ended',
    'second begins',
    'second has ended',
    'third',
  ])
  assert.deepEqual(settingKeys(business.db), ['first', 'second'])
})

test("another request's write does not vanish with a rollback", async () => {
  await using business = await openBusiness()
  const begun = gate()
  const others = gate()
  const importing = async () => {
    // This await has to come before BEGIN. `run` marks the current async context as owner, and
    // without a pause that mark would still be set when the test body calls `editing()`, whose
    // writes would then count as part of the import.
    await getDatabase()
    await run(business.db, 'BEGIN')
    await addSetting(business.db, 'import')
    begun.open()
    await others.opened
    await run(business.db, 'ROLLBACK')
  }
  const editing = async () => {
    await begun.opened
    // Started but not awaited: both wait for the import to end, and it ends only after
    // `others.open()`, so an await here would never return.
    const edits = [
      addSetting(business.db, 'edit'),
      transact((db) => db.run(`INSERT INTO app_settings (key) VALUES ('transact')`)),
    ]
    // What cannot wait is refused rather than lost.
    const refusal = /另一项操作正在写入数据，本次修改没有保存/
    assert.throws(() => business.db.run('DELETE FROM app_settings'), refusal)
    assert.throws(() => runInTransaction(business.db, () => {}), refusal)
    // Reading is not refused. On the shared connection it sees the uncommitted 'import' row, which
    // also proves that the DELETE above did nothing.
    assert.ok(business.db.get('SELECT 1 FROM app_settings'))
    others.open()
    await Promise.all(edits)
  }
  await Promise.all([importing(), editing()])
  assert.deepEqual(settingKeys(business.db), ['edit', 'transact'])
})

test('others wait as long as a transaction is open, whatever went wrong in it', async () => {
  await using business = await openBusiness()
  const { db } = business
  const begun = gate()
  let isWaiting = true
  const owner = async () => {
    await getDatabase()
    await run(db, 'BEGIN')
    begun.open()
    await addSetting(db, 'kept')
    await run(db, 'SAVEPOINT part')
    await addSetting(db, 'dropped')
    // Undoes 'dropped' but leaves the outer transaction open, so the turn must not pass on yet.
    await run(db, 'ROLLBACK TO part')
    await nextRound()
    assert.ok(isWaiting)

    // Postpones the foreign key check to COMMIT. The row for the absent batch 9 can then be
    // inserted, and it is the COMMIT that fails, which leaves the transaction open in SQLite.
    await run(db, 'PRAGMA defer_foreign_keys = ON')
    const orphan = `INSERT INTO import_batch_rows (batch_id, worksheet_name, record_id) VALUES (9, '', 1)`
    await run(db, orphan)
    await assert.rejects(run(db, 'COMMIT'), /FOREIGN KEY/)
    await nextRound()
    assert.ok(isWaiting)

    // Its own transactions become parts of the open one.
    await transact(() => db.run('DELETE FROM import_batch_rows'))
    // With the orphan row deleted the same COMMIT succeeds, and only now does the other flow get
    // its turn.
    await run(db, 'COMMIT')
  }
  const other = async () => {
    await begun.opened
    await transact(() => {
      isWaiting = false
    })
  }
  await Promise.all([owner(), other()])
  assert.equal(isWaiting, false)
  assert.deepEqual(settingKeys(db), ['kept'])
})

test('a transaction idle for five minutes is rolled back and stands in nobody’s way', async (t) => {
  await using business = await openBusiness()
  const complaints = t.mock.method(console, 'error')
  const begun = gate()
  const timedOut = gate()
  const idler = async () => {
    await getDatabase()
    // The clock is replaced before BEGIN, because that is where the timeout is started; otherwise
    // `tick` would not reach it.
    t.mock.timers.enable({ apis: ['setTimeout'] })
    await run(business.db, 'BEGIN')
    await addSetting(business.db, 'lost')
    begun.open()
    await timedOut.opened
    const message = '数据库事务已超时，请重试操作'
    // The timeout has closed this connection, so the idle flow learns the reason from its next
    // statement instead of writing outside a transaction.
    await assert.rejects(addSetting(business.db, 'late'), { message })
    await assert.rejects(run(business.db, 'COMMIT'), { message })
  }
  const idling = idler()
  await begun.opened
  const next = transact((db) => db.run(`INSERT INTO app_settings (key) VALUES ('next')`))
  // The limit is 300,000 ms: one millisecond short of it the connection is still open, and the
  // next tick closes it.
  t.mock.timers.tick(299_999)
  assert.ok(business.db.isOpen)
  t.mock.timers.tick(1)
  timedOut.open()
  await Promise.all([idling, next])
  const reopened = await getDatabase()
  assert.notEqual(reopened, business.db)
  // `timeOut` reports to the console only when its rollback or close fails, so no call means that
  // both worked.
  assert.equal(complaints.mock.callCount(), 0)
  assert.deepEqual(settingKeys(reopened), ['next'])
})

test('a transaction is written whole or not at all', async () => {
  await using business = await openBusiness()
  const { db } = business
  const add = (key: string) => db.run('INSERT INTO app_settings (key) VALUES (?)', [key])
  await assert.rejects(
    transact(() => {
      add('first')
      throw new Error('磁盘已满')
    }),
    /磁盘已满/,
  )
  // The async function has already written 'too late' by the time its promise is seen, so refusing
  // it must also undo the write; the final list shows that it does.
  await assert.rejects(
    transact(async () => add('too late')),
    /不能等待/,
  )
  await transact(() => {
    add('second')
    const failingPart = () => {
      add('third')
      throw new Error('跳过')
    }
    // The connection is already in a transaction, so the part runs in a savepoint: 'third' is
    // undone while 'second' stays and is committed.
    assert.throws(() => runInTransaction(db, failingPart), /跳过/)
  })
  assert.deepEqual(settingKeys(db), ['second'])
})

test('codes stay codes: a whole number in a text column keeps its digits', async () => {
  await using business = await openBusiness()
  const { db } = business
  // Given as a number on purpose: bound as a floating-point value, 30201 would come back from a
  // text column as '30201.0'.
  db.run('INSERT INTO 学校对照表 (单位预算编码, 协议号) VALUES (?, ?)', [30201, '0012'])
  const { 单位预算编码, 协议号 } =
    db.get('SELECT 单位预算编码, 协议号 FROM 学校对照表 ORDER BY id DESC') ?? {}
  assert.deepEqual([单位预算编码, 协议号], ['30201', '0012'])
})

test('a start that fails leaves no connection, and the next one works', async () => {
  await using _business = await openBusiness()
  await closeDatabase()
  assert.throws(getDatabaseSync, { message: '统一数据库尚未初始化，请先调用 getDatabase()' })
  const file = getDatabasePath()
  rmSync(file)
  // A folder in the place of the database file makes opening fail. Once it is gone, the last line
  // shows that the failure was not remembered.
  mkdirSync(file)
  await assert.rejects(getDatabase())
  assert.throws(getDatabaseSync)
  rmSync(file, { recursive: true })
  assert.ok((await getDatabase()).isOpen)
})

type Gate = ReturnType<typeof gate>

/**
 * A gate may be opened before anyone waits for it, since its promise stays resolved.
 */
function gate() {
  const { promise, resolve } = Promise.withResolvers<void>()
  return { opened: promise, open: resolve }
}

function addSetting(db: Connection, key: string) {
  return run(db, 'INSERT INTO app_settings (key) VALUES (?)', [key])
}

/**
 * Sorted by key, so expected lists are alphabetical and say nothing about the order of writing.
 */
function settingKeys(db: Connection): unknown[] {
  return db.all('SELECT key FROM app_settings ORDER BY key').map(({ key }) => key)
}

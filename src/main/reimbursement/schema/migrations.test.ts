/*
 * Checks how migration scripts are split, how migration files are run and recorded, and how the
 * subjects are seeded at a start. Splitting is tested on plain strings, running on a temporary
 * folder with a real database, and seeding by restarting a whole core.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { startTestCore } from '../../../../tests/support/core.ts'
import { runReimbursementMigrations } from './migrations.ts'
import { splitSqlStatements } from './sql-script.ts'

/**
 * Each inner list is the expected result, and the script is made by joining it. The samples put
 * semicolons and block words where they must not count: in quotes, in comments, in a trigger and
 * inside longer words such as `weekend`.
 */
const scripts: string[][] = [
  [`INSERT INTO a VALUES ('x;''y', "b;")`, 'SELECT 1'],
  ['CREATE TRIGGER t AFTER INSERT ON a begin SELECT CASE WHEN 1 THEN 2 END; SELECT 3; END', 'END'],
  [
    'SELECT end_date, weekend, begin_at FROM a',
    "-- it's; BEGIN\nSELECT /* ; CASE */ 2",
    'END',
    '1',
  ],
]
// The leading space and the doubled semicolon at the end must leave neither blanks nor an empty
// statement.
for (const statements of scripts)
  test(`splits before and after ${statements[0]}`, () =>
    assert.deepEqual(splitSqlStatements(` ${statements.join(';\n')};;`), statements))

test('each file runs once, in the order of the names, wholly or not at all', async () => {
  await using business = await openBusiness()
  const folder = path.join(business.root, 'migrations')
  mkdirSync(folder)
  const put = (name: string, sql: string) => writeFileSync(path.join(folder, name), sql)
  const journal = () =>
    business.table('SELECT name FROM reimbursement_migrations ORDER BY id').flat()
  // Names sort as text, so `10.sql` runs before `2.sql`; the later files rely on its table.
  put('10.sql', 'CREATE TABLE note (id INTEGER PRIMARY KEY, text TEXT)')
  put('2.sql', '-- only a remark')
  // Its upper-case ending keeps it from being run; its text would fail as SQL.
  put('3.SQL', 'no migration')
  // The `text` column exists already, so that addition is skipped despite its quotes and brackets,
  // while `day` is still added.
  put(
    '4.sql',
    '-- again\nALTER TABLE "note" ADD COLUMN [text] TEXT; ALTER TABLE note ADD COLUMN day TEXT',
  )
  put('5.sql', `INSERT INTO note (day) VALUES ('一'); INSERT INTO missing VALUES (1)`)

  await assert.rejects(runReimbursementMigrations(folder), /no such table: missing/)
  // `5.sql` failed at its second statement, so it is not recorded, and its first insert must be
  // undone with it.
  assert.deepEqual(journal(), ['10.sql', '2.sql', '4.sql'])
  put('5.sql', `INSERT INTO note (day) VALUES ('二')`)
  await runReimbursementMigrations(folder)
  // A second run finds the name in the journal; otherwise 二 would stand there twice.
  await runReimbursementMigrations(folder)
  assert.deepEqual(business.table('SELECT day FROM note'), [['二']])
})

test('the subjects are seeded only into an empty table, and a failure stops the start', async () => {
  await using core = await startTestCore()
  const subjects = () => core.sql('SELECT * FROM account_subject ORDER BY sort_order')
  const seeded = await subjects()
  const { name, dept_eco_class, default_summary, sync_uid } = seeded[0]
  assert.deepEqual(
    [seeded.length, name, dept_eco_class, default_summary],
    [29, '办公费', '30201', '支付办公费'],
  )
  // The seeding code sends no `sync_uid`, yet the stored row must have one.
  assert.match(sync_uid, /^[0-9a-f]{32}$/)

  await core.sql('DELETE FROM account_subject WHERE sort_order > 1')
  // One subject is left, so the restart must not bring back the 28 deleted ones.
  await core.restart()
  assert.equal((await subjects()).length, 1)

  // The journal still lists the migrations as run, so the table is not created again, and the
  // start must fail with a message that names it.
  await core.sql('DROP TABLE account_subject')
  await assert.rejects(core.restart(), /业务模块初始化失败\n报账数据库升级.*account_subject/s)
})

/*
 * Checks what opening the database does to its contents: nothing on a second start, an upgrade for
 * old tables, and a clean recovery after the writing process was killed. Each test opens a
 * business folder of its own and closes the database in between, because the schema steps run when
 * `getDatabase` opens it afresh.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { createInterface } from 'node:readline'
import test from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { Connection } from '../app/database/connection.ts'
import {
  closeDatabase,
  columnNamesOf,
  getDatabase,
  getDatabasePath,
} from '../app/database/index.ts'

test('a second start changes nothing', async () => {
  await using business = await openBusiness()
  const before = snapshot(business.db)
  // Guards the comparison below, which two empty snapshots would pass as well.
  assert.ok(before.schema.length > 100)
  await closeDatabase()
  assert.deepEqual(snapshot(await getDatabase()), before)
})

test('the database of an old version opens with its rows brought up to date', async () => {
  await using _business = await openBusiness()
  await closeDatabase()
  // The side files have to go with the database, since SQLite could otherwise apply a leftover log
  // to the new file.
  for (const suffix of ['', '-wal', '-shm']) rmSync(getDatabasePath() + suffix, { force: true })
  // A bare connection runs no schema steps, so the tables stay exactly as written here.
  const old = new Connection(getDatabasePath())
  old.exec(`
    CREATE TABLE personnel_status_index (id_card TEXT PRIMARY KEY);
    CREATE TABLE monthly_payroll_runs (
      id INTEGER PRIMARY KEY AUTOINCREMENT, year INTEGER NOT NULL, month INTEGER NOT NULL,
      voucher_import_path TEXT, insurance_push_status TEXT NOT NULL DEFAULT 'not-pushed',
      insurance_pushed_at TEXT, created_at TEXT
    );
    INSERT INTO monthly_payroll_runs
      (year, month, voucher_import_path, insurance_push_status, insurance_pushed_at)
    VALUES
      (2023, 1, 'a.xls', 'pushed', '2023-01-31'),
      (2023, 2, NULL, 'pushed', '2023-02-28'),
      (2023, 3, 'c.xls', 'not-pushed', NULL);
    CREATE TABLE history_salary_periods (
      id INTEGER PRIMARY KEY AUTOINCREMENT, unit_key TEXT NOT NULL, year INTEGER NOT NULL,
      month INTEGER NOT NULL, row_count INTEGER NOT NULL, salary_categories TEXT NOT NULL
    );
    CREATE TABLE history_salary_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT, period_id INTEGER NOT NULL,
      name TEXT NOT NULL, id_card TEXT NOT NULL
    );
    INSERT INTO history_salary_periods VALUES (1, '001101|青禾小学', 2020, 5, 3, '[]');
    INSERT INTO history_salary_records (period_id, name, id_card)
    VALUES (1, '林一', '11010119800101001X'), (1, '合计', ' '), (1, '周二', '110101198001010028');
    CREATE TABLE temporary_payroll_periods (
      id INTEGER PRIMARY KEY AUTOINCREMENT, unit_key TEXT, year INTEGER, month INTEGER,
      import_version INTEGER, is_current INTEGER, has_coverage_flags INTEGER NOT NULL DEFAULT 0
    );
    CREATE TABLE temporary_payroll_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT, period_id INTEGER NOT NULL, id_card TEXT
    );
    INSERT INTO temporary_payroll_periods VALUES (1, 'u', 2024, 1, 1, 1, 1), (2, 'u', 2024, 2, 1, 1, 0);
    INSERT INTO temporary_payroll_records (period_id) VALUES (1), (2);
    CREATE TABLE "职级简历" (id INTEGER PRIMARY KEY AUTOINCREMENT, "身份证号码" TEXT);
    CREATE UNIQUE INDEX "uniq_职级简历_身份证号码" ON "职级简历" ("身份证号码");`)
  // Closed first, so that the next opening finds a finished file and has it to itself.
  old.close()

  const db = await getDatabase()
  const vouchers = db.all<{ status: string; time: string | null }>(`
    SELECT voucher_push_status AS status, voucher_pushed_at AS time
    FROM monthly_payroll_runs ORDER BY month`)
  // The old table knew only the insurance push. A month takes over that status and time for its
  // voucher only if it had both a voucher file and a push. February lacks the file and March the
  // push, so both start as not pushed.
  assert.deepEqual(
    vouchers.map(({ status, time }) => [status, time]),
    [
      ['pushed', '2023-01-31'],
      ['not-pushed', null],
      ['not-pushed', null],
    ],
  )
  assert.ok(columnNamesOf(db, 'personnel_status_index').has('source_tables'))
  // The period claims 3 rows, but the one named 合计 has only a blank for an identity number and
  // does not count.
  assert.equal(db.get('SELECT valid_row_count AS n FROM history_salary_periods')?.n, 2)
  const masks = db.all('SELECT coverage_known_mask AS mask FROM temporary_payroll_records')
  // The first record belongs to a period with the coverage flag set and gets 63, which is all six
  // lowest bits; the period of the second has no flag, so it gets 0.
  assert.deepEqual(
    masks.map(({ mask }) => mask),
    [63, 0],
  )
  // Two posts for one person only go in if the old unique index is gone. The column 岗位职务 was not
  // in the old table either, so it must have been added.
  for (const post of ['教师', '校长'])
    db.run('INSERT INTO 职级简历 (身份证号码, 岗位职务) VALUES (?, ?)', [
      '11010119800101001X',
      post,
    ])
})

test('a program killed while writing leaves every finished transaction and no half one', async () => {
  await using business = await openBusiness()
  // This process lets go of the database before the other one starts writing to it.
  await closeDatabase()
  const writer = spawn(process.execPath, ['--input-type=module', '--eval', KILLED_WRITER], {
    env: { ...process.env, BUSINESS_ROOT: business.root },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let reported = 0
  for await (const line of createInterface(writer.stdout)) {
    reported = Number(line)
    // SIGKILL leaves the writer no chance to finish or tidy up. Lines already in the pipe are
    // still read afterwards, so `reported` may end above 20.
    if (reported === 20) writer.kill('SIGKILL')
  }
  // Waits for the end unless it has already come, because an exit event that is past would never
  // arrive again.
  if (writer.exitCode === null && writer.signalCode === null) await once(writer, 'exit')

  const db = await getDatabase()
  assert.equal(db.get('PRAGMA integrity_check')?.integrity_check, 'ok')
  const batches = db.all(`
    SELECT COUNT(*) AS count FROM 绩效工资 GROUP BY 备注 ORDER BY CAST(备注 AS INTEGER)`)
  // The number is printed after the transaction, so the database may hold more batches than were
  // reported but never fewer.
  assert.ok(batches.length >= reported && reported >= 20)
  // The rows of a batch share its number in 备注. A transaction cut in half would show up as a group
  // of fewer than 50.
  assert.ok(batches.every(({ count }) => count === 50))
})

/** Writes transactions of 50 rows without end and reports the number of each finished one. */
const KILLED_WRITER = `
  const { createScriptedShell } = await import('${import.meta.resolve('../../../tests/support/scripted-shell.ts')}')
  const { useShell } = await import('${import.meta.resolve('../app/environment.ts')}')
  const { transact } = await import('${import.meta.resolve('../app/database/index.ts')}')
  useShell(createScriptedShell({ root: process.env.BUSINESS_ROOT }))
  for (let batch = 1; ; batch++) {
    await transact((db) => {
      for (let row = 0; row < 50; row++) db.run('INSERT INTO 绩效工资 (备注) VALUES (?)', [batch])
    })
    console.log(batch)
  }`

/**
 * Takes the full schema and the row count of each table, enough to notice a step that adds, drops
 * or refills something. Changed values in existing rows would not show.
 */
function snapshot(db: Connection) {
  const schema = db.all<{ name: string; sql: string }>(
    'SELECT name, sql FROM sqlite_master ORDER BY name',
  )
  // Indexes that SQLite makes by itself have no SQL text, hence the `?.`.
  const tables = schema.filter(({ sql }) => sql?.startsWith('CREATE TABLE'))
  const counts = tables.map(({ name }) => [name, db.get(`SELECT COUNT(*) AS n FROM "${name}"`)?.n])
  return { schema, counts }
}

/** What the database layer costs beside the bare driver. */
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import {
  type Connection,
  closeDatabase,
  getDatabase,
  getDatabasePath,
  quoteIdentifier,
  type SqlValue,
  transact,
} from '../../src/main/app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../src/main/worksheets/definitions/index.ts'
import { getWorksheetLocalColumns } from '../../src/shared/worksheets/worksheets.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { ratioOf, report } from '../measure.ts'

const ROUNDS = 15

await using business = await openBusiness()
const worksheet = getWorksheetByName('在职工资')
const columns = getWorksheetLocalColumns(worksheet)
const table = tableNameOf(worksheet)
const insertRow = `
  INSERT INTO ${table} (${columns.map(({ columnName }) => quoteIdentifier(columnName)).join(', ')})
  VALUES (${columns.map(() => '?').join(', ')})`
const emptyTable = `DELETE FROM ${table}`

// The copy is taken before any rows are written, so both sides begin with the same schema and an
// equally filled table.
using driver = openBareCopy()
await measureWriting(5_000)
await measureOpening(50_000)

async function measureWriting(count: number) {
  const rows = salaryRows(count)
  const ratio = await ratioOf(
    () => transact((db) => writeRows(db, rows)),
    () => {
      // One statement prepared per round and one transaction for all rows, to match the single
      // transaction of the other side. Without BEGIN every insert would be committed by itself.
      const statement = driver.prepare(insertRow)
      driver.exec('BEGIN IMMEDIATE')
      for (const row of rows) statement.run(...(row as (string | number)[]))
      driver.exec('COMMIT')
    },
    ROUNDS,
    async () => {
      // Both tables are emptied as a step apart from the timed work; otherwise they would grow by
      // 5,000 rows with every round.
      await transact((db) => db.exec(emptyTable))
      driver.exec(emptyTable)
    },
  )
  report(`write ${count} rows of ${columns.length} columns / bare driver`, ratio, 1.5)
}

async function measureOpening(count: number) {
  const rows = salaryRows(count)
  await transact((db) => {
    // Rows of the writing measurement may be left, and they bear the same identity numbers as the
    // first 5,000 of these.
    db.exec(emptyTable)
    writeRows(db, rows)
  })
  const file = getDatabasePath()
  // The least that a start must do, for it works out everybody's status anew.
  const readPeople = () => {
    using bare = new DatabaseSync(file)
    bare.prepare(`SELECT 证件号码, 姓名 FROM ${table}`).all()
  }
  // closeDatabase goes along as the step between rounds, so that getDatabase has to open the file
  // anew instead of finding a connection that is still open.
  const ratio = await ratioOf(getDatabase, readPeople, ROUNDS, closeDatabase)
  report(`open with ${count} rows / bare open and read who they are`, ratio, 3)
}

function writeRows(db: Connection, rows: SqlValue[][]) {
  for (const row of rows) db.run(insertRow, row)
}

/** The same tables in a file of its own, so that neither side disturbs the other's cache. */
function openBareCopy(): DatabaseSync {
  const file = path.join(business.root, 'bare.sqlite')
  // SQLite refuses VACUUM INTO if the target already exists with content, so the file name must be
  // unused in this folder.
  business.db.run('VACUUM INTO ?', [file])
  const copy = new DatabaseSync(file)
  // WAL is recorded in the file itself, while the other three settings last only as long as this
  // connection. A negative cache_size counts KiB instead of pages.
  copy.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = NORMAL;
    PRAGMA cache_size = -8000;
    PRAGMA temp_store = MEMORY`)
  return copy
}

/** Invented people; as in a payroll, most amounts are whole yuan. */
function salaryRows(count: number): SqlValue[][] {
  return Array.from({ length: count }, (_, index) =>
    columns.map(({ name, controlType }, position) => {
      // Index 7 gives 110101 + 19000007 + 001X, which is 18 characters and differs for every row.
      if (name === '证件号码') return `110101${19000000 + index}001X`
      if (name === '工资批次编码') return '001'
      if (controlType !== 6) return `${name}${index % 50}`
      // Every third position gets hundredths: index 10 at position 6 gives (70 + 786) / 100 =
      // 8.56. The other positions get the index itself, starting again at 5,000.
      return position % 3 ? index % 5000 : (index * 7 + position * 131) / 100
    }),
  )
}

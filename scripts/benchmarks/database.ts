/**
 * Compares the database layer with the bare driver, as ratios within one run, so that the speed of
 * the machine does not matter. Run it with `node scripts/benchmarks/database.ts`.
 */
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import {
  type Connection,
  closeDatabase,
  getDatabase,
  quoteIdentifier,
  type SqlValue,
  transact,
} from '../../src/main/app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../src/main/worksheets/definitions/index.ts'
import { getWorksheetLocalColumns } from '../../src/shared/worksheets/worksheets.ts'
import { openBusiness } from '../../tests/support/business.ts'

const ROUNDS = 15

await using business = await openBusiness()
const worksheet = getWorksheetByName('在职工资')
const columns = getWorksheetLocalColumns(worksheet)
const table = tableNameOf(worksheet)
const insertRow = `
  INSERT INTO ${table} (${columns.map(({ columnName }) => quoteIdentifier(columnName)).join(', ')})
  VALUES (${columns.map(() => '?').join(', ')})`
const emptyTable = `DELETE FROM ${table}`

using driver = openBareCopy()
const results = [await measureWriting(5_000), await measureOpening(50_000)]
console.table(results)
process.exitCode = results.every(({ ratio, limit }) => ratio <= limit) ? 0 : 1

async function measureWriting(count: number) {
  const rows = salaryRows(count)
  const times = await measure(
    () => transact((db) => writeRows(db, rows)),
    () => {
      const statement = driver.prepare(insertRow)
      driver.exec('BEGIN IMMEDIATE')
      for (const row of rows) statement.run(...(row as (string | number)[]))
      driver.exec('COMMIT')
    },
    async () => {
      await transact((db) => db.exec(emptyTable))
      driver.exec(emptyTable)
    },
  )
  return { what: `write ${count} rows of ${columns.length} columns`, ...times, limit: 1.5 }
}

async function measureOpening(count: number) {
  const rows = salaryRows(count)
  await transact((db) => {
    db.exec(emptyTable)
    writeRows(db, rows)
  })
  const times = await measure(
    getDatabase,
    async () => (await getDatabase()).all(`SELECT * FROM ${table}`),
    closeDatabase,
  )
  return { what: `open a database of ${count} rows, against reading them`, ...times, limit: 3 }
}

function writeRows(db: Connection, rows: SqlValue[][]) {
  for (const row of rows) db.run(insertRow, row)
}

/** Medians of both, after a first round that only warms up. */
async function measure(layer: () => unknown, bare: () => unknown, restore: () => Promise<void>) {
  const [layerTimes, bareTimes]: [number[], number[]] = [[], []]
  for (let round = 0; round <= ROUNDS; round++) {
    await restore()
    const [layerMs, bareMs] = [await timed(layer), await timed(bare)]
    if (round) layerTimes.push(layerMs)
    if (round) bareTimes.push(bareMs)
  }
  const [layerMs, bareMs] = [median(layerTimes), median(bareTimes)]
  return { layerMs, bareMs, ratio: Number((layerMs / bareMs).toFixed(2)) }
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function median(times: number[]): number {
  return Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN)
}

/** The same tables in a file of its own, so that neither side disturbs the other's cache. */
function openBareCopy(): DatabaseSync {
  const file = path.join(business.root, 'bare.sqlite')
  business.db.run('VACUUM INTO ?', [file])
  const copy = new DatabaseSync(file)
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
      if (name === '证件号码') return `110101${19000000 + index}001X`
      if (name === '工资批次编码') return '001'
      if (controlType !== 6) return `${name}${index % 50}`
      return position % 3 ? index % 5000 : (index * 7 + position * 131) / 100
    }),
  )
}

/**
 * What a page of records costs beside the bare SQL that reads its rows and their total, as ratios
 * of times taken in turns in one run: `node scripts/benchmarks/records.ts`.
 */
import assert from 'node:assert/strict'
import {
  type Connection,
  insertRow,
  quoteIdentifier,
  transact,
} from '../../src/main/app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../src/main/worksheets/definitions/index.ts'
import { listWorksheetRecords } from '../../src/main/worksheets/records/list.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetRecordQuery,
  worksheetColumnType,
} from '../../src/shared/worksheets/worksheets.ts'
import { openBusiness } from '../../tests/support/business.ts'

interface Case {
  what: string
  query: WorksheetRecordQuery
  whereSql?: string
  orderSql?: string
  limit: number
}

const ROWS = 50_000
const ROUNDS = 15

await using business = await openBusiness()
const { db } = business
const worksheet = getWorksheetByName('在职工资')
const table = tableNameOf(worksheet)
const columns = getWorksheetLocalColumns(worksheet)
await transact(insertSalaryRows)

const anyColumn = columns
  .map(({ columnName }) => `${quoteIdentifier(columnName)} LIKE ?`)
  .join(' OR ')
const search = (text: string) => ({
  what: `search for ${text}`,
  query: { search: text },
  whereSql: anyColumn,
  limit: 1.5,
})
const cases: Case[] = [
  { what: 'first page', query: {}, limit: 3 },
  { what: 'middle page', query: { offset: ROWS / 2 }, limit: 3 },
  { what: 'last page', query: { offset: ROWS - 100 }, limit: 3 },
  { what: 'sorted page', query: { sortColumn: '岗位工资' }, orderSql: '岗位工资 DESC,', limit: 3 },
  {
    what: 'page of a view',
    query: { view: '工资(001)' },
    whereSql: `工资批次编码 = '001'`,
    limit: 3,
  },
  search('教师4999'),
  search('110101199010000077'),
  search('8765.4'),
  search('文字'),
  search('没有这个人'),
]
const results = []
for (const one of cases) results.push({ what: one.what, ...(await measure(one)), limit: one.limit })
console.table(results)
if (results.some(({ ratio, limit }) => ratio > limit)) process.exitCode = 1

async function measure({ query, whereSql = '1 = 1', orderSql = '' }: Case) {
  const parameters = query.search ? columns.map(() => `%${query.search}%`) : []
  const readBare = async () => ({
    rows: db.all(
      `SELECT * FROM ${table} WHERE ${whereSql} ORDER BY ${orderSql} id DESC LIMIT 100 OFFSET ?`,
      [...parameters, query.offset ?? 0],
    ),
    total: db.get(`SELECT COUNT(*) AS total FROM ${table} WHERE ${whereSql}`, parameters)?.total,
  })
  const readPage = () => listWorksheetRecords(worksheet.worksheetId, query)

  const { rows, total } = await readPage()
  assert.deepEqual({ rows, total }, await readBare())
  const times = []
  for (let round = 0; round < ROUNDS; round++) {
    // A page read just after a change cannot use anything kept from the round before.
    db.run(`UPDATE ${table} SET 备注 = ? WHERE id = 1`, [`第 ${round} 轮`])
    times.push({ pageMs: await timed(readPage), bareMs: await timed(readBare) })
  }
  const pageMs = median(times.map((time) => time.pageMs))
  const bareMs = median(times.map((time) => time.bareMs))
  return { pageMs, bareMs, ratio: Number((pageMs / bareMs).toFixed(2)) }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function median(times: number[]): number {
  return Number(times.sort((a, b) => a - b)[Math.floor(times.length / 2)]?.toFixed(2))
}

function insertSalaryRows(connection: Connection) {
  for (let index = 0; index < ROWS; index++) {
    const values = columns.map((column, position) => {
      if (column.name === '证件号码') return `1101011990${10000000 + index}`
      if (column.name === '姓名') return `教师${index}`
      if (column.name === '工资批次编码') return index % 2 ? '001' : '002'
      const amount = ((index * 37 + position * 911) % 900_000) / 100
      return worksheetColumnType(column) === 'REAL' ? amount : `文字${(index + position) % 977}`
    })
    insertRow(
      connection,
      worksheet.name,
      Object.fromEntries(columns.map(({ columnName }, position) => [columnName, values[position]])),
    )
  }
}

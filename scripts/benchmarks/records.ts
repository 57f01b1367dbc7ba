/** What a page of records costs beside the bare SQL that finds its rows and their total. */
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
  type WorksheetColumn,
  type WorksheetRecordQuery,
  worksheetColumnType,
} from '../../src/shared/worksheets/worksheets.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { ratioOf, report } from '../measure.ts'

interface Case {
  what: string
  query: WorksheetRecordQuery
  whereSql?: string
  orderSql?: string
}

const ROWS = 50_000
const ROUNDS = 15

await using business = await openBusiness()
const { db } = business
const worksheet = getWorksheetByName('在职工资')
const table = tableNameOf(worksheet)
const columns = getWorksheetLocalColumns(worksheet)
await transact(insertSalaryRows)

/**
 * The plain scan for a text leaves out the amounts, which could not match it. The search for an
 * amount is compared with a scan of all the columns instead.
 */
const textColumns = columns.filter((column) => worksheetColumnType(column) !== 'REAL')
/**
 * Shared by all the comparisons, so that each change writes a remark that no earlier one has
 * written.
 */
let changes = 0

await measurePage({ what: 'first page', query: {} })
await measurePage({ what: 'middle page', query: { offset: ROWS / 2 } })
// Offset 49,900 leaves exactly the last 100 of the 50,000 rows, a full page.
await measurePage({ what: 'last page', query: { offset: ROWS - 100 } })
await measurePage({
  what: 'sorted page',
  query: { sortColumn: '岗位工资' },
  orderSql: '岗位工资 DESC,',
})
// Rows with an odd index carry 001, so this view holds 25,000 of them.
await measurePage({
  what: 'page of a view',
  query: { view: '工资(001)' },
  whereSql: `工资批次编码 = '001'`,
})
// The first text finds eleven names, 教师4999 and 教师49990 to 教师49999; the second is the number of
// the row with index 77; the third begins the filler texts; the last finds nobody.
for (const text of ['教师4999', '110101199010000077', '文字', '没有这个人'])
  await measureSearch(text, textColumns)
// No scan of the texts alone could find an amount.
await measureSearch('8765.4', columns)

/**
 * The defaults are whole SQL fragments: a condition that holds for each row, and no extra sorting.
 * A given orderSql must end in a comma, because id DESC follows it to settle the order of equal
 * values.
 */
async function measurePage({ what, query, whereSql = '1 = 1', orderSql = '' }: Case) {
  const ratio = await compare(query, () => ({
    rows: db.all(
      `SELECT * FROM ${table} WHERE ${whereSql} ORDER BY ${orderSql} id DESC LIMIT 100 OFFSET ?`,
      [query.offset ?? 0],
    ),
    total: db.get(`SELECT COUNT(*) AS total FROM ${table} WHERE ${whereSql}`)?.total,
  }))
  report(`${what} / bare SQL`, ratio, 3)
}

async function measureSearch(text: string, scanned: readonly WorksheetColumn[]) {
  // Every condition names the same parameter ?1, so one bound pattern serves however many columns
  // are scanned.
  const whereSql = scanned.map(({ columnName }) => `${quoteIdentifier(columnName)} LIKE ?1`)
  const scan = () =>
    db.get(`SELECT COUNT(*) AS total FROM ${table} WHERE ${whereSql.join(' OR ')}`, [`%${text}%`])
  const ratio = await compare({ search: text }, () => ({ total: scan()?.total }))
  report(`search for ${text} / one scan of ${scanned.length} columns`, ratio, 1.5)
}

/**
 * Checks once that both ways agree before it times them, so a fast but wrong page cannot pass. The
 * comparison is partial: the page may carry more fields than the bare result, but its rows and
 * total must match.
 */
async function compare(query: WorksheetRecordQuery, readBare: () => object) {
  const readPage = () => listWorksheetRecords(worksheet.worksheetId, query)
  assert.partialDeepStrictEqual(await readPage(), readBare())
  // A page read just after a change cannot use anything kept from the round before.
  const change = () => db.run(`UPDATE ${table} SET 备注 = ? WHERE id = 1`, [`第 ${++changes} 轮`])
  return ratioOf(readPage, readBare, ROUNDS, change)
}

function insertSalaryRows(connection: Connection) {
  for (let index = 0; index < ROWS; index++) {
    const values = columns.map((column, position) => {
      // Adding to 10000000 keeps the tail at eight digits, so every number has 18 characters and
      // is unique.
      if (column.name === '证件号码') return `1101011990${10000000 + index}`
      if (column.name === '姓名') return `教师${index}`
      if (column.name === '工资批次编码') return index % 2 ? '001' : '002'
      // Amounts stay below 9,000 and have at most two decimals. Index 1 at position 2 gives (37 +
      // 1822) / 100 = 18.59.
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

/** What an import costs beside reading the same workbook and inserting its rows. */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { read, utils } from '@e965/xlsx'
import { quoteIdentifier } from '../../src/main/app/database/index.ts'
import { writeJsonSetting } from '../../src/main/app/settings/index.ts'
import { getWorksheetByName, tableNameOf } from '../../src/main/worksheets/definitions/index.ts'
import { importWorksheetFile } from '../../src/main/worksheets/import/index.ts'
import {
  getWorksheetLocalColumns,
  worksheetColumnType,
} from '../../src/shared/worksheets/worksheets.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { workbookBytes } from '../../tests/support/workbooks.ts'
import { ratioOf, report } from '../measure.ts'

const ROWS = 5000
const ROUNDS = 7

await using business = await openBusiness()
const { db } = business
// The name and code are those that salaryRows puts into every row, so the workbook belongs to this
// unit.
writeJsonSetting(db, 'unit', { unitFullName: '青禾中心学校', unitImportCode: '012345' })
const worksheet = getWorksheetByName('在职工资')
const table = tableNameOf(worksheet)
const columns = getWorksheetLocalColumns(worksheet)
const file = path.join(business.root, '工资.xlsx')
// Written once and before the timing, so that both sides only read it.
await writeFile(file, workbookBytes({ 在职工资: salaryRows() }))

/**
 * The table is emptied as a separate step, because every round brings the same 5,000 people. Rows
 * left over would turn the import into a comparison with existing ones.
 */
const ratio = await ratioOf(
  () => importWorksheetFile(file, worksheet.worksheetId, { integratedAutoConfirm: true }),
  readAndInsert,
  ROUNDS,
  () => db.exec(`DELETE FROM ${table}`),
)
report(`import ${ROWS} rows of ${columns.length} columns / read and insert`, ratio, 2)

async function readAndInsert() {
  const book = read(await readFile(file), { type: 'buffer', dense: true })
  // The first row holds the headings and is skipped. Null for empty cells keeps each row as long
  // as the list of columns, and the values fit the insert by position because salaryRows writes
  // its cells in that same order.
  const [, ...rows] = utils.sheet_to_json<(string | number | null)[]>(book.Sheets.在职工资, {
    header: 1,
    defval: null,
  })
  const sql = `
    INSERT INTO ${table} (${columns.map(({ columnName }) => quoteIdentifier(columnName)).join(', ')})
    VALUES (${columns.map(() => '?').join(', ')})`
  // A single transaction for all rows; otherwise each insert would be committed by itself and the
  // yardstick would be far too slow.
  db.exec('BEGIN')
  for (const row of rows) db.run(sql, row)
  db.exec('COMMIT')
}

function salaryRows(): (string | number)[][] {
  const fixed: Record<string, string | number> = {
    单位编码: '012345',
    单位名称: '青禾中心学校',
    工资类别名称: '事业在职人员',
    业务年度: 2025,
    月份: 3,
    工资批次编码: '001',
  }
  const rows = Array.from({ length: ROWS }, (_, index) =>
    columns.map((column) => {
      // Index 7 gives 1101011990 + 10000007, which is 18 digits and unique within the workbook.
      if (column.name === '证件号码') return `1101011990${String(10000000 + index)}`
      if (column.name === '姓名') return `教师${index}`
      // Amounts run from 1 to at most 900.99 and are never zero: index 3000 gives 111000 % 90000 =
      // 21000, hence 210 + 1 = 211.
      const amount = ((index * 37) % 90000) / 100 + 1
      // The fixed values come first, since year and month would otherwise be filled with an
      // invented amount or text.
      return (
        fixed[column.name] ?? (worksheetColumnType(column) === 'REAL' ? amount : `文字${index % 9}`)
      )
    }),
  )
  return [columns.map(({ name }) => name), ...rows]
}

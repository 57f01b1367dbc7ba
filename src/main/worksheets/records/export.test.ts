/*
 * Writes workbooks to disk and reads them back, to check which rows and columns an export holds,
 * how its file is named and how awkward values survive. The last test checks the cleaning of sheet
 * names alone.
 */
import assert from 'node:assert/strict'
import path from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { cellValue, readExternalWorkbook } from '../../workbooks/index.ts'
import { sanitizeSheetName, writeSheetRowsXlsx } from '../../workbooks/write.ts'
import { getWorksheetByName } from '../definitions/index.ts'
import { exportWorksheet } from './export.ts'

test('an export holds the rows of its view, oldest first, and never replaces another', async (t) => {
  await using business = await openBusiness()
  // The clock stands still, so both exports want the same file name.
  t.mock.timers.enable({ apis: ['Date'], now: new Date('2025-03-10T01:02:03Z') })
  // Two of the three rows belong to pay batch 001. The last name looks like a formula and contains
  // a control character and XML signs; it must come back as plain text without the control
  // character.
  business.db.exec(`
    INSERT INTO 在职工资 (姓名, 证件号码, 工资批次编码, 岗位工资)
    VALUES
      ('周二', '11010119850505002X', '001', 1000.5),
      ('林一', '110101199001010011', '002', 0),
      ('=1+1' || char(11) || '<&', NULL, '001', NULL)`)
  const { fields } = getWorksheetByName('在职工资')
  const name = fields.find((field) => field.name === '姓名')
  const department = fields.find((field) => field.name === '内设部门编码')
  // A display order of -1 moves the name to the first column, and the hidden field has to be
  // missing from the header.
  Object.assign(name ?? {}, { displayOrder: -1 })
  Object.assign(department ?? {}, { hidden: true })

  // Started together so that they compete for one name. The view for 001 gives 2 rows and the
  // blank one all 3.
  const exports = await Promise.all([
    exportWorksheet('salary-active', '工资(001)'),
    exportWorksheet('salary-active', ' '),
  ])
  assert.deepEqual(
    exports.map(({ rowCount }) => rowCount),
    [2, 3],
  )
  // Sorted, since either export may be the one that gets the name with (2).
  assert.deepEqual(exports.map(({ filePath }) => path.basename(filePath)).sort(), [
    '在职工资_20250310_010203(2).xlsx',
    '在职工资_20250310_010203.xlsx',
  ])

  const [sheet] = (await readExternalWorkbook(exports[0]?.filePath ?? '')).sheets
  assert(sheet)
  const header = sheet.rows[0] ?? []
  // Columns are looked up by their heading, so the test does not depend on the order of the other
  // fields.
  const shown = ['姓名', '证件号码', '岗位工资'].map((field) => header.indexOf(field))
  assert.deepEqual([sheet.name, header.length, shown[0]], ['在职工资', fields.length - 1, 0])
  assert.deepEqual(
    [1, 2].map((row) => shown.map((column) => cellValue(sheet, row, column))),
    [
      ['周二', '11010119850505002X', 1000.5],
      ['=1+1<&', null, null],
    ],
  )
})

test('a table is written with its widths, missing values empty', async () => {
  await using business = await openBusiness()
  const file = path.join(business.root, '报账.xlsx')
  const rows = [
    ['事由', '金额'],
    ['培训', 12.5],
    [undefined, 3],
  ]
  // The slash is not allowed in a sheet name and disappears. The second width is 0, and the
  // numbers are read back as text in `rows`.
  await writeSheetRowsXlsx(file, '差旅/报账', rows, [30, 0])
  const [sheet] = (await readExternalWorkbook(file)).sheets
  assert.deepEqual(
    [sheet?.name, sheet?.rows],
    [
      '差旅报账',
      [
        ['事由', '金额'],
        ['培训', '12.5'],
        [null, '3'],
      ],
    ],
  )
})

test('sheet names fit Excel', () => {
  // Forbidden characters are removed, not replaced. Excel allows 31 characters, so 40 are cut to
  // 31, and a name with nothing left becomes Sheet1.
  assert.equal(sanitizeSheetName('a:b\\c/d?e*f[g]'), 'abcdefg')
  assert.equal(sanitizeSheetName('长'.repeat(40)).length, 31)
  assert.equal(sanitizeSheetName('[]'), 'Sheet1')
})

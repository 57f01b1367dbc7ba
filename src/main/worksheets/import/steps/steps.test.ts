/*
 * These tests run worksheet imports end to end: `importSheet` writes a small workbook with
 * exceljs, hands it to `importWorksheetFile`, and the test compares the stored rows or the
 * message. They share one business database and one fixed clock, so rows inserted by an earlier
 * test are still there for a later one. The township tests therefore empty 乡镇补贴 before they import
 * again. The last test calls the cell parsers directly, without a workbook.
 */
import assert from 'node:assert/strict'
import path from 'node:path'
import { after, test } from 'node:test'
import excel from 'exceljs'
import { openBusiness } from '../../../../../tests/support/business.ts'
import { setNow } from '../../../app/clock.ts'
import { insertRow } from '../../../app/database/index.ts'
import { writeJsonSetting } from '../../../app/settings/index.ts'
import { importWorksheetFile } from '../import-file.ts'
import { birthDateFromIdCard } from './birth-dates.ts'
import { normalizeYearMonthText } from './grade-resume.ts'
import { parseEducationCell, parseWorkHistoryLine } from './staff-cells.ts'

const business = await openBusiness()
const { db, rowsOf } = business
after(() => business.close())
// The township expectations depend on this year: an 执行时间 of 2024.01 is expected to come out as
// 2025.01, with one more year of service.
setNow(new Date('2025-03-20T09:00:00'))
writeJsonSetting(db, 'unit', { unitFullName: '青禾中心学校', unitImportCode: '012345' })

/**
 * `LI` and `LI2` are two numbers for the one name 李四, which makes it ambiguous in the résumé test.
 * `LI2` also carries the digits 19950228, expected later as a birth date.
 */
const [ZHANG, LI, LI2, WANG] = [
  '110101199001010011',
  '110101199002020022',
  '110101199502280033',
  '110101199003030044',
]

async function importSheet(
  worksheetId: string,
  rows: (string | number | null)[][],
  merges: string[] = [],
) {
  // The name comes from the worksheet id, so a second import into the same worksheet overwrites
  // the workbook of the first.
  const file = path.join(business.root, `${worksheetId}.xlsx`)
  const book = new excel.Workbook()
  const sheet = book.addWorksheet('Sheet1')
  sheet.addRows(rows)
  // Merging follows the rows because the top-left cell must already hold the value that the whole
  // range shares.
  for (const range of merges) sheet.mergeCells(range)
  await book.xlsx.writeFile(file)
  return importWorksheetFile(file, worksheetId)
}

/**
 * A title, two empty rows and the header fill rows 1 to 4, so the data that a test appends starts
 * at row 5. Merge ranges such as B5:B8 count on that.
 */
const APPROVAL_FORM = [
  ['澄阜县乡镇工作补贴审批表'],
  [null],
  [null],
  ['序号', '单位', '姓名', '身份证号', '工作时间', '工龄', '乡镇工作年限'].concat([
    '原标准',
    '新标准',
    '执行时间',
  ]),
]

// 张三 has no number in the form, but both salary worksheets know the same one, so there is a single
// candidate. Their units differ, and the one from 在职工资 is expected to replace 旧单位.
test('a township form gets identity numbers and units from the other worksheets', async () => {
  insertRow(db, '在职工资', { 姓名: '张三', 证件号码: ZHANG, 单位名称: '青禾中心学校' })
  insertRow(db, '退休工资', { 姓名: '张 三', 证件号码: ZHANG, 单位名称: '红星小学' })
  // Only two steps are left in the table, so the result can be traced: 9 years become 10 in 2025,
  // and 10 years give 300 in place of the 200 in the file.
  db.exec('DELETE FROM 乡镇工作年限对照')
  insertRow(db, '乡镇工作年限对照', { 乡镇工作年限: 5, 金额: 200 })
  insertRow(db, '乡镇工作年限对照', { 乡镇工作年限: 10, 金额: 300 })

  const result = await importSheet('township-allowance', [
    ...APPROVAL_FORM,
    [1, '旧单位', '张三', null, '2010.09', 14, 9, 100, 200, '2024.01'],
    ['合计', null, null, null, null, null, null, null, 200],
  ])
  assert.match(result.message, /按执行时间自动补算 1 行，刷新新标准 1 行/)
  assert.deepEqual(rowsOf('乡镇补贴', '单位, 身份证号, 乡镇工作年限, 新标准, 执行时间'), [
    { 单位: '青禾中心学校', 身份证号: ZHANG, 乡镇工作年限: 10, 新标准: 300, 执行时间: '2025.01' },
  ])
})

// Row 8 has no name of its own and belongs to 王五 through the merge C7:C8, yet he comes in once,
// with 3 + 1 = 4 years. The lone serial number, both total lines, the note and the signature line
// must not become people.
test('everybody in a township form comes in, with the cells that several share', async () => {
  db.exec('DELETE FROM 乡镇补贴')
  await importSheet(
    'township-allowance',
    [
      ...APPROVAL_FORM,
      [1, '小学', '张三', ZHANG, '2010.09', 14, 9, 100, 200, '2024.01'],
      [null, null, '李四', LI, '2010.09', 14, 4, 100, 200, null],
      [3, null, '王五', WANG, '2010.09', 14, 3, 100, 200, null],
      [null, null, null, null, '2012.09', null, 5, null, null, null],
      [4],
      ['合计', null, '3人', null, null, null, 16, null, 600, null],
      [null, null, '共3人', null, null, null, 16, null, null, null],
      ['注：年限按 12 月计算', null, null, null, null, null, null, null, null, null],
      [null, '经办人：', '赵六', '13900000000', null, null, null, null, null, null],
    ],
    ['B5:B8', 'C7:C8', 'J5:J8'],
  )
  assert.deepEqual(rowsOf('乡镇补贴', '姓名, 乡镇工作年限, 执行时间').map(Object.values), [
    ['张三', 10, '2025.01'],
    ['李四', 5, '2025.01'],
    ['王五', 4, '2025.01'],
  ])
})

// 张三 and 张 三 count as one name, so neither gets the number that 在职工资 still holds from the first
// test. With no numbers two rows are refused; when the first has `LI`, only 张 三 is listed.
test('a township form gives no namesake the number of the other', async () => {
  db.exec('DELETE FROM 乡镇补贴')
  const rows = (secondOwn: string | null) => [
    ...APPROVAL_FORM,
    [1, '小学', '张三', secondOwn, '2010.09', 14, 3, 100, 200, '2024.01'],
    [2, '小学', '张 三', null, '1999.09', 26, 25, 100, 400, '2024.01'],
  ]
  for (const own of [null, LI])
    await assert.rejects(importSheet('township-allowance', rows(own)), {
      message: new RegExp(
        `有 ${own ? 1 : 2} 行缺少 身份证号.*\\n缺少的是：(张三、)?张 三。请在「姓名」后面紧接着的一列「身份证号」`,
      ),
    })
})

// The first line has no name above it and counts as missing. The line after 张 三 takes his name,
// and both of his lines get `ZHANG`. 李四 stays without a number because 人事信息 has two for that name.
test('the lines of a grade résumé get the name above and the identity number of 人事信息', async () => {
  insertRow(db, '人事信息', { 姓名: '张三', 身份证号码: ZHANG })
  insertRow(db, '人事信息', { 姓名: '李四', 身份证号码: LI })
  insertRow(db, '人事信息', { 姓名: '李四', 身份证号码: LI2 })
  const result = await importSheet('rank-history', [
    ['姓名', '身份证号码', '开始时间', '职级'],
    [null, null, '2001', '员级'],
    ['张 三', null, '2012.3', '十二级'],
    [null, null, '2019年11月至今', '十一级'],
    ['李四', null, '20213', '十级'],
  ])
  assert.match(
    result.message,
    /职级简历：补齐空姓名 1 行，补充身份证号 2 行，缺少姓名 1 行，人事信息重名 1 行/,
  )
  assert.deepEqual(rowsOf('职级简历', '姓名, 身份证号码, 开始时间').slice(1, 3), [
    { 姓名: '张三', 身份证号码: ZHANG, 开始时间: '201203' },
    { 姓名: '张三', 身份证号码: ZHANG, 开始时间: '201911' },
  ])
})

test('the staff register fills birth dates and spreads its packed cells', async () => {
  // This register has no header texts, so each cell is placed by its zero-based column among 36.
  const person = Array(36).fill(null)
  Object.assign(person, {
    0: 1,
    2: '李四',
    4: LI2,
    10: '2010.07\n本科\n某某师范大学\n数学',
    11: '汉语言文学',
    18: '2010001',
    26: '一（1）班；一（2）班',
    34: '2010-2015 红星小学 教师\n2015青禾中心学校副校长',
  })
  const blank = Array(4).fill([null])
  // Spreading the array into an object allows single cells to be set by index; `Object.values`
  // returns integer keys in ascending order, so the cells keep their columns.
  const unnumbered = { ...Array(36).fill(null), 2: '王五', 4: WANG }
  const register = [
    ...[['名册'], ['青禾中心学校在编教职工名册'], ...blank, [null], person],
    Object.values(unnumbered),
  ]
  await importSheet('local-hr-detail', register)
  const children = () => ({
    学历: rowsOf('教职工学历', '学历类别, 学历, 专业'),
    班级: rowsOf('教职工任教信息', '任教班级').map((row) => row.任教班级),
    履历: rowsOf('教职工工作履历', '开始时间, 工作单位, 职务岗位'),
  })
  // The four lines of column 10 give a full 全日制 entry, while the single text in column 11 gives
  // just a subject. The second 履历 line has no blanks and must still split into year, unit and
  // post.
  const expected = {
    学历: [
      { 学历类别: '全日制', 学历: '本科', 专业: '数学' },
      { 学历类别: '最高', 学历: null, 专业: '汉语言文学' },
    ],
    班级: ['一（1）班', '一（2）班'],
    履历: [
      { 开始时间: '2010', 工作单位: '红星小学', 职务岗位: '教师' },
      { 开始时间: '2015', 工作单位: '青禾中心学校', 职务岗位: '副校长' },
    ],
  }
  assert.deepEqual(rowsOf('在编教职工基本信息', '姓名, 出生日期'), [
    { 姓名: '李四', 出生日期: '19950228' },
    { 姓名: '王五', 出生日期: '19900303' },
  ])
  assert.deepEqual(children(), expected)

  // Importing the same register again must leave the child rows as they are, neither doubled nor
  // lost.
  await importSheet('local-hr-detail', register)
  assert.deepEqual(children(), expected)
})

// 30 February is no date and a 15-digit number is not read, so both give an empty text. A year
// alone stays a year, while a single-digit month is padded to two digits.
test('packed cells and loose dates', () => {
  assert.equal(birthDateFromIdCard('110101199502300033'), '')
  assert.equal(birthDateFromIdCard('110101950228003'), '')
  assert.equal(normalizeYearMonthText('2019'), '2019')
  assert.equal(normalizeYearMonthText(' 2019-3 '), '201903')
  assert.deepEqual(parseEducationCell('数学'), { 专业: '数学' })
  assert.deepEqual(parseWorkHistoryLine('201009至201507 红星小学 教师'), {
    开始时间: '201009',
    结束时间: '201507',
    工作单位: '红星小学',
    职务岗位: '教师',
    说明: '201009至201507 红星小学 教师',
  })
})

import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { utils, write } from '@e965/xlsx'
import { openBusiness } from '../../../../tests/support/business.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import { salarySheets } from '../../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import { findTaxLeftOut } from '../../../shared/payroll/sources/tax-lines.ts'
import { setNow } from '../../app/clock.ts'
import { parseSocialSecurityWorkbook } from './declaration.ts'
import { assertIntegratedTablesMatchPeriod, inspectMonthlyPayrollSourcePeriods } from './periods.ts'
import { parseYearMonthCell } from './row-periods.ts'
import { parseSalaryWorkbook, parseSalaryWorkbookToPay } from './salary-workbook.ts'
import { parseTaxWorkbook } from './tax-file.ts'

const business = await openBusiness()
after(() => business.close())
setNow(new Date(2025, 2, 10))

let fileCount = 0
function fileOf(bytes: Buffer) {
  const file = path.join(business.root, `${++fileCount}.xlsx`)
  writeFileSync(file, bytes)
  return file
}
const workbook = (sheets: Record<string, Cell[][]>) => fileOf(workbookBytes(sheets))
const declaration = (...rows: Cell[][]) =>
  workbook({
    汇总: [['征收品目', '征收项目', '费款所属期起', '费款所属期止', '应补（退）费额(元)'], ...rows],
  })
const taxFile = (...rows: Cell[][]) =>
  workbook({ 税款: [['姓名', '证件号码', '税款所属期', '应补(退)税额'], ...rows] })
const shown = (v: number, z: string): Cell => ({ t: 'n', v, z })
const BROKEN_REFERENCE: Cell = { t: 'e', v: 0x17 }

test('the salary workbook gives its people and the lowest total row', async () => {
  const { 公办在职, 遗补 } = salarySheets(inventSchool())
  const person = 公办在职[3]
  person.splice(5, 3, shown(1234.5, '"¥"#,##0.00'), shown(1500.4, '0'), shown(-300, '0.00;(0.00)'))
  person[12] = shown(-20, '0.00;[Red]0.00')
  person[15] = '1,000.25'
  person[17] = '无'
  公办在职.splice(4, 0, person.with(4, '一组合计'), person.with(2, '99999919900101001'))
  公办在职[6][4] = '合 计'
  遗补[4][16] = 0
  遗补[4][0] = 7

  const parsed = await parseSalaryWorkbook(workbook({ 公办在职, 遗属补助: 遗补 }))
  const [{ values, ...identity }, ...others] = parsed.activePeople
  assert.deepEqual(others, [])
  assert.partialDeepStrictEqual(identity, { name: '王文华', rowNumber: 4 })
  assert.partialDeepStrictEqual(values, {
    岗位工资: 1234.5,
    薪级工资: 1500,
    基本补发: -300,
    绩效补发: -20,
    其他一: 1400.25,
    交通费: 0,
    实发合计: 4385,
  })
  assert.partialDeepStrictEqual(parsed.active, { 人数: 1, 岗位工资: 2000, 五险一金: 1325 })
  assert.deepEqual(parsed.survivor, { 人数: 7, 遗属补助: 800, 补发数: 0, 合计: 800 })
  assert.equal(parsed.survivorPeople[0].values.实发合计, 800)
})

test('a salary workbook that gives no sure amounts is refused', async () => {
  const { 公办在职, 遗补 } = salarySheets(inventSchool())
  const withCell = (row: number, column: number, cell: Cell) =>
    workbook({ 公办在职: 公办在职.with(row, 公办在职[row].with(column, cell)) })
  const cases: [string, RegExp][] = [
    [workbook({ 遗补 }), /工资表缺少“公办在职”工作表/],
    [workbook({ 公办在职: 公办在职.slice(0, 4) }), /公办在职表未找到“合计”行/],
    [workbook({ 公办在职, 遗补: 遗补.slice(0, 4) }), /遗补表未找到“合计”行/],
    [withCell(3, 7, BROKEN_REFERENCE), /“公办在职”的 H4 单元格是公式错误 #REF!/],
    [withCell(4, 28, { t: 'n', f: 'AC4' }), /AC5 单元格的公式没有保存计算结果/],
    [fileOf(workbookBytes({ 公办在职 }).subarray(0, 2000)), /损坏/],
  ]
  for (const [file, message] of cases) await assert.rejects(parseSalaryWorkbook(file), message)
})

test('a salary workbook with a column out of place, or a survivor without a total, is not paid', async () => {
  const { 公办在职, 遗补 } = salarySheets(inventSchool())
  const groups = [...Array<null>(19).fill(null), '五险一金', null, null, null, null]
  const inserted = (rows: Cell[][], column: number) =>
    rows.map((row) => row.toSpliced(column, 0, null))
  const [title, unit, ...table] = 公办在职
  const exchange = (row: Cell[]) => row.with(5, row[6]).with(6, row[5])
  const ownTotals = table[0]
    .with(8, '应发工资')
    .with(18, '应发合计')
    .with(25, '补扣工资')
    .with(26, '其他扣款')
  const exchanged = [title, unit, ...table.map(exchange)]
  const inYuan = table[0].map((header) => header && `${header}\n(元)`)
  const refused: [Record<string, Cell[][]>, RegExp][] = [
    [
      { 公办在职: exchanged },
      /“公办在职”.*“薪级工资”在 F 列，应在 G 列；“岗位工资”在 G 列，应在 F 列/,
    ],
    [
      { 公办在职: exchanged.with(2, exchange(inYuan)) },
      /“公办在职”.*“薪级工资”在 F 列，应在 G 列；“岗位工资”在 G 列，应在 F 列/,
    ],
    [
      { 公办在职: inserted(公办在职, 1) },
      /“岗位工资”在 G 列，应在 F 列；.*等 24 列\n每一列都按固定的位置读取。请删去多出的空列/,
    ],
    [
      { 公办在职: 公办在职.with(2, ownTotals) },
      /如果“公办在职”的 S 列其实就是“应发工资”、AA 列其实就是“补扣工资”，.*请把表头改成这些名称；否则请删去/,
    ],
    [{ 公办在职, 遗补: inserted(遗补, 10) }, /“遗补”.*“遗属补助”在 S 列，应在 R 列/],
    [
      { 公办在职, 遗补: inserted(遗补, 20) },
      /张.+（第 4 行，800.00 元）.*AC 列的“合计”.*请补上合计；.*请清空/,
    ],
  ]
  for (const [sheets, reason] of refused)
    await assert.rejects(parseSalaryWorkbookToPay(workbook(sheets)), reason)
  // Printing reads it as it stands, and one header alone may have another sense.
  await parseSalaryWorkbook(workbook({ 公办在职: exchanged }))
  const renamed = 公办在职.with(2, 公办在职[2].with(12, '补扣工资').with(26, '其他扣款'))
  await parseSalaryWorkbookToPay(workbook({ 公办在职: renamed.toSpliced(2, 0, groups), 遗补 }))
  const asAdvised = ownTotals.with(18, '应发工资').with(26, '补扣工资')
  await parseSalaryWorkbookToPay(workbook({ 公办在职: 公办在职.with(2, asAdvised) }))
  // The employer's share follows.
  const ownNames = 公办在职[2].with(19, '养老保险8%').with(20, '职业年金4%')
  const shares = [...ownNames, '养老保险', '职业年金']
  await parseSalaryWorkbookToPay(workbook({ 公办在职: 公办在职.with(2, shares) }))
})

test('rows keep their sheet numbers and merged periods where the data begins at C4', async () => {
  const sheet = utils.sheet_add_aoa(
    {},
    [
      ['姓名', '证件号码', '所得期间', '本期应补（退）税额'],
      ['甲', ' 99999919900101001x', '2025年2月', 0.1],
      ['乙', null, null, 0.2],
      ['丙', '1', '202502', null],
      ['丁', '2', null, shown(-5, '0;(0)')],
      ['合 计：', null, null, -4.7],
    ],
    { origin: 'C4' },
  )
  Object.assign(sheet, { '!ref': 'C4:F9', '!merges': [utils.decode_range('E5:E6')] })
  const file = fileOf(write(utils.book_new(sheet), { type: 'buffer' }))
  const rows = [
    { idCard: '99999919900101001X', name: '甲', taxAmount: 0.1, rowNumber: 5 },
    { idCard: '', name: '乙', taxAmount: 0.2, rowNumber: 6 },
    { idCard: '2', name: '丁', taxAmount: -5, rowNumber: 8 },
  ]
  assert.deepEqual(await parseTaxWorkbook(file), {
    totalTax: -4.7,
    rows,
    incomeItems: [],
    furtherLists: [],
    missingIdCards: [rows[1]],
    invalidPeriodRows: [rows[2]],
    periods: [{ startMonth: '2025-02', endMonth: '2025-02', rowCount: 2 }],
  })
})

test('different kinds of income of one person add up, and nobody is left out by another list', async () => {
  const header = ['姓名', '证件号码', '所得项目', '税款所属期', '应补(退)税额']
  const line = (name: string, item: string, tax: Cell, month = 202502) => [
    name,
    name,
    item,
    month,
    tax,
  ]
  const parse = (rows: Cell[][], sheets: Record<string, Cell[][]> = {}) =>
    parseTaxWorkbook(workbook({ 清单: [header, ...rows], ...sheets }))
  const salary = line('1', '正常工资薪金', 12.34)
  const bonus = line('1', '全年一次性奖金收入', 900)
  const taxes = async (...rows: Cell[][]) =>
    (await parse(rows)).rows.map(({ taxAmount }) => taxAmount)
  assert.deepEqual(await taxes(salary, line('2', '正常工资薪金', 1), bonus), [912.34, 1])
  // Refused further on, as one of them may be a slip.
  assert.deepEqual(await taxes(salary, line('1', '工资、薪金所得', 12.34)), [12.34, 12.34])
  assert.deepEqual(await taxes(salary, line('1', '一般劳务报酬所得', 80)), [12.34, 80])
  assert.deepEqual(
    await taxes(line('1', '正常工资薪金', '—'), line('2', '正常工资薪金', '无')),
    [0, 0],
  )
  await assert.rejects(
    parse([line('1', '正常工资薪金', '12.34元')]),
    /第2行税额“12.34元”不是有效金额/,
  )

  const others: [second: Cell[][], refusal?: RegExp][] = [
    [[header, bonus], /1 的“全年一次性奖金”个税在个税文件的工作表“奖金”里，不在/],
    [[header, line('2', '正常工资薪金', 5)], /2 的“工资薪金”个税在/],
    [[header, line('2', '正常工资薪金', -5), line('1', '全年一次性奖金收入', -5)]],
    [[header, line('1', '正常工资薪金所得', 10)]],
    [[header, line('1', '全年一次性奖金收入', 900, 202501)]],
    [[header, line('3', '全年一次性奖金收入', 900)]],
    [[header, line('1', '稿酬所得', 900)]],
    [[header.with(2, '备注'), bonus]],
  ]
  for (const [second, refusal] of others) {
    const tax = await parse([salary], { 奖金: second })
    const leftOut = findTaxLeftOut(tax, tax.furtherLists, ['1', '2'], '2025-02')
    if (refusal) assert.match(leftOut ?? '', refusal)
    else assert.equal(leftOut, undefined)
  }
})

test('the month of a cell', () => {
  const march = ['2024 年 3 月', '2024-3', '2024/03/31', '202403', '20240331', 45_382]
  for (const cell of [...march, new Date(2024, 2, 1)])
    assert.equal(parseYearMonthCell(cell), '2024-03')
  for (const cell of ['1899-12', '2024-13', '2024031', '', null, Number.NaN])
    assert.equal(parseYearMonthCell(cell), undefined)
})

test('a back payment beside the month is named but not summed', async () => {
  const file = declaration(
    ['失业保险(个人缴纳)', '失业保险费', '2025-03-01', '2025-03-31', '1,234.50'],
    ['工伤保险', '工伤保险费', '2025-01-01', '2025-01-31', 10],
    [null, null, null, null, 1244.5],
  )
  assert.partialDeepStrictEqual(await parseSocialSecurityWorkbook(file, '2025-03'), {
    byItem: { '失业保险(个人缴纳) 失业保险费': 1234.5 },
    rowCount: 1,
  })
  assert.equal((await parseSocialSecurityWorkbook(file)).rowCount, 2)
  const input = {
    socialSecurityWorkbookPath: file,
    taxWorkbookPath: taxFile(['甲', '1', 202502, 0]),
  }
  assert.deepEqual(await inspectMonthlyPayrollSourcePeriods(input), {
    socialSecurity: {
      periods: ['2025年1月', '2025年3月'],
      message: '已检测到社保所属期：包含2025年3月，另含补缴/调整所属期 2025年1月',
    },
    tax: {
      periods: ['2025年2月'],
      message: '已检测到个税所属期：2025年2月（本月应申报2025年2月个税）',
    },
    warnings: [],
  })
})

test('files that do not belong to the month are refused with the reason', async () => {
  const social = (...cells: Cell[]) => ({
    socialSecurityWorkbookPath: declaration(['失业保险', null, ...cells]),
  })
  const tax = (...rows: Cell[][]) => ({ taxWorkbookPath: taxFile(...rows) })
  const cases: [object, string][] = [
    [{ year: 2025, month: 2 }, '工资报账只能处理当月业务，请切回2025年3月。'],
    [
      social(202501, 202503, 1),
      '社保第2行「失业保险」跨期2025-01至2025-03，无法单独分离2025-03金额',
    ],
    [social(202503, null, 1), '社保第2行「失业保险」缺少有效所属期，无法确认是否属于2025-03'],
    [social(202503, 202503, null), '社保第2行「失业保险」本期金额无效'],
    [social(202501, 202502, 1), '必须包含2025年3月。当前检测到：2025年1月至2025年2月，请更换'],
    [{ socialSecurityWorkbookPath: declaration() }, '社保文件未识别到'],
    [tax(['甲', '1', null, 1], [null, null, null, 1]), '税款所属期：第2行（甲）、第3行。'],
    [tax(['甲', '1', 202502, null]), '个税文件未识别到'],
    [tax(['甲', '1', 202502, BROKEN_REFERENCE]), '“税款”的 D2 单元格是公式错误'],
    [
      tax(['甲', '1', 202502, 1], ['乙', '2', 202501, 1]),
      '应为2025年2月（2025年3月申报上月个税）。当前检测到：2025年1月、2025年2月',
    ],
  ]
  await Promise.all(
    cases.map(([input, text]) =>
      assert.rejects(inspectMonthlyPayrollSourcePeriods(input), ({ message }: Error) =>
        message.includes(text),
      ),
    ),
  )
})

test('the salary tables must stand in the month', () => {
  const { db } = business
  const { period } = storeSchool(db)
  assertIntegratedTablesMatchPeriod(db, period)
  db.run('UPDATE 退休工资 SET 月份 = 2')
  assert.throws(() => assertIntegratedTablesMatchPeriod(db, period), /退休工资2025年2月1行/)
  db.run('UPDATE 其他工资 SET 月份 = NULL')
  assert.throws(() => assertIntegratedTablesMatchPeriod(db, period), /不能生成报账：其他工资1行/)
})

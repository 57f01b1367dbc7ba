import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sampleFigures } from '../../../../../tests/support/payroll-runs.ts'
import { buildReimbursementVoucherSheet } from '../../../../shared/payroll/outputs/reimbursement-vouchers.ts'
import type { ReportRow, ReportSheet } from '../../../../shared/payroll/outputs/report.ts'
import { defaultVoucherPrintProfile } from '../../../../shared/print/profiles.ts'
import { buildExtraPrintSheets, normalizeReportSheet, reportTabs } from './report-sheets.ts'
import { sheetCellText, visibleCells } from './sheet-layout.ts'
import { formatAccountingVoucherCell, salaryAttachmentPages, voucherFields } from './vouchers.ts'

const sheet = (name: string, rows: ReportRow[] = []): ReportSheet => ({ name, columns: [], rows })
/**
 * Relies on the order of the built sheet: the insurance voucher is its first row and the salary
 * voucher its second.
 */
const [insuranceVoucher, salaryVoucher] = buildReimbursementVoucherSheet(sampleFigures()).rows
/**
 * Printable ASCII counts as half a type size and other characters as a whole one: 合计-5 is 4 − 2/2
 * = 3 wide.
 */
const lineWidth = (line: string) => line.length - (line.match(/[ -~]/g)?.length ?? 0) / 2

/**
 * Gives undefined for an empty box too, since `voucherFields` drops boxes without text.
 */
function fieldOf(label: string, row: ReportRow, pages?: number) {
  const fields = voucherFields(row, defaultVoucherPrintProfile('salary'), pages, lineWidth)
  return fields.find((field) => field.label === label)
}

test('a plain sheet gives two decimals to amounts, and to no other number', () => {
  // The column title decides, not the value: 30101 under a code stays bare, while 245287 under *金额
  // is grouped. The empty text under 岗位工资 is no number and stays empty.
  const row = [2025, 3, 30101, -48.7, 245287, '']
  const columns = ['业务年度', '月份', '*部门经济科目代码', '绩效工资', '*金额', '岗位工资']
  assert.deepEqual(
    row.map((_, column) => sheetCellText({ ...sheet('补发工资'), columns }, row, column)),
    ['2025', '3', '30101', '-48.70', '245,287.00', ''],
  )
})

test('salary tabs stand before 退休房补, also where an old report calls it 退休工资', () => {
  const sheets = ['工退遗汇总', '公办在职', '退休工资', '凭证'].map((name) =>
    normalizeReportSheet(sheet(name, [[`3月${name}`]])),
  )
  // Four sheets give six tabs: 其他工资 has no sheet here and comes from the mode.
  assert.deepEqual(reportTabs(sheets, 'integrated'), [
    '工资汇总',
    '在职工资',
    '退休工资',
    '其他工资',
    '退休房补',
    '凭证',
  ])
  assert.deepEqual(reportTabs([sheet('凭证')], 'salary-workbook'), ['凭证', '公办在职', '遗属补助'])
  assert.deepEqual(sheets[0].rows, [['3月工资汇总']])
})

test('自动生成 is printed as two halves, and an empty sheet not at all', () => {
  // The twelve letters show where the columns are cut: A to D go left, F to L go right, and E is
  // in neither half. 五险一金 has no rows and so yields no sheet.
  const sheets = [sheet('五险一金'), sheet('自动生成', Array(19).fill([...'ABCDEFGHIJKL']))]
  const halves = buildExtraPrintSheets(sheets, ['自动生成', '五险一金'])
  assert.deepEqual(
    halves.map(({ rows }) => [rows.length, rows[0].join('')]),
    [
      [13, 'ABCD'],
      [19, 'FGHIJKL'],
    ],
  )
})

test('a merged range is one cell', () => {
  const merged = { ...sheet('表', Array(2).fill([1, 2, 3])), merges: ['A1:B2'] }
  assert.deepEqual(visibleCells(merged, 0)[0], { column: 0, rowspan: 2, colspan: 2 })
  assert.deepEqual(visibleCells(merged, 1), [{ column: 2, rowspan: 1, colspan: 1 }])
})

test('each kind of voucher declares its attached pages', () => {
  const items = Object.entries({ 工资表: 5, 遗补: 1, 退休房补: 2, 其他: 4 }).map(
    ([label, pages]) => ({ label, sheetName: label, pages }),
  )
  // 5 + 1 + 2 = 8: 其他 with its 4 pages counts only in integrated mode, which takes every item.
  assert.equal(salaryAttachmentPages('salary-workbook', { items, totalPages: 12 }), 8)
  assert.equal(salaryAttachmentPages('integrated', { items, totalPages: 12 }), 12)
  // The appended 9 lands in cell 14, where a stored count is looked for. 校聘工资 also contains 工资, so
  // it gets 2 only because 校聘 is tested first.
  const rows = [
    salaryVoucher,
    insuranceVoucher,
    [...insuranceVoucher, 9],
    salaryVoucher.with(0, '校聘工资'),
  ]
  assert.deepEqual(
    rows.map((row) => fieldOf('附件页数', row, 8)?.text),
    ['8', '7', '9', '2'],
  )
  assert.equal(fieldOf('附件页数', salaryVoucher), undefined)
  // Three digits in the 4.66 mm that are left of the paper.
  assert.equal(fieldOf('附件页数', salaryVoucher, 124)?.sizePt.toFixed(1), '8.8')

  // Column 8 holds the page count. Once pages are measured, voucher 1 shows them and voucher 3 the
  // fixed insurance count, while voucher 2 keeps its stored 4.
  const cells = (pages?: number) =>
    [1, 2, 3].map((number) =>
      formatAccountingVoucherCell(['', '', number, '', '', 0, 0, '', 4], 8, pages),
    )
  assert.deepEqual(
    [cells(12), cells()],
    [
      ['12', '4', '7'],
      ['4', '4', '4'],
    ],
  )
})

test('only a salary voucher’s purpose names the tax and sets its amounts apart', () => {
  const purposeOn = (row: ReportRow) =>
    fieldOf('用途', row.with(8, '五险一金12,345.00\n\n合计-5'))?.text
  assert.equal(purposeOn(salaryVoucher), '五险一金、个税 12,345.00\n合计 -5')
  assert.equal(purposeOn(insuranceVoucher), '五险一金12,345.00\n合计-5')
})

test('the capitals of a long amount end before the figure', () => {
  const words = '壹佰玖拾贰万陆仟捌佰肆拾壹元贰角叁分'
  const box = fieldOf('报销金额', salaryVoucher.with(9, words))
  // Eighteen characters at 13.2 pt would take about 84 mm, but there are 78.5 mm before the
  // figure, so the type must shrink to about 12.2 pt.
  assert.ok(box && (box.sizePt * words.length * 25.4) / 72 < 144.65 - 66.15)
  assert.equal(fieldOf('报销金额', salaryVoucher.with(9, '壹元整'))?.sizePt.toFixed(1), '13.2')
})

test('fourteen long lines of purpose lie whole on the paper', () => {
  const line = '养老保险费（单位）123456.78'
  const box = fieldOf('用途', insuranceVoucher.with(8, Array(14).fill(line).join('\n')))
  // Every line ends in a digit, so above 6 pt none may be broken. A size over 7 pt therefore means
  // fourteen whole rows, which the two bounds below hold against the 230 by 132 mm paper.
  assert.ok(box && box.sizePt > 7)
  const sizeMm = (box.sizePt * 25.4) / 72
  assert.ok(box.left + lineWidth(line) * sizeMm <= 230)
  assert.ok(box.top + 14 * box.lineHeight * sizeMm <= 132)
})

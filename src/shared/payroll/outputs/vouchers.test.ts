/*
 * Checks what is built from one month's figures: the salary and insurance vouchers, their printed
 * form, and the list of insurance payments with its warnings. Many tests take sampleFigures, alter
 * a few fields and compare rows picked by position, so a line inserted into a voucher shifts the
 * indexes used here. The amounts hang together: the 3545 of insurance and tax has to come out of
 * the voucher, of its printed form and of the payments added up. withSchoolHired adds a second
 * group of staff to the same figures, and balancesOf reduces a sheet to its totals.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sampleFigures } from '../../../../tests/support/payroll-runs.ts'
import type { UnitSettings } from '../../app/settings.ts'
import { roundMoney, sumMoney } from '../../money.ts'
import type { SalaryTableAggregates } from '../month/salary-summary.ts'
import type { ParsedTaxFile } from '../sources/sources.ts'
import {
  buildInsurancePaymentSheet,
  describeMissingPayees,
  explainOtherPayees,
  mergeInsurancePaymentRows,
} from './insurance-payments.ts'
import { computeMonthFigures } from './month-figures.ts'
import { buildReimbursementVoucherSheet } from './reimbursement-vouchers.ts'
import type { ReportRow } from './report.ts'
import { buildPayrollSummarySheet } from './summary-sheets.ts'
import type { VoucherSheetInput } from './voucher-figures.ts'
import { buildVoucherSheet } from './voucher-sheet.ts'

/** Debit and credit of the salary and of the insurance voucher, financial and budget side apart. */
function balancesOf(rows: ReportRow[]) {
  // The key joins the voucher number with whether the account code begins with 6 or 7, so 2307 and
  // 7201010101 fall on different sides. The map keeps the order in which the sides first appear,
  // and the expected pairs rely on that.
  const sides = Map.groupBy(rows, (row) => `${row[2]}${/^[67]/.test(String(row[3]))}`)
  return [...sides.values()].map((lines) =>
    [5, 6].map((column) => sumMoney(lines.map((line) => Number(line[column])))),
  )
}

/**
 * Keyed by column number. Only empty strings are dropped: a debit or credit of 0 stays and is
 * compared.
 */
const filledCellsOf = (row: ReportRow) =>
  Object.fromEntries([...row.entries()].filter(([, cell]) => cell !== ''))

/**
 * The totals by item include the school-hired share, so 480.1 less 80.1 leaves 400 for the regular
 * staff. The other totals have to follow: employer 70 + 2.2 = 72.2, tax 15 + 3 = 18, and the
 * voucher 3545 + 80.1 + 72.2 + 3 = 3700.3. Change one and the rest must change with it.
 */
function withSchoolHired(): VoucherSheetInput {
  const figures = sampleFigures()
  const regularByItem = figures.socialSecurity?.byItem ?? {}
  const byItem = { '养老保险（个人）': 80.1, '医疗保险（单位）': 70, '工伤保险（单位）': 2.2 }
  return {
    ...figures,
    unit: {
      ...figures.unit,
      schoolHireUnitName: '澄阜县实验小学',
      schoolHireBudgetProjectCode: '0907',
    },
    socialSecurity: {
      byItem: {
        ...regularByItem,
        '养老保险（个人）': 480.1,
        '医疗保险（单位）': 420,
        工伤保险: 12.2,
      },
      schoolHire: { regularByItem, byItem, personal: 80.1, employer: 72.2, tax: 3 },
    },
    insuranceTax: 18,
    insuranceVoucherTotal: 3700.3,
  }
}

test('both vouchers of the sample month balance, with every cell in its column', () => {
  const { columns, rows } = buildVoucherSheet(sampleFigures())
  assert.deepEqual([columns.length, rows.length], [51, 22 + 26])
  // The financial side of the salary carries the gross 6710, the budget side what is left after
  // 1340 of deductions, 5370.
  assert.deepEqual(balancesOf(rows), [
    [6710, 6710],
    [5370, 5370],
    [3545, 3545],
    [3545, 3545],
  ])
  assert.deepEqual(filledCellsOf(rows[11]), {
    0: '2025-03-31',
    1: '记账',
    2: '1',
    3: '2307',
    4: '其他应付款',
    5: 0,
    6: 15,
    7: '代扣个人所得税',
    8: 14,
    10: '代扣个人所得税',
    11: 994,
    12: '扣个人所得税',
  })
  // The comparison is strict about types: the insurance codes are text, the one for the tax is a
  // number.
  assert.deepEqual(
    rows.slice(6, 12).map((row) => [row[7], row[11]]),
    [
      ['代扣养老保险', '999'],
      ['代扣职业年金', '998'],
      ['代扣医疗保险', '997'],
      ['代扣失业保险', '997'],
      ['代扣住房公积金', '996'],
      ['代扣个人所得税', 994],
    ],
  )
  // The salary voucher fills rows 0 to 21, so this is the 22nd line of the insurance voucher.
  assert.deepEqual(filledCellsOf(rows[43]), {
    0: '2025-03-31',
    1: '记账',
    2: '3',
    3: '7201010101',
    4: '财政拨款支出',
    5: 35,
    6: 0,
    7: '工伤失业(单位)',
    8: 7,
    10: '工伤失业(单位)',
    13: '440101210000000001',
    14: '人员支出',
    17: '2050202',
    18: '小学教育',
    25: '111',
    26: '一般公共预算资金',
    37: '0',
    38: '无差异',
    49: '30112',
    50: '其他社会保障缴费',
  })
})

test('amounts of an unformatted workbook are booked in whole cents that balance', () => {
  // Rounded one by one, the pay items make 5710.00, a cent less than the gross of 5710.01. The
  // deductions round to 756.50, and 5710.01 less 756.50 is 4953.51, which is the net pay with its
  // half cent rounded up.
  const active = {
    ...{ 应发基础工资: 3500.004, 教龄津贴: 10.004, 乡镇补贴: 300.004, 边远乡镇补贴: 100 },
    ...{ 住房补贴: 300, 基础性绩效: 1500, 交通补贴: 0, 应发工资合计: 5710.012, 个税: 15 },
    ...{ 养老保险: 76.259, 职业年金: 30.124, 医保大病统筹: 10.124, 失业保险: 25, 住房公积金: 600 },
    // Half a cent, which is rounded before it is taken off.
    实发工资合计: 4953.505,
  }
  const { unit, today } = sampleFigures()
  const figures = computeMonthFigures({
    ...{ unit, today, retiredHousing: { count: 0, housing: 0, payable: 0, actualPay: 0 } },
    workbook: { active, survivor: { 合计: 800.004 }, activePeople: [], survivorPeople: [] },
    tax: { totalTax: 15 } as ParsedTaxFile,
    tables: { active: {} } as SalaryTableAggregates,
  })
  const { rows } = buildVoucherSheet(figures)
  for (const [debit, credit] of balancesOf(rows)) assert.equal(debit, credit)
  // An amount in whole cents is unchanged by rounding, so equality shows that no fraction was left
  // in a cell.
  for (const amount of rows.flatMap((row) => [Number(row[5]), Number(row[6])]))
    assert.equal(amount, roundMoney(amount))
  // Both allowances stand in one column, so that the items come to the gross pay.
  const [spent] = buildPayrollSummarySheet(figures).rows.slice(4)
  assert.equal(sumMoney([1, 2, 3, 4, 5, 6].map((column) => Number(spent[column]))), 5710.01)
})

test('arrears get lines of their own only where there are some', () => {
  const sample = sampleFigures()
  // Arrears of 50.5 raise the deductions from 1340 to 1390.5 and lower the net pay from 5370 to
  // 5319.5. The gross stays at 6710.
  const figures = {
    ...sample,
    active: { ...sample.active, 保险补缴: 50.5, 保险补缴养老: 50.5 },
    salaryVoucherInsurance: 1390.5,
    basicActual: 2109.5,
    actualPay: 5319.5,
  }
  const { rows } = buildVoucherSheet(figures, { includeInsuranceVoucher: false })
  // One line more than the 22 of the sample, directly after the six usual deductions and with the
  // same code as the pension.
  assert.deepEqual([rows.length, rows[12][7], rows[12][11]], [23, '代扣保险补缴（养老）', '999'])
  assert.deepEqual(balancesOf(rows), [
    [6710, 6710],
    [5319.5, 5319.5],
  ])
  assert.match(
    String(buildReimbursementVoucherSheet(figures).rows[1][8]),
    /个税1340\n保险补缴50.50\n合计6710$/,
  )
})

test('the school-hired share is booked and paid apart, and only by the designated unit', () => {
  const figures = withSchoolHired()
  const { rows } = buildVoucherSheet(figures, { includeSalaryVoucher: false })
  assert.deepEqual(balancesOf(rows), [
    [3700.3, 3700.3],
    [3700.3, 3700.3],
  ])
  // The regular staff keep the amounts of the sample, tax 15 and total 3545, and the remaining
  // 155.3 follows on lines with a project code of its own.
  assert.deepEqual(
    [rows[11][5], rows[12][6], rows[26][11], rows[30][13]],
    [15, 3545, '001031', '0907'],
  )
  // The first eight payments are the regular contributions. After the regular tax come the
  // school-hired ones under class 30199, together 155.3.
  assert.deepEqual(
    buildInsurancePaymentSheet(figures)
      .rows.slice(8)
      .map((row) => [row[2], row[4], row[5]]),
    [
      ['30101', '实验小学3月份在职个人所得税（个人）', 15],
      ['30199', '实验小学3月份校聘养老保险（个人）', 80.1],
      ['30199', '实验小学3月份校聘医保等四险单位', 72.2],
      ['30199', '实验小学3月份校聘个人所得税（个人）', 3],
    ],
  )
  // Comes last because it changes the figures used above. School-hired amounts without a
  // designated unit are refused, not booked with the rest.
  figures.unit.schoolHireUnitName = ''
  assert.throws(() => buildVoucherSheet(figures), /缺少经确认的校聘保险/)
})

test('the printed vouchers list what they add up from', () => {
  const [insurance, salary] = buildReimbursementVoucherSheet(sampleFigures()).rows
  // Nothing is withheld from the insurance voucher, so the withheld amount and its wording stay
  // blank and the full 3545 is paid.
  assert.deepEqual([...insurance.slice(2, 5), insurance[13]], [3545, '', 3545, ''])
  // The s flag lets the gap span several lines, while the anchors still mean the whole text, so
  // the total has to be the last line.
  assert.match(
    String(insurance[8]),
    /^职业年金（单位）400\n.*公积金（单位）600\n个税15\n合计3545$/s,
  )
  // The basic pay is listed net, 3500 less 1340 = 2160, and the deductions follow as an item of
  // their own, so that the lines add up to 6710.
  assert.deepEqual(salary, [
    'C1工资遗补房补',
    '澄阜县实验小学',
    6710,
    1340,
    5370,
    '440101',
    '',
    '转账支票',
    '退休房补200\n遗属补助800\n基本工资2160\n基础性绩效1500\n农村教师补贴400\n教龄津贴10\n住房补贴300\n五险一金、个税1340\n合计6710',
    '陆仟柒佰壹拾元整',
    2025,
    3,
    10,
    '壹仟叁佰肆拾元整',
  ])
  assert.equal(
    buildReimbursementVoucherSheet({ ...sampleFigures(), socialSecurity: undefined }).rows.length,
    1,
  )
})

test('payments of one class and payee are merged', () => {
  const figures = sampleFigures()
  Object.assign(figures.unit, {
    taxPayeeSameAsSocial: false,
    taxPayeeName: '金库',
    taxPayeeAccount: '007',
  })
  const { rows } = buildInsurancePaymentSheet(figures)
  // Pension 400 and annuity 200 become one payment of 600. The 125 for medical and unemployment
  // insurance has the same class and account but stays a line apart.
  assert.deepEqual(
    rows.map(
      (row) => `${row[2]} ${String(row[4]).replace('实验小学3月份在职', '')} ${row[5]} ${row[8]}`,
    ),
    [
      '30101 养老保险、职业年金（个人） 600 6200000000000101',
      '30108 养老保险（单位） 800 6200000000000101',
      '30109 职业年金（单位） 400 6200000000000101',
      '30101 医保、失业保险（个人） 125 6200000000000101',
      '30110 医保、生育保险（单位） 370 6200000000000101',
      '30112 失业保险、工伤保险（单位） 35 6200000000000101',
      '30101 住房公积金（个人） 600 6200000000000202',
      '30113 住房公积金（单位） 600 6200000000000202',
      '30101 个人所得税（个人） 15 007',
    ],
  )
  assert.deepEqual(rows[8].slice(6), ['金库', '澄阜农商银行城关支行', '007', '', '', '', '是'])
})

test('payments without a complete account are named', () => {
  const figures = sampleFigures()
  assert.deepEqual(describeMissingPayees(buildInsurancePaymentSheet(figures).rows), [])
  figures.unit.housingPayeeBank = ''
  const [warning] = describeMissingPayees(buildInsurancePaymentSheet(figures).rows)
  // Both housing fund payments lack the bank, yet the name stands once and without the part in
  // brackets.
  assert.match(warning, /：实验小学3月份在职住房公积金。/)
})

/**
 * The last element is what the remark has to name, absent where no remark is due. Spaces and
 * full-width digits do not make another account.
 */
const changes: [what: string, unit: Partial<UnitSettings>, named?: string][] = [
  ['blanks and wide signs', { socialPayeeAccount: ' 6200 0000 ００００ 0101' }],
  ['the bank of the housing fund', { housingPayeeBank: '澄阜农商银行' }, '在职住房公积金'],
  [
    'the tax account alone',
    { taxPayeeSameAsSocial: false, taxPayeeAccount: '007' },
    '在职个人所得税；实验小学3月份校聘个人所得税',
  ],
]
for (const [what, change, named] of changes)
  test(`after a change of ${what}, ${named ?? 'no payment'} has another payee`, () => {
    const figures = withSchoolHired()
    const { rows } = buildInsurancePaymentSheet(figures)
    // The rows were built with the old settings and are held against the changed ones. The pattern
    // cuts off the first school and month prefix only, which is why the second name in the tax
    // case still has it.
    const remark = explainOtherPayees(rows, { ...figures.unit, ...change }, false)
    assert.equal(remark?.match(/：实验小学3月份(.*?)。/)?.[1], named)
  })

test('a refund is not merged with a payment, and a fraction of a cent is refused', () => {
  // Class and payee are blank in both rows, so only the sign of the amount can keep them apart.
  const row = (item: string, amount: number) => ['', '', '', '', `3月份${item}`, amount]
  assert.equal(
    mergeInsurancePaymentRows([row('医保单位', 5), row('生育保险', -5)], '3月份').length,
    2,
  )
  assert.throws(() => mergeInsurancePaymentRows([row('医保单位', 5.001)], '3月份'), /不能汇总/)
})

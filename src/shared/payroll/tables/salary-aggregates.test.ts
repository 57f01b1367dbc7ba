/*
 * Checks how the salary tables turn into people, totals, back-pay rows and confirmed arrears. Most
 * tests read one shared 在职工资 table and one shared entry, so a change to either shifts the expected
 * figures of several tests. The classification texts are built from that same entry with single
 * fields replaced, so that a failing case differs from a valid text only in what it is about.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ID_CARDS, rowOf, tableOf } from '../../../../tests/support/salary-tables.ts'
import { selectConfirmedInsuranceArrears } from './insurance-arrears.ts'
import { activeBackpayRowsOf, retiredBackpayRowsOf } from './local-backpay.ts'
import {
  activeAggregatesOf,
  actualPayByBatchOf,
  retiredHousingTotalsOf,
  salaryTableTotalsOf,
} from './salary-aggregates.ts'
import { listSalaryTablePeople } from './salary-people.ts'

const MARCH = { year: 2025, month: 3 }
const ENTRY = {
  idCard: ID_CARDS.甲,
  batchCode: '001',
  name: '甲',
  sourceRow: 2,
  amount: 100,
  insurance: { pension: 80, annuity: 20, medical: 0, unemployment: 0 },
}

/**
 * The third row supersedes the first, being newer in the same batch, so 999 must never turn up in
 * a sum. The last row has a blank number and belongs to nobody, which keeps 7777 out as well.
 */
const active = tableOf('在职工资', [
  rowOf('甲', '001', { 岗位工资: 999 }),
  rowOf('甲', '002', { 交通费: 500, 实发合计: 500 }),
  rowOf('甲', '001', { 岗位工资: 3000.1, 补发工资: -200, 补扣工资: 350, 实发合计: 2450.1 }),
  rowOf('乙', '002', { 薪级工资: 1000.2, 实发合计: 1000.2 }),
  rowOf('乙', '003'),
  rowOf('丙', '001', { 证件号码: ' ', 岗位工资: 7777 }),
])

function classification(entry: object = {}, header: object = {}) {
  // Sixty-four hex digits in mixed case, as the check of the hash accepts either case.
  const source = { sourceName: '补缴明细', sourceSha256: 'aB'.repeat(32) }
  const entries = [{ ...ENTRY, ...entry }]
  // The header is spread last, so it can replace the entries too, as the cases with none and with
  // a duplicate do.
  return JSON.stringify({
    version: 1,
    unitName: '本校',
    period: '2025-03',
    ...source,
    entries,
    ...header,
  })
}

test('a person is the newest row of each batch, carried by 001, else by 002', () => {
  // 甲 is carried by the row of 001, yet has the 500 from 002, since amounts are summed over the
  // batches.
  assert.deepEqual(
    listSalaryTablePeople(active).map(({ name, rowId, values }) => [
      name,
      rowId,
      values.岗位工资,
      values.交通费,
      values.月份,
    ]),
    [
      ['甲', 3, 3000.1, 500, 3],
      ['乙', 4, 0, 0, 3],
    ],
  )
})

test('the totals keep confirmed arrears apart from the tax, batch by batch', () => {
  const totalsOf = (batchCode?: string) => {
    const { count, 基本工资, 交通补贴, 应发工资, 个税 } = activeAggregatesOf(
      active,
      [ENTRY],
      batchCode,
    )
    return [count, 基本工资, 交通补贴, 应发工资, 个税]
  }
  // Gross is 4000.3 + 500 - 200 = 4300.3, and the tax is 350 - 100 = 250. The entry belongs to
  // 001, so 002 has neither tax nor arrears. 甲 is counted in both batches, hence 1 and 2 beside 2
  // people in all.
  assert.deepEqual(totalsOf(), [2, 4000.3, 500, 4300.3, 250])
  assert.deepEqual(totalsOf('001'), [1, 3000.1, 0, 2800.1, 250])
  assert.deepEqual(totalsOf('002'), [2, 1000.2, 500, 1500.2, 0])
})

test('net pay by batch reads an empty code and 批次001 as 001', () => {
  const rows = [
    rowOf('甲', '', { 实发合计: 1 }),
    rowOf('乙', '批次001', { 实发合计: 20 }),
    rowOf('丙', '001', { 实发合计: 300 }),
    rowOf('丙', '002', { 实发合计: 4000 }),
  ]
  const totals = actualPayByBatchOf(tableOf('在职工资', rows))
  // The first three rows all fall under 001: 1 + 20 + 300 = 321.
  assert.deepEqual(Object.fromEntries(totals), { '001': 321, '002': 4000 })
})

test("the retirees' totals count whoever is paid and work out totals that have no field", () => {
  const rows = [
    rowOf('甲', '001', { 住房补贴: 200, 补发工资: 30, 其他一: 5, 代扣工资: 10 }),
    rowOf('乙', '001', { 证件号码: '110101500101001', 住房补贴: 100 }),
  ]
  const retired = tableOf('退休工资', rows, ['应发工资小计', '实发合计'])
  // Payable is 200 + 30 + 5 + 100 = 335, and 代扣工资 of 10 leaves 325.
  assert.deepEqual(retiredHousingTotalsOf(retired), {
    count: 2,
    housing: 300,
    payable: 335,
    actualPay: 325,
  })
  assert.equal(salaryTableTotalsOf(retired).住房补贴, 300)
})

test('back pay, tax and arrears each go into their own cell', () => {
  const rows = activeBackpayRowsOf(listSalaryTablePeople(active), [ENTRY], MARCH)
  // 乙 has neither back pay nor deduction and so gets no row.
  assert.deepEqual(
    rows.map((row) => [row[2], row[5], row[7], row[9], row[23]]),
    [['甲', '', -200, -250, -100]],
  )
})

test("a retiree's back pay needs a category, by name or by code", () => {
  const retired = tableOf('退休工资', [
    rowOf('甲', '001', { 工资类别名称: '事业单位退休人员', 工资类别编码: '006', 补发工资: -80 }),
    rowOf('乙', '001', { 补发工资: 50 }),
    rowOf('丙', '001', { 工资类别名称: '行政离休' }),
  ])
  const { rows, warnings } = retiredBackpayRowsOf(listSalaryTablePeople(retired), MARCH)
  // 丙 has a category but no back pay, and appears neither in the rows nor in a warning.
  assert.deepEqual(rows, [[ID_CARDS.甲, 3, '甲', '事业退休', 2025, -80, '', '']])
  assert.match(warnings.join('\n'), /^退休补发：乙 的工资类别无法识别.*\n退休补发：甲 的补发为负数/)
})

test('arrears count once, and only for this unit and month', () => {
  // Row 9 makes these differ from the valid entry, so they would raise a conflict if unit and
  // month did not rule them out first.
  const others = [{ unitName: '别校' }, { period: '2025-02' }].map((header) =>
    classification({ sourceRow: 9 }, header),
  )
  const texts = [classification(), classification(), ...others]
  assert.deepEqual(selectConfirmedInsuranceArrears(texts, '本校', active), [ENTRY])
})

/**
 * Puts the whole amount into one part, so that amount and split still agree and the case reaches
 * the check it is meant for.
 */
const only = (pension: number) => ({
  amount: pension,
  insurance: { ...ENTRY.insurance, pension, annuity: 0 },
})
const unsound: [what: string, texts: string[], RegExp][] = [
  ['no JSON', ['{'], /依据不完整/],
  ['no entries', [classification({}, { entries: [] })], /依据不完整/],
  ['a third decimal', [classification(only(100.005))], /金额不一致：甲/],
  ['parts that do not add up', [classification({ amount: 101 })], /金额不一致：甲/],
  ['a person twice', [classification({}, { entries: [ENTRY, ENTRY] })], /分类重复/],
  ['a batch the person lacks', [classification({ batchCode: '003' })], /甲在本期工资中不存在/],
  ['two that differ', [classification(), classification(only(90))], /甲存在冲突/],
  ['more than 补扣工资 holds', [classification(only(350.01))], /补扣工资不足/],
]
for (const [what, texts, message] of unsound)
  test(`classifications with ${what} stop the month`, () =>
    assert.throws(() => selectConfirmedInsuranceArrears(texts, '本校', active), message))

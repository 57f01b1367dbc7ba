import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PortalRow } from '../fields.ts'
import { normalizeAutoVoucherGenerateRules } from '../rules/generation-rules.ts'
import { buildGroups } from './groups.ts'
import { filterRefundPaymentRows, refundLine } from './refunds.ts'
import { applyVoucherMutations, completeExpenseEco, renderSummary } from './vouchers.ts'

const payment = { pay_amt: 120, payee_acct_no: '62-01', payee_name: '印刷厂', pro_name: '公用经费' }
const refund = { ...payment, pay_amt: '(￥120.00)', payee_acct_no: '6201', use_des: '退款' }
const PAIRED = '已排除支付退款 1 条，对应直接支付 1 条'
const UNMATCHED = '已排除支付退款 1 条，对应直接支付 0 条，未匹配 1 条'

const pairings: [name: string, bills: PortalRow[], left: number, line: string][] = [
  ['its payment', [{ ...payment, pay_amt: 120.004 }, refund], 0, PAIRED],
  ['a cent less', [{ ...payment, pay_amt: 120.01 }, refund], 1, UNMATCHED],
  ['a unit on one side only', [{ ...payment, agency_code: '1' }, refund], 1, UNMATCHED],
  ['only two identities', [payment, refund].map((b) => ({ ...b, pro_name: '' })), 1, UNMATCHED],
  [
    'two payments',
    [payment, { ...payment }, refund],
    2,
    '已排除支付退款 1 条，对应直接支付 0 条，多候选 1 条',
  ],
  [
    'a second refund',
    [payment, refund, { ...refund }],
    0,
    '已排除支付退款 2 条，对应直接支付 1 条，未匹配 1 条',
  ],
  ['no negative amount', [payment, { ...refund, pay_amt: 120 }], 2, ''],
]
for (const [name, rows, left, line] of pairings)
  test(`a refund with ${name}`, () => {
    const { bills, counts } = filterRefundPaymentRows(rows)
    assert.deepEqual([bills.length, refundLine(counts)], [left, line])
  })

test('the rules choose and classify the bills', () => {
  const bill = (bill_id: string, exp_eco_code: string, more = {}) => ({
    bill_id,
    exp_eco_code,
    gov_exp_eco_code: '50 502',
    ...more,
  })
  const bills = [
    bill('a', '30299', { hold_s1: '某安保公司' }),
    bill('b', '30201'),
    bill('c', '30209', { summary: '保洁' }),
    bill('d', ''),
    bill('e', '30101', { gov_exp_eco_code: '50501' }),
  ]
  function grouped(...rules: object[]) {
    const groups = buildGroups(
      bills,
      normalizeAutoVoucherGenerateRules({ rules }, new Date()).rules,
    )
    return groups.map((g) => `${g.expenseEco.code}:${g.bills.map((b) => b.bill_id)}`).join(' ')
  }
  const excluding = (priority: number, ...conditions: object[]) => ({
    priority,
    conditions,
    actions: [{ type: 'exclude' }],
  })
  const property = { field: 'expense_eco_code', value: '30209' }
  const noCleaning = { field: 'summary', operator: 'notContains', value: '保洁' }

  assert.equal(grouped(), '30209:a,c 30201:b')
  assert.equal(grouped(excluding(1, property)), '30209:a 30201:b')
  assert.equal(grouped(excluding(99, property, noCleaning)), '30201:b 30209:c')
  assert.equal(grouped(excluding(1)), '')
  assert.equal(grouped({ id: 'R-SECURITY-30209', enabled: false }), '30299:a 30201:b 30209:c')
  assert.equal(bills[0].exp_eco_code, '30299')
})

test('a rule without an id never leaves the id of the old classification', () => {
  const actions = [{ type: 'include' }, { type: 'setExpenseEco', code: '30213', name: '维修费' }]
  const { rules } = normalizeAutoVoucherGenerateRules({ rules: [{ actions }] }, new Date())
  const office = { exp_eco_code: '30201', exp_eco_id: '16' }
  const repair = { exp_eco_code: '30213', exp_eco_id: '28' }
  const cases: [bills: PortalRow[], generated: PortalRow[], sent: string, saved: string][] = [
    [[office], [office], '', ''],
    [[office], [office, repair], '', '28,28'],
    [[office, repair], [office], ',28', '28'],
  ]
  const idsOf = (rows: unknown) => (rows as PortalRow[]).map((row) => row.exp_eco_id).join()
  for (const [bills, details, sent, saved] of cases) {
    const [group] = buildGroups(bills, rules)
    const expenseEco = completeExpenseEco(group.expenseEco, [{ details }])
    const changes = { expenseEco, summary: '支付', attachmentCount: 1 }
    const [voucher] = applyVoucherMutations([{ details }], changes)
    assert.deepEqual([idsOf(group.bills), idsOf(voucher.details)], [sent, saved])
  }
})

test('a summary is worded by its template', () => {
  const cases = [
    ['支付{{ expenseEcoNameWithoutCode }}', '30209 物业管理费', '支付物业管理费'],
    ['{{expenseEcoCode}}-{{expenseEcoName}}{{expenseEcoNameWithoutCode}}', '', '30209-30209'],
    ['{{expenseEcoName}}{{其他}}', '$&', '$&{{其他}}'],
  ]
  for (const [template, name, summary] of cases)
    assert.equal(renderSummary(template, { code: '30209', name, id: '' }), summary)
})

test('a voucher’s lines are put in order, and its expense is classified', () => {
  const details = [
    { as_code: '1002' },
    { as_code: '6001', credit: 5 },
    { as_code: '7201', deb_money: '1,005', exp_eco_id: '7' },
    { as_code: '5001', deb_money: -5 },
    { as_code: '5003', debit: 5, detail_id: 9 },
    { as_code: '5002', debit: 5, detail_id: 8 },
  ]
  const expenseEco = { code: '30209', name: '物业管理费', id: '24' }
  const [voucher] = applyVoucherMutations([{ own: 1, details }], {
    expenseEco,
    summary: '支付',
    attachmentCount: 2,
  })
  assert.partialDeepStrictEqual(voucher, { own: 1, assistant_summary: '支付', accessory_num: 2 })
  assert.deepEqual(
    (voucher.details as PortalRow[]).map(
      (line) => `${line.as_code}${line.exp_eco_id ? `/${line.exp_eco_id}` : ''}`,
    ),
    ['5002', '5003', '5001', '7201/24', '6001', '1002'],
  )
})

/*
 * Tests the accounting checks from raw portal rows to the text of their findings. Vouchers and
 * balance tables run as lists of cases through the normalizers and then the built-in rules, and
 * their messages are compared whole and in order, so an extra finding fails a case as much as a
 * missing one. Refund notices, asset invoices and the choice of a month's vouchers have tests of
 * their own. The rules are shared, so the test that switches one off spreads it into a copy.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PortalRow } from '../fields.ts'
import { builtInCheckRules } from '../rules/built-in-check-rules.ts'
import { monthOf } from './answers.ts'
import { checkBalanceRows, normalizeBalanceRow } from './balance-checks.ts'
import { checkFixedAssetLedger } from './fixed-assets.ts'
import {
  checkReimbursementAccounting,
  normalizePortalNotice,
  refundNoticesOfYear,
} from './notices.ts'
import { checkVoucher } from './voucher-checks.ts'
import { normalizeVoucher, voucherRowsOfMonth } from './vouchers.ts'

const rules = builtInCheckRules()
const codes = { functionCode: '2050202', retiredFunctionCode: '' }
/**
 * Debits carry a number in deb_money, credits a text in amt with dr_cr 2, so the cases cover both
 * shapes of a detail.
 */
const debit = (as_code: string, deb_money: number, more = {}) => ({ as_code, deb_money, ...more })
const credit = (as_code: string, amt: number) => ({ as_code, amt: String(amt), dr_cr: 2 })
const expense = (amount: number, exp_eco_code: string) =>
  debit('7201010101', amount, { as_name: '财政拨款支出', exp_eco_code })
const linesOf = (...details: PortalRow[]) => normalizeVoucher({ details }, {}).details
const messagesOf = (issues: { message: string }[]) => issues.map(({ message }) => message)

/**
 * Debits and credits agree to within half a cent in all cases but the second, so the other
 * messages come from other checks. In the asset case 5,000 + 5,000 + 300 meets a credit of 10,300,
 * and the 300 under 30201 draws no message.
 */
const vouchers: [name: string, head: object, details: object[], messages: string[]][] = [
  ['half a cent apart', {}, [debit('1002', 100), credit('2001', 100.005)], []],
  [
    'a cent apart',
    {},
    [debit('1002', 100), credit('2001', 100.01)],
    ['借方合计 100.00，贷方合计 100.01，差额 -0.01'],
  ],
  ['a transfer without attachments', { no: '转账-3', accessory_num: 0 }, [], []],
  ['a payment without attachments', { accessory_num: 0 }, [], ['附件张数为 0。']],
  [
    'a class teacher’s pay under another classification',
    { summary: '发放班 主任津贴' },
    [expense(50, '30199'), credit('6001', 50)],
    ['分录1（7201010101 财政拨款支出）部门支出经济分类为 30199，应为 30107 绩效工资。'],
  ],
  [
    'after-school pay from the wrong funds',
    { summary: '课后服务费' },
    [debit('500101', 9), credit('4609', 9), expense(9, '30107'), credit('660901', 9)],
    [
      '摘要包含“延时 / 课后”，凭证应包含指定科目，当前缺少：7201010103 事业支出-基本支出-人员经费-其他资金支出、66090502 其他预算收入-其他预算收入-非专项资金收入。',
      '摘要包含“延时 / 课后”，预算支出分录应为 7201010103，当前为 7201010101 财政拨款支出。',
      '摘要包含“延时 / 课后”，预算收入分录应为 66090502，当前为 660901。',
    ],
  ],
  [
    'an asset beside other purchases',
    {},
    [debit('16010201', 5000), expense(5000, ''), expense(300, '30201'), credit('6001', 10_300)],
    [
      '凭证包含固定资产类科目，对应预算支出 分录2（7201010101 财政拨款支出） 的部门支出经济分类为 空，不是 310 类资本性支出。',
    ],
  ],
  [
    'an asset without an expense',
    {},
    [debit('160102', 5), credit('1002', 5)],
    ['凭证包含固定资产类科目（分录1（160102）），但未找到对应预算支出分录。'],
  ],
  [
    'wrong function codes',
    {},
    [
      { summary: '退休人员提租', exp_func_code: '2050202' },
      { exp_func_code: '2050202' },
      { exp_func_code: '2050203', exp_func_name: '初中教育' },
    ],
    [
      '分录1识别为退休房补分录，支出功能分类为 2050202，应为 2210202。',
      '分录3支出功能分类为 2050203 初中教育，系统设置为 2050202。',
    ],
  ],
]
for (const [name, head, details, messages] of vouchers)
  test(`a voucher with ${name}`, () => {
    // The second argument gives one attachment to a voucher whose head has no count, which keeps
    // that finding out of the other cases. A 0 in the head still wins, or the payment case would
    // find nothing.
    const voucher = normalizeVoucher({ data: { ...head, details } }, { accessory_num: 1 })
    assert.deepEqual(messagesOf(checkVoucher(voucher, rules, codes)), messages)
  })

test('a rule that is switched off finds nothing', () => {
  const voucher = normalizeVoucher({ summary: '班主任', accessory_num: 1 }, {})
  const countWith = (enabled: boolean) =>
    checkVoucher(voucher, [{ ...rules[0], enabled }], codes).length
  assert.deepEqual([true, false].map(countWith), [1, 0])
})

// A plain 202503 gives 0: as a number it exceeds 13, and as text it has neither a separator after
// the year nor 月.
test('a month’s list holds each of its vouchers once, by number', () => {
  assert.deepEqual(
    [13, '3', '2025-03-31', '2025年3月', '3 月', '202503'].map(monthOf),
    [13, 3, 3, 3, 3, 0],
  )
  const rows = [
    { id: 'a', no: '10' },
    { id: 'b', no: 9, period: 3 },
    { id: 'a' },
    { no: 1 },
    { id: 'c', period: 2 },
  ]
  // The text '10' sorts after the number 9, and the row without a period stays. The repeated id,
  // the row without an id and the one of period 2 drop out.
  assert.deepEqual(voucherRowsOfMonth(rows, 3), [rows[1], rows[0]])
})

const balances: [name: string, rows: PortalRow[], messages: string[]][] = [
  [
    'one cent off',
    [
      { code: '5001', debit: '1,000.11', sumDebit: 1500.09 },
      { code: 'Z', debit: 1 },
    ],
    [],
  ],
  [
    'two cents off',
    [{ code: '5001', name: '费用', debit: 1000.12, sumDebit: 1500.08 }],
    [
      '5001 费用：余额表本期借方 1,000.12、贷方 0.00；凭证汇总借方 1,000.10、贷方 0.00。',
      '5001 费用：余额表累计借方 1,500.08、累计贷方 0.00；凭证累计借方 1,500.10、累计贷方 0.00。',
    ],
  ],
  [
    'a wrong closing balance',
    [{ code: '5001', startMoneyStr: '2,000', debit: 1000.1, endDirection: '贷', endMoney: 3000.1 }],
    ['5001：按期初和本期发生计算期末应为 999.90，余额表为 3,000.10。'],
  ],
  [
    'income without its expense',
    [{ code: '4609', name: '其他收入', credit: 800 }],
    [
      '4609 其他收入 本期贷方发生 800.00；目标合计 0.00（7201010103 其他资金支出 本期借方发生 未找到）。',
    ],
  ],
]
for (const [name, rows, messages] of balances)
  test(`a balance table with ${name}`, () => {
    // Subject 5001 gathers 1,000 + 0.10 = 1,000.10 for the month and, with the earlier 500,
    // 1,500.10 since January. Table amounts of 1,000.11 and 1,500.09 are one cent off and pass;
    // 1,000.12 and 1,500.08 are two off and don't.
    const ofMonth = linesOf(debit('500101', 1000), debit('500102', 0.1), credit('4609', 800))
    const lines = { ofMonth, sinceJanuary: [...linesOf(debit('5001', 500)), ...ofMonth] }
    assert.deepEqual(
      messagesOf(checkBalanceRows(rows.map(normalizeBalanceRow), lines, rules)),
      messages,
    )
  })

test('a refund notice is told once, in its own month and year', () => {
  const returned = { pay_note_no: 'N1', pay_date: '2025/3/5', pay_amt: 2000, use_des: '退票' }
  // In turn: kept, dropped as a repeat, dropped for its year, dropped for its month by the later
  // check, dropped as no refund, and kept. The last has no full date to exclude it and is a refund
  // by its amount alone.
  const notices = [
    returned,
    returned,
    { ...returned, pay_date: '2024-03-05' },
    { ...returned, pay_date: '2025-02-05' },
    { pay_note_no: 'N2', pay_date: '2025-03-06', pay_amt: 10 },
    { create_time: '3月', pay_amt: -0.01, payee_name: '文具店' },
  ].map((row) => normalizePortalNotice(row, false))
  assert.deepEqual(
    messagesOf(checkReimbursementAccounting(3, refundNoticesOfYear(notices, 2025))),
    [
      '一体化入账通知书出现退款或退票线索（待登记，入账通知书 N1，凭证日期 2025-03-05，收款人 -，金额 2,000.00，摘要：退票）。',
      '一体化入账通知书出现退款或退票线索（待登记，凭证日期 3月，收款人 文具店，金额 -0.01）。',
    ],
  )
})

test('asset invoices are looked for in the books', () => {
  const invoice = { invoiceNo: '1', batchNo: '', payeeName: '', amount: 6000 }
  const invoices = ['02-01', '02-28', '03-01'].map((day) => ({
    ...invoice,
    reimbursementDate: `2025-${day}`,
  }))
  // Up to February two invoices count, 12,000 in all. A gap of 0.01 passes even with a failed
  // voucher, 0.02 doesn't, and a gap of 2,000 stays open while a voucher is unread.
  const cases: [lastMonth: number, booked: number, failed: number, status: string][] = [
    [1, 0, 0, 'none'],
    [2, 11_999.99, 1, 'verified'],
    [2, 11_999.98, 0, 'not-found'],
    [2, 10_000, 1, 'unverifiable'],
  ]
  for (const [lastMonth, booked, failedVoucherCount, status] of cases) {
    const books = { lines: linesOf(debit('160102', booked)), failedVoucherCount }
    assert.equal(checkFixedAssetLedger(lastMonth, invoices, books).summary.status, status)
  }
})

test('asset invoices that could not be read do not pass for none', () => {
  // Undefined means that the invoices were not read; an empty list would give the status none.
  const { summary } = checkFixedAssetLedger(2, undefined, { lines: [], failedVoucherCount: 0 })
  assert.equal(summary.status, 'unverifiable')
  assert.match(summary.text, /暂无法核验（没有读取到已报销的发票）/)
})

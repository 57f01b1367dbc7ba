/*
 * Checks the planning rules without a page: plain objects stand for the salary items, the quota
 * rows and the local figures. Most cases are lines of a table that go through `plan`, which turns
 * the result of buildAllocations into one comparable text. The others cover a second item of the
 * same kind, finding a planned quota again after its balance has changed, and the check of the
 * page's total.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { failedSalarySummary } from '../../../../shared/portal/local-summary.ts'
import { findQuotaForAllocation } from './pickers.ts'
import { buildAllocations, type SalaryItem } from './rules.ts'
import { checkTotalBeforeMatch } from './total-check.ts'

/**
 * The figures add up to the items below: 2000 + 3000 for the retirement pay of 5000, and 30 + 70
 * for the allowance of 100.
 */
const local = {
  ...failedSalarySummary(''),
  ok: true,
  activeBasicPerformanceTotal: 4000,
  activeOtherOneTotal: 1000,
  activeHousingTotal: 700,
  activeAllowanceTotal: 30,
  activeTraffic001Total: 70,
  retiredHousingTotal: 800,
  retiredBackpayTotal: 2000,
  otherActualPayTotal: 3000,
}
/**
 * Each key is the text of a quota row and each value its balance. Two rows share the code 30102,
 * so only their words can tell them apart.
 */
const QUOTAS = {
  '30102津贴补贴事业人员提租补贴': 9000,
  '30102津贴补贴事业人员工资': 9000,
  '30101基本工资': 9000,
  '30107绩效工资': 9000,
  '30302退休费': 9000,
  '30305生活补助': 9000,
}

/**
 * `changed` replaces single balances, and a string must match exactly. With 5500 in 30101, the
 * 1000 of 其他一 leave 4500 for the rest, and 500 come from 30102. With 1900 everywhere, the five
 * rows open to the mix hold 9500, too little for 10,000. An item of 4999.99 is one cent below 4000
 * + 1000 and still passes; 4999.98 does not.
 */
const cases: [
  item: string,
  amount: number,
  changed: Partial<typeof QUOTAS>,
  plan: string | RegExp,
][] = [
  [
    '事业/基本工资',
    10_000,
    {},
    '4000 30107 绩效工资（岗位津贴+生活补贴）,1000 30101 基本工资（其他一）,5000 30101 基本工资',
  ],
  [
    '事业/基本工资',
    10_000,
    { '30101基本工资': 5500 },
    /,1000 30101 基本工资（其他一）,4500 30101 基本工资,500 30102 人员经费兜底$/,
  ],
  [
    '事业/基本工资',
    10_000,
    Object.fromEntries(Object.keys(QUOTAS).map((name) => [name, 1900])),
    /^事业基本工资剩余金额无法匹配：.*金额：5,000.00$/,
  ],
  ['事业/基本工资', 4999.99, {}, /,1000 30101 基本工资（其他一）$/],
  ['事业/基本工资', 4999.98, {}, /^事业基本工资拆分金额大于/],
  ['事业退休/退休费', 5000, {}, '2000 30302 退休费,3000 30305 生活补助'],
  ['事业退休/退休费', 5000, { '30305生活补助': -1 }, '2000 30302 退休费,3000 30101 人员经费兜底'],
  ['事业退休/住房补贴', 800, { '30302退休费': 799.99 }, /不能混用其他条目。金额：800.00$/],
  ['事业/住房补贴', 700.01, {}, '700.01 30102 事业人员提租补贴'],
  ['事业/津贴补贴', 100, {}, '100 30102 事业人员工资'],
  ['事业/津补贴', 100.02, {}, /差额：0.02（本地构成：教龄津贴 30.00 \+ 001批次交通费 70.00）$/],
  ['事业离休/基本工资', 100, {}, /^此工资项没有配置明确额度匹配规则/],
]
/** The reason, or the planned amounts with their labels. */
function plan(item: SalaryItem, changed: Partial<typeof QUOTAS> = {}, earlier: SalaryItem[] = []) {
  const quotas = Object.entries({ ...QUOTAS, ...changed }).map(([text, available]) => ({
    text,
    available,
  }))
  const made = buildAllocations(item, quotas, local, earlier)
  // join() puts bare commas between the allocations, as the expected texts have them.
  return made.reason ?? made.allocations.map(({ amount, label }) => `${amount} ${label}`).join()
}

for (const [item, amount, changed, expected] of cases)
  test(`${item} of ${amount} with ${JSON.stringify(changed)}`, () => {
    const [typeText, name] = item.split('/')
    const told = plan({ name, typeText, amount }, changed)
    if (typeof expected === 'string') assert.equal(told, expected)
    else assert.match(told, expected)
  })

test('a second item with basic salaries is not given the performance pay again', () => {
  const item = { name: '基本工资实发', typeText: '事业', amount: 6000 }
  // The earlier item has used up the 4000 and the 1000, so the whole 6000 is ordinary basic
  // salary.
  assert.equal(plan(item, {}, [{ ...item, amount: 10_000 }]), '6000 30101 基本工资')
})

test('a planned quota that has run dry is not replaced by just any other', () => {
  const planned = {
    quota: { text: '30101基本工资', available: 500 },
    amount: 500,
    label: '30101 基本工资',
  }
  const find = (available: number) =>
    findQuotaForAllocation(
      [
        { text: '30302退休费', available: 9000 },
        { ...planned.quota, available },
      ],
      planned,
    )?.text
  // One cent short and unreadable are both accepted. At two cents short the answer is undefined,
  // although 30302 has 9000 left, because that row resembles the plan in nothing.
  assert.deepEqual(
    [find(499.99), find(-1), find(499.98)],
    ['30101基本工资', '30101基本工资', undefined],
  )
})

test('the page’s total must be the net pay without the 交通费 of batch 002', () => {
  const check = (actualPayTotal: number, batch002: number) =>
    checkTotalBeforeMatch([{ amount: 100_000 }], {
      ...local,
      actualPayTotal,
      traffic002Total: 3000,
      activeBatchActualPayTotals: { '002': batch002 },
    })
  // 103,000 less the 3000 of batch 002 is the page's 100,000. One more in the net pay gives a
  // difference of -1.00, and a batch 002 that paid 3100 instead of 3000 already fails the check
  // before that.
  assert.ok(check(103_000, 3000).ok)
  assert.match(check(103_001, 3000).message, /差额：-1.00$/)
  assert.match(check(103_000, 3100).message, /^前置批次校验未通过/)
})

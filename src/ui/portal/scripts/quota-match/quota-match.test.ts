/*
 * Runs the quota matching script on a simulated salary payment page and judges it by its last
 * message, the money taken from the quotas and whether a payment was made. Most scenarios go
 * through `match`, which sets two salary items, installs matching local figures and starts the
 * script. Each of them spoils one thing beforehand, such as a button, the batch or an answer of
 * the portal. The last scenario takes its figures from a generated month instead.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../../../../tests/support/month.ts'
import { salaryImport } from '../../../../../tests/support/portal/areas/salary-import.ts'
import {
  SALARY_PAYMENT_PAGE,
  salaryPayment,
} from '../../../../../tests/support/portal/areas/salary-payment.ts'
import { useToolBench, WORK } from '../../../../../tests/support/portal/tool-bench.ts'
import { failedSalarySummary } from '../../../../shared/portal/local-summary.ts'

const bench = useToolBench('quota-match/main.ts', salaryPayment)
/**
 * Fits the two items of `match`: 10,000 + 800 make the total of 10,800. Of the 10,000, the script
 * has to split off 4000 and 1000, which leaves 5000.
 */
const localSummary = {
  ...failedSalarySummary(''),
  ok: true,
  actualPayTotal: 10_800,
  activeBasicPerformanceTotal: 4000,
  activeOtherOneTotal: 1000,
  retiredHousingTotal: 800,
}
/**
 * What has left the first three quotas, counted from an opening balance of 200,000,000 cents each.
 */
const spent = () =>
  bench
    .state()
    .quotas.slice(0, 3)
    .map(({ cents }) => (200_000_000 - cents) / 100)

/**
 * `prepare` is code that runs in the page just before the clicks; the default "0" does nothing.
 */
async function match(prepare = '0') {
  bench.state().items = [
    { name: '基本工资实发', type: '事业', cents: 1_000_000 },
    { name: '住房补贴', type: '事业退休', cents: 80_000 },
  ]
  await bench.open(SALARY_PAYMENT_PAGE, {})
  // The newer figures of a later installation count.
  await bench.install({ localSummary })
  // The two clicks follow each other at once, so a second run started beside the first would show
  // up in the amounts and in the number of payments.
  await bench.view.run(
    `${prepare}; for (const _ of [1, 2]) ${WORK}.querySelector('#salary-quota-match-btn').click()`,
  )
  // The last message is final only once the running flag is gone.
  await bench.ended('__salaryQuotaMatchRunning')
  return bench.said('[salary-quota-match]').at(-1) ?? ''
}

test('the items are spread over their quotas and the payment is created', async () => {
  assert.equal(await match(), '额度匹配完成：已保存 2 项。已生成支付申请，请核对。')
  // The first quota pays 1000 and 5000 of the basic salary, the second the 4000 of performance
  // pay, the third the housing subsidy.
  assert.deepEqual(spent(), [6000, 4000, 800])
  assert.ok(bench.state().isPaid)
})

test('without the page’s button the payment is left to the user', async () => {
  assert.match(await match(`${WORK}.querySelector('#pay').remove()`), /请手工生成支付申请/)
})

test('a page with only 生成支付申请 is asked for one payment, and its refusal is told', async () => {
  const sentBefore = bench.portal.received('payment/pay').length
  bench.portal.misbehave('payment/pay', { answer: { message: '生成失败' } })
  // With this text the one button answers to both searches of the script, for 生成支付 and for 生成支付申请,
  // and must still be pressed only once.
  const told = await match(`${WORK}.querySelector('#pay').textContent = '生成支付申请'`)
  assert.match(told, /一体化提示“生成失败”。支付申请可能没有生成/)
  assert.equal(bench.portal.received('payment/pay').length, sentBefore + 1)
})

test('another batch is not touched', async () => {
  bench.state().batch = '[002]工资'
  assert.match(await match(), /当前批次：\[002\]工资/)
  assert.deepEqual(spent(), [0, 0, 0])
})

for (const [what, answer, told] of [
  ['a login that ends', 'login-page', /^额度匹配停止：保存后没有重新找到工资单数据列表：住房补贴/],
  ['a refusal', { message: '不允许' }, /^额度匹配停止：保存失败：住房补贴 仍有 800.00 未匹配/],
] as const)
  test(`${what} at the last commit is no success`, async () => {
    // Items count from zero here, so this hits the housing subsidy, after the 10,000 of the first
    // item have been saved.
    bench.portal.misbehave('payment/match', { answer, when: ({ body }) => body.item === 1 })
    assert.match(await match(), told)
    assert.deepEqual([...spent(), bench.state().isPaid], [6000, 4000, 0, false])
  })

test('a share that the portal refuses once is not planned again', async () => {
  bench.portal.misbehave('payment/match', {
    answer: { message: '系统繁忙' },
    times: 1,
    // 5000 is the last share of the basic salary. As only one request is refused, a second attempt
    // would succeed; the first quota staying at 1000 proves that none was made.
    when: ({ body }) => Number(body.amount) === 5000,
  })
  assert.match(await match(), /^额度匹配停止：保存失败：基本工资实发 仍有 5,000.00 未匹配/)
  assert.deepEqual([...spent(), bench.state().isPaid], [1000, 4000, 0, false])
})

test('the school’s generated month is matched with the program’s own figures', async () => {
  await bench.core.setNow(SAMPLE_DAY)
  await generateMonth(bench.core, await prepareMonth(bench.core))
  // What the month deducts beyond the tables, as its push brings it into the portal.
  bench.portal.of(salaryImport).backpay.push(['', '', '', '', '', -15])
  await bench.open(SALARY_PAYMENT_PAGE, {
    localSummary: await bench.core.request('salary-quota-match:local-summary'),
  })
  await bench.press('#salary-quota-match-btn')
  await bench.ended('__salaryQuotaMatchRunning')
  // The script's last message serves as the explanation should the assertion fail.
  assert.ok(bench.state().isPaid, bench.said('[salary-quota-match]').at(-1))
})

/*
 * Runs the bundled auto-entry script against a simulated payment area of the portal and checks
 * what it saves, what it says and how it stops. Most tests change the bench's state or make a save
 * misbehave and then call enter, which opens the list, starts the script and waits for its end.
 * The messages under the script's prefix are what enter answers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { paymentEntry } from '../../../../../tests/support/portal/areas/payment-entry.ts'
import { PAYMENT_LIST, payments } from '../../../../../tests/support/portal/areas/payments.ts'
import { useToolBench, WORK } from '../../../../../tests/support/portal/tool-bench.ts'

const bench = useToolBench('auto-entry/main.ts', paymentEntry)

async function enter() {
  await bench.open(PAYMENT_LIST, {})
  // Clicks twice in one go: the second click meets a batch at work, which the first test checks by
  // the alert it raises.
  await bench.view.run(
    `for (const _ of [1, 2]) ${WORK}.querySelector('#auto-voucher-entry-btn').click()`,
  )
  await bench.ended('__autoVoucherEntryRunning')
  return bench.said('[auto-voucher-entry]')
}

test('a group that is too dear is entered row by row, from the first quota only', async () => {
  const said = await enter()
  assert.ok(said.includes('余额不足：30201\n需要：600.00\n可用：500.00'))
  assert.equal(said.at(-1), '处理完成。成功保存 2 次，跳过 1 条。')
  assert.deepEqual(bench.state().saved, [['办公100'], ['办公200']])
  // The quota of 500.00 pays for 300.00 and keeps 200.00, or 20,000 cents. The row left over needs
  // the other 300.00 of the 600.00 and is skipped, although the second quota could cover it.
  assert.deepEqual(
    bench
      .state()
      .quotas.slice(0, 2)
      .map(({ cents }) => cents),
    [20_000, 900_000],
  )
  assert.deepEqual(await bench.alerts(), ['自动录入正在运行，请等待当前任务完成。'])
})

test('cents add up exactly, and a subject without a quota is passed over', async () => {
  bench.state().waiting = [
    { id: '甲', subject: '30201 办公费', cents: 10 },
    { id: '乙', subject: '30299 其他', cents: 5 },
    { id: '丙', subject: '30201 办公费', cents: 20 },
  ]
  // Exactly 10 + 20 cents. Added as fractions, 0.1 + 0.2 comes out slightly above 0.3, and the
  // group would seem too dear.
  bench.state().quotas[0].cents = 30
  assert.ok((await enter()).includes('未找到匹配指标：30299，跳过当前数据。'))
  assert.deepEqual(bench.state().saved, [['甲', '丙']])
})

test('a save that leaves its rows in the list is named, and not sent again', async () => {
  bench.state().waiting.pop()
  const sentBefore = bench.portal.received('entry/save').length
  bench.portal.misbehave('entry/save', { answer: { message: '不允许' } })
  assert.match((await enter()).at(-1) ?? '', /可能没有保存成功.*\n30201 办公费$/)
  // Only one more request than before: a retry after the refusal would make it two.
  assert.equal(bench.portal.received('entry/save').length, sentBefore + 1)
})

test('a login that ends stops the batch, and what was saved stays', async () => {
  bench.portal.misbehave('entry/save', {
    answer: 'login-page',
    // Hits only the save that begins with the second row, so the first one goes through and must
    // still be there at the end.
    when: ({ body }) => body.ids[0] === '办公200',
  })
  assert.equal((await enter()).at(-1), '自动录入停止：保存后没有回到列表页')
  assert.deepEqual(bench.state().saved, [['办公100']])
})

test('started for expected rows, an empty list is a failure', async () => {
  bench.state().waiting = []
  // The script starts by its inputs here, without a click, so enter is not used.
  await bench.open(PAYMENT_LIST, { autoStart: true, autoStartTargetOnly: true, requireRows: true })
  const said = bench.said('[auto-voucher-entry]')
  assert.ok(said.includes('列表为空，已点击“查询”触发加载'))
  assert.equal(said.at(-1), '自动录入停止：直接支付外部数据列表为空，未找到刚导入的保险数据。')
})

test('a pushed payment waits in the list and is entered', async () => {
  bench.state().waiting = []
  const row = {
    dep_bgt_eco_code: '30108',
    dep_bgt_eco_code_name: '养老保险',
    pay_sum_amt: '1234.56',
  }
  // Added to the payments area and not to the waiting list, so the test covers the way from one to
  // the other.
  bench.portal.of(payments).rows.push(row)
  await enter()
  // 1234.56 becomes 123,456 cents, which leaves 99,876,544 of the quota.
  assert.equal(bench.state().quotas[2].cents, 100_000_000 - 123_456)
})

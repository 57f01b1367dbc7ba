import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PLAN_LIST, plans } from '../../../../../tests/support/portal/areas/plans.ts'
import { useToolBench, WORK } from '../../../../../tests/support/portal/tool-bench.ts'
import { SCHOOL_UNIT } from '../../../../../tests/support/school.ts'
import { eventually } from '../../../../../tests/support/waiting.ts'
import {
  choosePrefillRow,
  defaultSummary,
  EXPENSE_ITEMS,
  linesOfUnit,
  placeExpenses,
} from './items.ts'

const bench = useToolBench('plan-input/main.ts', plans)

async function enter(amounts: object, button = 'enter') {
  const unit = { name: SCHOOL_UNIT.unitFullName, code: SCHOOL_UNIT.unitImportCode }
  const prefill = { ok: true, rows: [{ unitName: '某校', amounts }] }
  await bench.open(PLAN_LIST, { prefill, unit })
  await bench.press('#salary-plan-input-btn')
  await bench.press(`[name=${button}]`)
}

async function submit(amounts: object, prepare?: string) {
  await enter(amounts)
  return finishBatch(prepare)
}

/** Answers the first alert of the batch page. */
async function finishBatch(prepare = '0') {
  await eventually(() =>
    bench.view.run(`${WORK}.title === '批量录入' && ${WORK}.readyState === 'complete'`),
  )
  await bench.view.run(prepare)
  await bench.install({})
  await bench.install({})
  return eventually(async () => (await bench.alerts())[0])
}

test('the table’s amounts are ticked, filled in and submitted once', async () => {
  const amounts = { baseSalary: 10_000, allowance: 1234.5, rentSubsidy: 20 }
  assert.match(await submit(amounts), /^已自动送审/)
  assert.deepEqual(
    bench.state().lines.map((line) => line.cur_amt),
    [0, 9980, 8765.5, 10_000, 10_000],
  )
  assert.match(bench.state().submitted[0].use_des, /^\d{4}年第.季度人员经费$/)
})

for (const [what, answer, told] of [
  ['a refusal', { message: '指标余额不足' }, /没有送审成功。\n一体化提示“指标余额不足”/],
  ['a login that ends', 'login-page', /没有送审成功。\n.*登录可能已失效/],
] as const)
  test(`${what} at the submission is no success`, async () => {
    bench.portal.misbehave('plans/submit', { answer })
    assert.match(await submit({ baseSalary: 5 }), told)
  })

test('a page that fails after sending the plan is not made to send it again', async () => {
  const prepare = `void (${WORK}.defaultView.inputInfoBatchSave = () => {
    ${WORK}.querySelector('#send').click()
    throw new Error('坏了')
  })`
  assert.match(await submit({ baseSalary: 5 }, prepare), /一体化页面出错/)
  assert.equal(bench.state().submitted.length, 1)
})

test('one amount over its balance leaves everything unticked', async () => {
  await enter({ baseSalary: 12_000, performance: 5 })
  assert.deepEqual(await bench.alerts(), [
    '校验没有通过：\n\n基本工资：可用余额不足，需要 12,000.00，当前匹配行最大余额 10,000.00',
  ])
  assert.equal(await bench.view.run(`${WORK}.querySelector('.datagrid input:checked')`), null)
})

test('an amount stays off the like line next door, even if the clerk has ticked that too', async () => {
  const { lines } = bench.state()
  lines.push({ ...lines[0], id: lines.length })
  lines[0].agency_code_name = `440102 ${SCHOOL_UNIT.unitFullName}附属幼儿园`
  await enter({ baseSalary: 9000 }, 'check')
  await bench.view.run(
    `alerts.length = 0; ${WORK}.defaultView.jQuery('#grid').datagrid('selectRow', 0)`,
  )
  await bench.press('#batch')
  assert.match(await finishBatch(), /^已自动送审/)
  assert.deepEqual([lines[0].cur_amt, lines[5].cur_amt], [10_000, 1000])
})

test('a failed check leaves no earlier plan waiting for the batch page', async () => {
  const isWaiting = () => bench.view.run('sessionStorage.length === 1')
  await enter({ baseSalary: 9000 }, 'check')
  assert.equal(await isWaiting(), true)
  await bench.view.run(`void (${WORK}.querySelector('[name=baseSalary]').value = '12000')`)
  await bench.press('[name=check]')
  assert.equal(await isWaiting(), false)
})

test('a line of the unit next door is not taken, even when the own one is short', () => {
  const lines = ['201003 云岭镇中心小学附属幼儿园', '201002 云岭镇中心小学'].map(
    (agency_code_name, index) => ({
      agency_code_name,
      dep_bgt_eco_code_name: '30101 基本工资',
      cur_amt: index ? '9000' : '20000',
    }),
  )
  const name = '云岭镇中心小学'
  for (const code of ['201002', '']) {
    const place = (amount: number) =>
      placeExpenses([{ ...EXPENSE_ITEMS[0], amount }], lines, { name, code })
    assert.equal(place(9000).placed[0].line, lines[1])
    assert.match(place(12_000).errors[0], /当前匹配行最大余额 9,000.00/)
  }
  const rows = [`${name}附属幼儿园`, name].map((unitName) => ({ unitName, amounts: {} }))
  const ownLines = linesOfUnit(lines, { name, code: '' })
  assert.equal(choosePrefillRow({ ok: true, rows, message: '' }, ownLines), rows[1])
})

test('an empty name or code matches no unit', () => {
  const lines: Record<string, unknown>[] = ['', '102 别的学校', '101 青禾小学'].map(
    (agency_code_name) => ({
      agency_code_name,
      dep_bgt_eco_code_name: '30101 基本工资',
      cur_amt: '5',
    }),
  )
  const lineFor = (name: string, code: string) =>
    lines.indexOf(
      placeExpenses([{ ...EXPENSE_ITEMS[0], amount: 5 }], lines, { name, code }).placed[0].line,
    )
  assert.deepEqual(
    [lineFor('青禾小学', ''), lineFor('', '101'), lineFor('无此校', '999')],
    [2, 2, 0],
  )

  const rows = ['', '别的学校'].map((unitName) => ({ unitName, amounts: {} }))
  assert.equal(choosePrefillRow({ ok: true, rows, message: '' }, lines), rows[1])
  assert.equal(choosePrefillRow({ ok: true, rows, message: '' }, []), undefined)
})

test('the summary names today’s quarter', () => {
  assert.equal(defaultSummary(new Date(2025, 2, 31)), '2025年第一季度人员经费')
})

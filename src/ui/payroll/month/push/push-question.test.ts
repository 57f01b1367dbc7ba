/*
 * Checks, case by case, which targets count as repeated and how the question about them is worded.
 * A row gives the run's own statuses, those of one earlier run and a pattern for the text. Where
 * nothing is repeated, repeatQuestion is not called and an empty text has to match.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PortalPushStatus } from '../../../../shared/payroll/runs/push.ts'
import { findRepeatedTargets, repeatQuestion } from './push-question.ts'

const run = (salary: PortalPushStatus, insurance: PortalPushStatus) =>
  ({
    salaryPushStatus: salary,
    insurancePushStatus: insurance,
    voucherPushStatus: 'success',
  }) as const
const fresh = run('not-pushed', 'not-pushed')

const cases: [string, own: typeof fresh, earlier: typeof fresh, RegExp][] = [
  ['nothing pushed', fresh, fresh, /^$/],
  ['a failed salary, whose back pay has its ledger', run('failed', 'not-pushed'), fresh, /^$/],
  ['a salary push that was cut off', run('queued', 'not-pushed'), fresh, /^$/],
  [
    'needs a repeat',
    run('not-pushed', 'needs-repush'),
    fresh,
    /^保险已经推送过或标记为需要重推，.*如已有下列记录，.*删除.*\n「直接支付外部数据」：保险摘要$/,
  ],
  ['a salary alone, which replaces', run('success', 'not-pushed'), fresh, /推送状态。$/],
  ['an unknown result', run('not-pushed', 'failed'), fresh, /^保险本月已经推送过或结果未确认，/],
  ['a month generated again', fresh, run('needs-repush', 'needs-repush'), /^保险本月/],
  ['both rules', run('success', 'failed'), fresh, /^工资、保险本月/],
]
for (const [name, own, earlier, question] of cases)
  test(`the question before a push: ${name}`, () => {
    // Vouchers are left out of the targets: `run` gives them the status success, so they would
    // turn up as repeated in every row.
    const repeated = findRepeatedTargets(own, [earlier], ['salary', 'insurance'])
    const records = { insurance: '保险摘要', voucher: '凭证摘要' }
    assert.match(repeated.length ? repeatQuestion(own, repeated, records) : '', question)
  })

/*
 * Tests who may change which settings, when the unit's identity becomes fixed, and how pushes of
 * the subjects are gathered. The first two tests send requests to a shared core under different
 * logins. The last calls the push functions directly, with a mocked clock.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { startTestCore } from '../../../tests/support/core.ts'
import { askReimbursement, sampleInvoice } from '../../../tests/support/invoices.ts'
import { scheduleAccountSubjectCloudPush, useAccountSubjectCloudPush } from './subject-push.ts'

const core = await startTestCore()
after(() => core.stop())

const settings = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `settings:${action}`, ...values)

test('the unit can be named until the first invoice locks it', async () => {
  await core.login()
  await settings('set', 'unit_name', ' 澄阜县实验小学 ')
  await askReimbursement(core, 'crud:insert', 'invoice', sampleInvoice(1))
  // Still accepted after the invoice, because without the outer space the name equals the stored
  // one.
  await settings('set', 'unit_name', '澄阜县实验小学 ')
  await assert.rejects(settings('set', 'unit_name', '别的学校'), /系统已有业务数据（发票登记）/)
  await assert.rejects(settings('set', 'unit_code', '440102'), /系统已有业务数据/)
  // The short name was never set and comes back as the full name; the refused code has left
  // nothing behind.
  assert.deepEqual(await settings('getBatch', ['unit_short', 'unit_code']), {
    unit_short: '澄阜县实验小学',
    unit_code: '',
  })
})

test('whoever may print may choose a printer, and nothing else', async () => {
  const key = 'reimbursement.print.reportPrinterName'
  // This role may choose the printer, but it lacks `core.write`, which the unit's settings need.
  await core.login('reimbursement')
  await settings('set', key, '报表打印机')
  assert.equal(await settings('get', key), '报表打印机')
  await assert.rejects(settings('set', key, 1), /设置值必须是文本/)
  await assert.rejects(settings('set', 'unit_short', '实小'), /缺少权限：core.write/)
  await assert.rejects(settings('get', 'unit'), /该设置不允许通过通用接口访问/)
  // The key itself is allowed, so it is the list of 18 that must be refused.
  await assert.rejects(settings('getBatch', Array(18).fill(key)), /设置键列表无效/)
  await core.login('payroll')
  await assert.rejects(settings('set', key, ''), /缺少权限：reimbursement.view/)
})

test('changes of the subjects in a row are pushed once', async (t) => {
  await using _business = await openBusiness()
  t.mock.timers.enable({ apis: ['setTimeout'] })
  // The push fails on purpose: a rejected promise must not break the caller or the test.
  const push = t.mock.fn(() => Promise.reject(new Error('没有网络')))
  useAccountSubjectCloudPush(push)
  // Each change comes 1000 ms after the one before and restarts the wait. Nothing has been sent at
  // 3000 ms, 1000 ms after the last change; 500 ms later one push stands for all three.
  for (let change = 0; change < 3; change++) {
    scheduleAccountSubjectCloudPush()
    t.mock.timers.tick(1000)
  }
  assert.equal(push.mock.callCount(), 0)
  t.mock.timers.tick(500)
  assert.equal(push.mock.callCount(), 1)
})

/*
 * Checks the question asked before a voucher is pushed: another version of the same salary month
 * that is queued, failed or sent adds a warning, while an unsent one or another month's does not.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TemporaryPayrollOutputListItem as Output } from '../../../../shared/temp-payroll/outputs.ts'
import { pushQuestion } from './school-hire-outputs.ts'

const output = (period: string, version: number, pushStatus?: string) =>
  ({ period, reportPeriod: '2025-03', version, pushStatus }) as Output

test('the voucher of a later version says that an earlier one may have arrived', () => {
  const later = output('2025-02', 2, 'pending')
  // `later` is in the list as well; being pending, it raises no doubt about itself.
  const questionBeside = (other: Output) => pushQuestion(later, [later, other])
  for (const status of ['queued', 'failed', 'success'])
    assert.match(questionBeside(output('2025-02', 1, status)), /第1版的凭证.*曾经推送/)
  for (const other of [output('2025-02', 1), output('2025-01', 1, 'success')])
    assert.equal(questionBeside(other), '推送202502校聘工资第2版记账凭证？')
})

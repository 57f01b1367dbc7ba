/*
 * Checks what listMonthUploads reports for one month, against a real business database that the
 * whole file shares. Runs are stored with two salary batches and two back-pay rows, upload results
 * are recorded on some of them, and one run is deleted before the month is read. The test then
 * empties the change log and reads the month again, so its steps depend on their order.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  sampleBackpayRow,
  sampleRunRow,
  sampleSnapshot,
} from '../../../../tests/support/payroll-runs.ts'
import { inventIdCard } from '../../../../tests/support/school.ts'
import { buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import type { PushFileResult } from '../../../shared/payroll/runs/push.ts'
import { insertRow, type Row } from '../../app/database/index.ts'
import { recordMonthlyPayrollPushFileResult } from './push-results.ts'
import { deleteMonthlyPayrollRun } from './store.ts'
import { listMonthUploads } from './uploads.ts'

const { db, close } = await openBusiness()
after(close)

const MARCH = { year: 2025, month: 3 }
const backpayRows = [sampleBackpayRow(0), sampleBackpayRow(1)]
const keys = backpayRows.map(buildBackpayRowKey)

/** Both batches carry the amount; the lookup sheet none. */
function storeRun(amount: number, columns?: Row) {
  // The fixed positions matter: the filler cells put name, id card and batch code under their
  // headers and the amount in the last column, under the given field.
  const batch = (name: string, code: string, field: string) => ({
    name,
    aoa: [
      ['', '', '', '', '', '', '姓名', '证件号码', '工资批次编码', '', '', '', '', field],
      [...Array(6).fill(''), '教师0', inventIdCard(1990, 0), code, '', '', '', 1, amount],
    ],
  })
  const salaryImportSheets = [
    batch('002', '001', '岗位工资'),
    batch('002-002', '002', '交通费'),
    { name: '单位', aoa: [['澄阜县实验小学']] },
  ]
  const snapshot = { ...sampleSnapshot(backpayRows), salaryImportSheets }
  return insertRow(db, 'monthly_payroll_runs', sampleRunRow(columns, snapshot))
}

const upload = (id: number, result: Partial<PushFileResult>) =>
  recordMonthlyPayrollPushFileResult(id, { kind: 'salary', outcome: 'success', ...result })

test('a month knows what its uploads carried, those of deleted runs too', async () => {
  const deleted = storeRun(20000)
  await upload(deleted, { salaryType: '002', at: '2025-03-10T01:00:00Z' })
  await upload(deleted, { kind: 'backpay', outcome: 'unknown', rowKeys: [keys[0]] })
  // Deleted only after its uploads are recorded, because the deletion logs the row as it stands at
  // that moment.
  await deleteMonthlyPayrollRun(deleted)
  // Never uploaded, so its amount of 1 must not turn up in the salary list.
  storeRun(1)
  const second = storeRun(2000)
  await upload(second, { salaryType: '002-002', outcome: 'failed', at: '2025-03-11T01:00:00Z' })
  await upload(second, { kind: 'backpay', outcome: 'failed', rowKeys: keys })
  // A queued status without any upload result makes both batches count as uncertain, each with 3.
  // The April run below must stay out of March.
  storeRun(3, { salary_push_status: 'queued' })
  storeRun(4, { month: 4, salary_push_status: 'success' })

  // Only sheet 002 of the deleted run went up, so its 20000 appears for batch 001 and not for 002.
  // The failed upload of 2000 is still listed, as uncertain.
  const { salary, backpay } = listMonthUploads(db, MARCH)
  assert.deepEqual(
    salary.map(({ batchCode, amounts, isCertain }) => [batchCode, amounts, isCertain]),
    [
      ['001', { 岗位工资: 3 }, false],
      ['002', { 交通费: 3 }, false],
      ['001', { 岗位工资: 20000 }, true],
      ['002', { 交通费: 2000 }, false],
    ],
  )
  assert.deepEqual(backpay, [
    { rowKey: keys[0], isCertain: false, row: backpayRows[0] },
    { rowKey: keys[1], isCertain: true, row: [], byHand: backpayRows[1] },
  ])

  // Without the log the deleted run's amounts are gone. The recorded upload result still yields
  // the key, but with no row.
  db.exec('DELETE FROM record_change_logs')
  const [{ rowKey, row }] = listMonthUploads(db, MARCH).backpay
  assert.deepEqual([rowKey, row], [keys[0], undefined])
})

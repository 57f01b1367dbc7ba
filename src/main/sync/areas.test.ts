/** What two offices do at once in the areas whose rows have rules of their own. */

import assert from 'node:assert/strict'
import { after, afterEach, test } from 'node:test'
import { sampleCapture, startCaptureCloud } from '../../../tests/support/capture-cloud.ts'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { askReimbursement } from '../../../tests/support/invoices.ts'
import { generateMonth, listRuns, prepareMonth } from '../../../tests/support/month.ts'
import { sampleFinalDeduction } from '../../../tests/support/payroll-runs.ts'
import { selectColumn } from '../../../tests/support/queries.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import {
  asDesignatedUnit,
  generatePackage,
  inventSchoolHiredStaff,
  saveLedger,
} from '../../../tests/support/school-hired.ts'
import { startTravelService } from '../../../tests/support/travel-service.ts'
import {
  assertInStep,
  decideAll,
  PAYDAY_PC,
  pairPcs,
  sync,
  syncUntilStill,
} from '../../../tests/support/two-pcs.ts'
import { eventually } from '../../../tests/support/waiting.ts'
import type { BatchSummary } from '../../shared/reimbursement/batches.ts'
import type { TemporaryPayrollOutputListItem } from '../../shared/temp-payroll/outputs.ts'

const [travel, cloud] = await Promise.all([startTravelService(), startCaptureCloud()])
const env = { ...PAYDAY_PC.env, ...travel.env, ...cloud.env }
const [p, q] = await Promise.all([1, 2].map(() => startTestCore({ ...PAYDAY_PC, env })))
const input = await prepareMonth(p, { school: asDesignatedUnit() })
await q.login()
await pairPcs(p, q)
after(() => Promise.all([p.stop(), q.stop()]))
afterEach(() => assertInStep(p, q))

const ledgerOf = (pc: TestCore, period: string) =>
  pc.request('temporary-payroll:get-ledger', { period })

async function emptyLedger(pc: TestCore, period: string) {
  const { importVersion: expectedVersion, rows } = await ledgerOf(pc, period)
  const rowIndexes = rows.map(({ rowIndex }: { rowIndex: number }) => rowIndex)
  await pc.request('temporary-payroll:delete-records', {
    months: [{ period, expectedVersion, rowIndexes }],
  })
}

async function assertBothFail(advice: RegExp) {
  await sync(p)
  for (const pc of [q, p]) assert.match((await sync(pc)).warnings[0], advice)
}

test('a final deduction that arrives outdates the run of the month in which it is due', async () => {
  await generateMonth(p, input)
  await assertInStep(p, q)
  const insuranceFinalResults = [sampleFinalDeduction(120.15, { executionMonth: '2025-03' })]
  await q.sql(
    `UPDATE monthly_payroll_runs SET report_snapshot = json_patch(report_snapshot, ?)`,
    JSON.stringify({ insuranceFinalResults }),
  )
  await sync(q)
  await sync(p)
  assert.equal((await listRuns(p))[0].outdatedReason, '同步收到最终补扣结果变更，请重新生成报表')
})

test('of a school-hired month saved on both PCs, the emptied one makes room', async () => {
  for (const [version, size] of [
    [1, 3],
    [2, 4],
  ]) {
    await saveLedger(p, '2025-01', inventSchoolHiredStaff(size))
    await saveLedger(q, '2025-01', inventSchoolHiredStaff(2))
    await generatePackage(q, '2025-01', version)
    await assertBothFail(/移除该月全部人员/)
    await emptyLedger(q, '2025-01')
    await assertInStep(p, q)
    const { importVersion, rows } = await ledgerOf(q, '2025-01')
    assert.deepEqual([importVersion, rows.length], [version, size])
  }
})

test('a month that was emptied before anybody knew of its rival gives way only when asked twice', async () => {
  for (const pc of [p, q]) await saveLedger(pc, '2024-12')
  await emptyLedger(q, '2024-12')
  await sync(p)
  assert.match((await sync(q)).warnings[0], /本机清空了2024年12月的校聘工资/)
  assert.equal((await ledgerOf(q, '2024-12')).rows.length, 0)
  assert.deepEqual((await sync(q)).warnings, [])
  assert.equal((await ledgerOf(q, '2024-12')).rows.length, 2)
})

test('an automatic run neither lets an emptied month give way nor counts as the first asking', async () => {
  for (const pc of [p, q]) await saveLedger(pc, '2024-11')
  await emptyLedger(q, '2024-11')
  await sync(p)
  await q.request('sync:set-auto-settings', { enabled: true })
  await q.restart()
  const told = await eventually(() =>
    q.events.find(({ event }) => event === 'unified-sync:auto-result'),
  )
  assert.match(JSON.stringify(told.payload), /本机清空了2024年11月的校聘工资/)
  await q.login()
  await q.request('sync:set-auto-settings', { enabled: false })
  assert.match((await sync(q)).warnings[0], /本机清空了2024年11月的校聘工资/)
  assert.equal((await ledgerOf(q, '2024-11')).rows.length, 0)
})

test('a school-hired ledger that arrives outdates the run that pays its tax', async () => {
  await saveLedger(q, '2025-02', inventSchoolHiredStaff(1))
  await assertInStep(p, q)
  await p.sql('UPDATE monthly_payroll_runs SET is_outdated = 0, outdated_reason = NULL')
  await saveLedger(q, '2025-02')
  await sync(q)
  await sync(p)
  const [{ outdatedReason }] = await listRuns(p)
  assert.equal(outdatedReason, '同步收到对方的校聘人员个税变更，请重新生成报表')
})

test('a school-hired month is closed from the other PC’s package, and that close can prevail', async () => {
  await generatePackage(q, '2025-02', 2)
  await assertInStep(p, q)
  const [{ id: outputId }] = await p.request('temporary-payroll:list-outputs')
  await p.request('temporary-payroll:close-month', { outputId })
  await saveLedger(q, '2025-02', inventSchoolHiredStaff(3))
  await syncUntilStill([p, q])
  await assert.rejects(decideAll(q, 'take-peer'), /移除该月全部人员/)
  await emptyLedger(q, '2025-02')
  await decideAll(q, 'take-peer')
  await assertInStep(p, q)
  const { status, rows } = await ledgerOf(q, '2025-02')
  assert.deepEqual([status, rows.length], ['archived', 2])
})

test('a school-hired voucher that the other PC has pushed is never unknown or deleted here', async () => {
  for (const [period, lister, other, unsafe, safe, advised] of [
    ['2024-10', p, q, 'keep-local', 'take-peer', '采用对端'],
    ['2024-09', q, p, 'take-peer', 'keep-local', '保留本机'],
  ] as const) {
    const listOn = async (pc: TestCore): Promise<TemporaryPayrollOutputListItem[]> =>
      (await pc.request('temporary-payroll:list-outputs')).filter(
        (output: TemporaryPayrollOutputListItem) => output.period === period,
      )
    await saveLedger(q, period)
    const { outputId } = await generatePackage(q, period)
    await assertInStep(p, q)
    const [{ id }] = await listOn(p)
    await p.request('temporary-payroll:delete-outputs', { outputId: id })
    const push = (status: string, attemptId?: string) =>
      q.request('temporary-payroll:set-voucher-push', { outputId, status, attemptId })
    await push('success', (await push('queued')).attemptId)
    for (const pc of [other, lister, other]) await sync(pc)

    await p.request('temporary-payroll:export-report-excel', { period, version: 1 })
    const [anew] = await listOn(p)
    assert.ok(anew.isPushedElsewhere)
    await assert.rejects(decideAll(lister, unsafe), new RegExp(`已经推送过.*请选择“${advised}”`))
    await decideAll(lister, safe)
    await assertInStep(p, q)
    assert.ok((await listOn(p)).some(({ pushStatus }) => pushStatus === 'success'))
  }
})

test('a trip that both PCs fetch is one record, and is paid only once', async () => {
  const bank = { payee_name: '张三', payee_bank: '澄阜支行', payee_account: '6228001' }
  await askReimbursement(p, 'crud:insert', 'bankAccount', bank)
  for (const pc of [p, q]) await pc.request('travel-reimb:list')
  await assertInStep(p, q)
  const revert = (pc: TestCore, batchNo: string) =>
    askReimbursement(pc, 'reimbursement:revertBatch', batchNo, 'ok')
  async function reimburse(pc: TestCore, day: string) {
    const order = [[70001], day]
    const prepared = await pc.request('travel-reimb:prepare-reimbursement', ...order)
    await pc.request('travel-reimb:confirm-reimbursement', ...order, prepared.batchNo, prepared)
  }
  await reimburse(p, '2025-03-09')
  await revert(p, '20250309001')
  await assertInStep(p, q)

  await reimburse(p, '2025-03-10')
  await reimburse(q, '2025-03-11')
  await assertBothFail(/同一条差旅登记/)
  for (const pc of [p, q]) {
    const [, batchNo] = /要撤销的是本机的批次 (\d+)/.exec((await sync(pc)).warnings.join()) ?? []
    if (batchNo) await revert(pc, batchNo)
  }
  await assertInStep(p, q)
  const batches: BatchSummary[] = await askReimbursement(q, 'reimbursement:listBatches')
  assert.deepEqual(
    batches.map(({ cnt }) => cnt),
    [1],
  )
})

test('a scanned invoice that both PCs take in is one invoice once the second is deleted', async () => {
  cloud.captures = [sampleCapture(1), sampleCapture(2, { status: 'buyer_mismatch' })]
  await askReimbursement(p, 'mobileSync:pull')
  await askReimbursement(q, 'mobileSync:recover')
  await assertBothFail(/invoice_no=24430000000000090001/)
  const [{ id }] = await q.sql('SELECT id FROM invoice')
  await askReimbursement(q, 'crud:delete', 'invoice', id)
  await syncUntilStill([p, q])
  await decideAll(q, 'take-peer')
  await assertInStep(p, q)
  assert.equal((await askReimbursement(q, 'mobileSync:listPending')).length, 1)
  assert.equal((await q.sql('SELECT id FROM invoice')).length, 1)
})

test('who obeys keeps each teacher once, whom both PCs have entered or retired in different order', async () => {
  const newcomers = inventSchool(6).rows.在职工资.slice(-2)
  const teachers = newcomers.map(({ 姓名 }) => 姓名)
  const rowOf = (pc: TestCore, table: string, name: unknown) =>
    selectColumn(pc, `SELECT id FROM "${table}" WHERE 姓名 = ?`, name)
  const WORKSHEETS = {
    在职工资: 'salary-active',
    退休工资: 'salary-retired',
    人事信息: 'local-hr-info',
  }

  /** Each clerk does what his own PC says, and nothing else. */
  async function obey(pc: TestCore) {
    const { warnings } = await sync(pc)
    const [, table, name] = /请删除本机「(.+?)」里(.+?)的这一条/.exec(warnings.join()) ?? []
    if (!table) return
    const worksheetId = WORKSHEETS[table as keyof typeof WORKSHEETS]
    await pc.request('worksheet:delete-record', worksheetId, ...(await rowOf(pc, table, name)))
  }

  async function playInBothOrders(deed: (pc: TestCore, index: number) => Promise<unknown>) {
    for (const index of [0, 1]) await deed(p, index)
    for (const index of [1, 0]) await deed(q, index)
    await sync(p)
    for (let round = 0; round < 6; round++) for (const pc of [q, p]) await obey(pc)
    await assertInStep(p, q)
  }

  await playInBothOrders(async (pc, index) => {
    const { 姓名, 证件号码: 身份证号码 } = newcomers[index]
    await pc.request('worksheet:create-record', 'local-hr-info', { 姓名, 身份证号码 })
    await pc.request('worksheet:create-record', 'salary-active', newcomers[index])
  })
  for (const name of teachers)
    for (const table of ['在职工资', '人事信息'])
      assert.equal((await rowOf(p, table, name)).length, 1)

  await playInBothOrders(async (pc, index) => {
    const [id] = await rowOf(pc, '在职工资', teachers[index])
    await pc.request('worksheet:retire-active-employee', id)
  })
  for (const name of teachers) assert.equal((await rowOf(p, '退休工资', name)).length, 1)
})

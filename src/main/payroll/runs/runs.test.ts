/*
 * Tests payroll runs from storage to portal: listing, deletion and restoring, the check before a
 * push, remarks on reviewed pay, and the back-pay ledger. All tests share one database, opened
 * once. The runs and the ledger are emptied before each test, but the restore marker set along the
 * way is not reset here, so order and the chosen periods matter. Several tests keep to a year of
 * their own for that reason.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  sampleFinalDeduction,
  sampleRunRow,
  sampleSnapshot,
} from '../../../../tests/support/payroll-runs.ts'
import { inventIdCard, storeSchool } from '../../../../tests/support/school.ts'
import { storeSchoolHiredMonth } from '../../../../tests/support/school-hired.ts'
import { periodOfDate } from '../../../shared/periods.ts'
import { insertRow, type Row } from '../../app/database/index.ts'
import { appInstance } from '../../app/instance/index.ts'
import { markBusinessDataRestored } from '../../app/restore-marker/index.ts'
import {
  listRecycleBinBatches,
  restoreRecycleBinBatch,
} from '../../worksheets/operations/recycle-bin.ts'
import { fingerprintSalaryTables } from '../../worksheets/salary/index.ts'
import { saveAutomaticMonthCloseHistory } from '../history/index.ts'
import { listMonthlyPayrollRunListItems } from './list.ts'
import { describePortalRecords } from './portal-records.ts'
import { listPeriodPushFileResults, recordMonthlyPayrollPushFileResult } from './push-results.ts'
import { assertMonthlyPayrollRunPushable, updateMonthlyPayrollPushStatus } from './push-status.ts'
import { adviseOnReviewLeftOut, remarkOnReviewedPay } from './reviewed-pay.ts'
import {
  deleteMonthlyPayrollRun,
  findMonthlyPayrollSourceSalaryOriginalPath,
  findSameMonthlyPayrollRun,
  getMonthlyPayrollRunById,
} from './store.ts'

const { db, root, close } = await openBusiness()
after(close)
beforeEach(() => {
  db.exec('DELETE FROM monthly_payroll_runs; DELETE FROM monthly_payroll_backpay_push_ledger')
  storeSchool(db)
})

/**
 * Answers the id of the new row. The snapshot argument is laid over the sample one level deep, so
 * a key passed as undefined overrides the sample's value; that is how a run without a
 * reconciliation is made below.
 */
const storeRun = (columns?: Row, snapshot?: object) =>
  insertRow(db, 'monthly_payroll_runs', sampleRunRow(columns, { ...sampleSnapshot(), ...snapshot }))

test('runs are listed newest first, old and damaged ones too', () => {
  // Both runs get the same time, so the id decides the order: the damaged run, stored second, is
  // listed first.
  const created_at = '2025-03-10 01:00:00'
  const sound = storeRun({ created_at }, { dataSourceMode: 'integrated' })
  storeRun({
    created_at,
    report_snapshot: '{"sheets',
    archive_manifest: '[',
    push_file_results: '[null]',
    salary_push_status: 'pushing',
    actual_pay: 1000,
    retired_housing: 200,
  })
  const [damaged, listed] = listMonthlyPayrollRunListItems()
  // The snapshot column is not null, so hasReportSnapshot is true although its JSON is cut off.
  // The unknown status 'pushing' is read as not pushed.
  assert.partialDeepStrictEqual(damaged, {
    reconciliation: null,
    hasReportSnapshot: true,
    salaryPushStatus: 'not-pushed',
    activeActualPay: 800,
    retiredHousingActualPay: 200,
  })
  assert.deepEqual([damaged.archiveManifest, damaged.pushFileResults], [[], []])
  // The reconciliation arrives without the snapshot, which the list does not load even for a sound
  // run.
  assert.deepEqual(
    [listed.id, listed.reconciliation?.status, listed.reportSnapshot],
    [sound, 'passed', null],
  )
  assert.equal(getMonthlyPayrollRunById(sound)?.dataSourceMode, 'integrated')
})

test('only a close that sealed the month and archived no run is incomplete', () => {
  const flags = () =>
    listMonthlyPayrollRunListItems().map((run) => run.canCancelIncompleteMonthClose)
  storeRun()
  assert.deepEqual(flags(), [false])
  saveAutomaticMonthCloseHistory(db, { year: 2025, month: 3 })
  assert.deepEqual(flags(), [true])
  storeRun({ archived_at: '2025-03-31' })
  // The receipt is still there, but one of the two runs is now archived. The open run therefore
  // changes from true to false, and the archived one, listed first, has no flag at all.
  assert.deepEqual(flags(), [undefined, false])
})

test('a generation finds its unchanged run and the workbook as it was received', () => {
  const columns = { report_fingerprint: 'f', source_salary_path: '工资表.xlsx' }
  // Nothing creates the path under root, while root itself exists. The lookup must pass over the
  // missing original and take the one that the outdated run names, although only the current run
  // counts when an unchanged one is sought.
  const current = storeRun(columns, { sourceSalaryOriginalPath: `${root}/gone` })
  storeRun({ ...columns, is_outdated: 1 }, { sourceSalaryOriginalPath: root })
  assert.equal(findSameMonthlyPayrollRun(2025, 3, 'f', undefined)?.id, current)
  assert.equal(findSameMonthlyPayrollRun(2025, 3, 'f', 'integrated'), null)
  assert.equal(findMonthlyPayrollSourceSalaryOriginalPath(2025, 3, '工资表.xlsx'), root)
})

test('a run with a final deduction still in force is not deleted', async () => {
  const id = storeRun({}, { insuranceFinalResults: [sampleFinalDeduction(5)] })
  await assert.rejects(deleteMonthlyPayrollRun(id), /不能普通删除/)
  // An id that does not exist answers false and does not throw. The empty recycle bin checked next
  // shows that the refused deletion left no batch behind either.
  assert.equal(await deleteMonthlyPayrollRun(id + 1), false)
  assert.deepEqual(listRecycleBinBatches(db), [])
  const insuranceFinalResults = [sampleFinalDeduction(5, { status: 'cancelled' })]
  assert.equal(await deleteMonthlyPayrollRun(storeRun({}, { insuranceFinalResults })), true)
})

/**
 * Each entry happens between the deletion and the restoring. A null reason means that the run
 * comes back current; otherwise it is the outdated reason expected. An outdated run or one of
 * another month does not displace it, but an archived one of the same month does.
 */
const whileDeleted: [what: string, happen: () => unknown, reason: string | null][] = [
  [
    'an outdated run and another month',
    () => [storeRun({ is_outdated: 1 }), storeRun({ month: 4 })],
    null,
  ],
  ['a new run', () => storeRun(), '同月已重新生成工资报账结果'],
  ['a close', () => storeRun({ archived_at: '2025-03-31' }), '同月已重新生成工资报账结果'],
  [
    'a changed salary',
    () => db.exec('UPDATE 在职工资 SET 岗位工资 = 2000.01'),
    '本地工资数据已修改，请重新生成报表',
  ],
  [
    'a changed school-hired ledger',
    () => storeSchoolHiredMonth(db, '2025-02'),
    '校聘工资已修改，请重新生成报表',
  ],
]
for (const [what, happen, reason] of whileDeleted)
  test(`a run restored after ${what} is ${reason ? 'outdated' : 'current'}`, async () => {
    // The fingerprint is taken before the change, so a later edit of the salaries makes it differ
    // when the run is restored. The successful push is stored to show that it turns into
    // needs-repush along with the outdating.
    const id = storeRun({
      salary_tables_fingerprint: fingerprintSalaryTables(),
      salary_push_status: 'success',
    })
    await deleteMonthlyPayrollRun(id)
    happen()
    await restoreRecycleBinBatch(listRecycleBinBatches(db)[0].id)
    assert.partialDeepStrictEqual(getMonthlyPayrollRunById(id), {
      outdatedReason: reason,
      salaryPushStatus: reason ? 'needs-repush' : 'success',
      reportSnapshot: sampleSnapshot(),
    })
    assert.equal(assertMonthlyPayrollRunPushable(id).ok, !reason)
  })

test('only a reviewed run may be pushed', () => {
  const issues = [
    { severity: 'warning', message: '提醒' },
    { severity: 'error', message: '不一致' },
  ]
  // Called without an argument, this stores a run that has no reconciliation, which is refused
  // with null in its place.
  const judge = (reconciliation?: object) =>
    assertMonthlyPayrollRunPushable(storeRun({}, { reconciliation }))
  assert.deepEqual(judge({ status: 'warning', issues }), { ok: true })
  // The error is second in the list, yet its message is the reason: the first error goes before an
  // earlier warning.
  assert.partialDeepStrictEqual(judge({ status: 'failed', issues }), {
    ok: false,
    reason: '不一致',
  })
  assert.partialDeepStrictEqual(judge(), { ok: false, reconciliation: null })
})

test('what a deleted run or a restored backup no longer tells may still be in the portal', async () => {
  const judge = (month: number) => assertMonthlyPayrollRunPushable(storeRun({ year: 2024, month }))
  // The two statuses are read differently: a failed insurance push may still have arrived and is
  // named, while the successful salary push is not.
  const pushed = { insurance_push_status: 'failed', salary_push_status: 'success' }
  await deleteMonthlyPayrollRun(storeRun({ year: 2024, month: 5, ...pushed }))
  assert.deepEqual(
    [judge(5), judge(6)],
    [{ ok: true, untracedTargets: ['insurance'] }, { ok: true }],
  )

  mkdirSync(appInstance().userDataRoot, { recursive: true })
  // Months count from 0 here, so this is 15 June 2024. June was clear a moment ago and now has
  // insurance and voucher in doubt, though nothing of it was deleted; July comes after the restore
  // and stays clear. Salary is not named on account of a restore.
  markBusinessDataRestored(new Date(2024, 5, 15))
  assert.deepEqual(
    [judge(6), judge(7)],
    [{ ok: true, untracedTargets: ['insurance', 'voucher'] }, { ok: true }],
  )
})

test('before a further push all is named that earlier ones brought, a deleted run’s too', async () => {
  // Builds a snapshot that keeps the sample's first sheet and adds insurance rows, with the
  // summary in the fifth cell and an amount of 10 in the sixth.
  const paying = (...summaries: string[]) => {
    const rows = summaries.map((summary) => ['', '', '', '', `实验小学3月份${summary}`, 10])
    const [vouchers] = sampleSnapshot().sheets
    return { sheets: [vouchers, { name: '保险导入', columns: [], rows }] }
  }
  const pushed = { insurance_push_status: 'failed' }
  await deleteMonthlyPayrollRun(
    storeRun(pushed, paying('校聘医保等四险单位', '在职个人所得税（个人）')),
  )
  // This run was not pushed, so its 工伤保险 must be absent from the text below. The deleted run's
  // insurance push failed and may have arrived, so its kinds are named beside the run's own.
  storeRun({}, paying('在职工伤保险（单位）'))
  const run = storeRun({}, paying('在职医保、失业保险（个人）', '在职医保、生育保险（单位）'))
  assert.deepEqual(describePortalRecords(run), {
    insurance: '实验小学3月份在职医保、失业保险、生育保险、个人所得税；实验小学3月份校聘医保等四险',
    voucher: '2025年3月的“本月工资”和“五险一金、个税等”',
  })
})

/**
 * The card depends on the position alone, so the same position in two runs is the same person and
 * the amounts can be compared one by one.
 */
const pays = (...amounts: number[]) =>
  amounts.map((amount, at) => ({ idCard: inventIdCard(1990, at), name: `教师${at}`, amount }))
/**
 * Undefined means that nothing was reviewed, an empty string that the pay is unchanged, and any
 * other text is how the remark goes on after the month. In the last case 3900 + 1470 gives the
 * same 5370 as 4000 + 1370, so only the comparison by person can notice it.
 */
const reviews: [name: string, reviewed: number[][], remark: string | undefined][] = [
  ['before any review', [], undefined],
  ['after the same pay', [[4000, 1370]], ''],
  ['after another total', [[4000, 1385]], '上次送审的实发合计是 5,385.00 元，现在是 5,370.00 元'],
  [
    'after two reviews',
    [
      [4000, 1385],
      [4000, 1370],
    ],
    '',
  ],
  ['after a raise for the wrong person', [[3900, 1470]], '送审后，教师0、教师1 的实发金额改过'],
]
for (const [name, reviewed, remark] of reviews)
  test(`a run beside the pay in review: ${name}`, async () => {
    const year = 2023
    // The position becomes the last digit of the review day, so the second review is dated
    // 2023-03-11 and is the one compared. The reviewed runs are outdated on purpose: being
    // outdated must not hide a review.
    for (const [at, amounts] of reviewed.entries()) {
      const review = { salary_review_status: 'success', salary_reviewed_at: `2023-03-1${at}` }
      const actual_pay = amounts[0] + amounts[1]
      storeRun({ year, actual_pay, is_outdated: 1, ...review }, { netPays: pays(...amounts) })
    }
    const id = storeRun({ year, actual_pay: 5370 }, { netPays: pays(4000, 1370) })
    const said = remarkOnReviewedPay(db, getMonthlyPayrollRunById(id) ?? assert.fail())
    if (remark) assert.ok(said?.startsWith(`2023年3月工资${remark}`), said)
    else assert.equal(said, remark)
  })

test('a full push leaves another month’s review to the clerk, and one from before a restore', () => {
  mkdirSync(appInstance().userDataRoot, { recursive: true })
  markBusinessDataRestored(new Date(2024, 5, 15))
  // Without a review time the run counts as not reviewed. With one, the new run is itself the
  // month's last reviewed run, so its pay agrees and only the time of the review against the
  // restore decides the advice.
  const advise = (year: number, month: number, salary_reviewed_at?: string) => {
    const review = salary_reviewed_at && { salary_review_status: 'success', salary_reviewed_at }
    return adviseOnReviewLeftOut(storeRun({ year, month, ...review }))
  }
  const { year, month } = periodOfDate(new Date())
  assert.equal(advise(year, month), null)
  assert.match(advise(2024, 7) ?? '', /^2024年7月不是本月，.*还没有送审的/)
  assert.equal(advise(2024, 8, '2024-08-10T01:00:00.000Z'), null)
  // The review of 10 May lies before the restore of 15 June and is in doubt. The one of 20 June
  // lies after it, so no advice is given, although June is a month whose pushes are in doubt.
  assert.match(advise(2024, 5, '2024-05-10T01:00:00.000Z') ?? '', /^本机恢复过备份：/)
  assert.equal(advise(2024, 6, '2024-06-20T01:00:00.000Z'), null)
})

test('a failed push keeps the time of the last success', async () => {
  const id = storeRun()
  const { voucherPushedAt } = await updateMonthlyPayrollPushStatus(id, 'voucher', 'success')
  assert.ok(voucherPushedAt)
  // A failure writes the status and leaves the time column out of the update. The null salary time
  // shows that the other targets are not touched.
  assert.partialDeepStrictEqual(await updateMonthlyPayrollPushStatus(id, 'voucher', 'failed'), {
    voucherPushStatus: 'failed',
    voucherPushedAt,
    salaryPushedAt: null,
  })
  // The target becomes part of a column name, so an unknown one is refused before anything is
  // written.
  await assert.rejects(updateMonthlyPayrollPushStatus(id, 'x' as never, 'failed'), /推送目标/)
  await assert.rejects(updateMonthlyPayrollPushStatus(id + 1, 'salary', 'failed'), /未找到/)
})

test('back pay that may have arrived enters the ledger with its result, and outlives the run', async () => {
  const id = storeRun()
  // The keys hold a duplicate, one with spaces around it and an empty one. Trimmed and made unique
  // they are K1 and K2, so one upload makes two ledger rows.
  const record = (kind: string, outcome: string, at = 'T') =>
    recordMonthlyPayrollPushFileResult(id, {
      kind,
      outcome,
      rowKeys: ['K1', 'K1', ' K2 ', ''],
      at,
    })
  // Three results reach the same run at once and all must be kept, none overwriting another. The
  // failure has the time 'U', so it clears no ledger rows of the unknown upload at 'T'.
  await Promise.all([
    record('backpay', 'unknown'),
    record('backpay', 'failed', 'U'),
    record('salary', 'success'),
  ])
  await assert.rejects(record('insurance', 'success'), /推送结果格式不正确/)
  // Fails on the second key, when the run's results and the row for K1 have already been written.
  // The whole transaction must roll back: the ledger checked at the end still says unknown for
  // both keys, not success.
  db.exec(`
    CREATE TEMP TRIGGER disk_full BEFORE INSERT ON monthly_payroll_backpay_push_ledger
    WHEN NEW.row_key = 'K2' BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  await assert.rejects(record('backpay', 'success'), /disk full/)
  db.exec('DROP TRIGGER disk_full')
  assert.equal(getMonthlyPayrollRunById(id)?.pushFileResults.length, 3)
  // The portal's answer takes the place of what was kept before the upload.
  await record('backpay', 'failed', await record('backpay', 'unknown', ''))
  // The empty time is filled in by the first call and passed to the second, so both are the same
  // upload. The failure replaces the unknown result, making 3 + 1 = 4 entries, and takes its
  // ledger rows away again.
  assert.equal(getMonthlyPayrollRunById(id)?.pushFileResults.length, 4)

  await deleteMonthlyPayrollRun(id)
  const entry = {
    kind: 'backpay',
    outcome: 'unknown',
    fileName: '永久补发防重复账本',
    at: 'T',
    runId: 0,
  }
  // With the run deleted, its own results are gone and the two ledger rows remain. They have runId
  // 0, and the general file name because none was given with the upload.
  assert.deepEqual(listPeriodPushFileResults(2025, 3), [
    { ...entry, rowKeys: ['K1'] },
    { ...entry, rowKeys: ['K2'] },
  ])
})

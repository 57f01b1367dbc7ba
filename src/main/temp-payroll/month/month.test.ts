/*
 * Runs the temporary payroll requests end to end against a started core: making packages, closing,
 * reconciling, taking over taxes, pushing vouchers, exporting and printing. Most tests share one
 * core and one prepared month, so they run in order and keep apart by using ledger months of their
 * own. The exception is the test of a switch back, which starts its own core because it changes
 * which tax source is current. Results are judged by answers and refusals, and in places by the
 * files and database rows left behind.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../../tests/support/core.ts'
import {
  closeMonth,
  generateMonth,
  listRuns,
  prepareMonth,
  SAMPLE_DAY,
} from '../../../../tests/support/month.ts'
import { readPdfPages, TEST_PRINTERS } from '../../../../tests/support/printers.ts'
import {
  asDesignatedUnit,
  generatePackage,
  inventSchoolHiredStaff,
  saveLedger,
} from '../../../../tests/support/school-hired.ts'
import { taxRows, writeSourceFiles } from '../../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import type { SourceFileVersion } from '../../../shared/payroll/sources/sources.ts'
import type { TemporaryRowContent } from '../../../shared/temp-payroll/row.ts'

const [invented] = inventSchoolHiredStaff(1)
/**
 * Earns 3500 and has 567.5 of insurance (280 + 70 + 17.5 + 200) and 32.5 of tax withheld, 600
 * together, which leaves 2900 net. The assertions below repeat these figures, so a change here
 * must be carried through them.
 */
const wang = {
  ...invented,
  name: '王五',
  earnings: { ...invented.earnings, basicSalary: 3500, otherSalary: 0 },
  personalInsurance: {
    ...invented.personalInsurance,
    'pension-enterprise': 280,
    'medical-basic': 70,
    unemployment: 17.5,
    housing: 200,
  },
  otherDeductions: { ...invented.otherDeductions, personalTax: 32.5 },
}

let core: TestCore
let input: MonthlyPayrollInput

before(async () => {
  core = await startTestCore({ now: SAMPLE_DAY, printers: TEST_PRINTERS })
  input = await prepareMonth(core, { school: asDesignatedUnit() })
})
// The optional call keeps a failed start from being covered up by a second error, as core is then
// still unset.
after(() => core?.stop())

const ask = (action: string, ...values: unknown[]) =>
  core.request(`temporary-payroll:${action}`, ...values)
/**
 * Looks the output up again by its id, so that a test sees the stored state and not the answer of
 * the call that made it.
 */
const listed = async (id: number) =>
  (await ask('list-outputs')).find((output: { id: number }) => output.id === id)

test('the school-hired month joins the regular one, and outlasts its close and the cancel', async () => {
  const { run } = await generateMonth(core, input)
  await saveLedger(core, '2025-02', [wang])
  const made = await generatePackage(core, '2025-02')
  const { outputId } = made
  assert.match(
    basename(made.voucherFilePath),
    /^校聘工资记账凭证_报账202503_工资202502_v1_\d{8}-\d{6}\.xlsx$/,
  )
  // The page reads the voucher while the user is at work already.
  const [{ accounting }, madeBefore] = await Promise.all([
    ask('output-bundle', outputId),
    generatePackage(core, '2025-02'),
  ])
  // Asking for the same package twice yields the same output, even while its voucher is being
  // read.
  assert.deepEqual(madeBefore, made)
  assert.equal(accounting.columns.length, 51)
  // Both halves of the voucher balance: 3500 stands against 200 housing, 367.5 other insurance
  // (280 + 70 + 17.5), 32.5 tax and 2900 net; then 2900 stands against 2900. Date and voucher
  // number are the same on each line, so they are put in front by the map.
  assert.deepEqual(
    accounting.rows.map((row: ReportRow) => [row[0], row[2], row[3], row[5], row[6]]),
    [
      ['500101', 3500, 0],
      ['2307', 0, 200],
      ['2307', 0, 367.5],
      ['210207', 0, 32.5],
      ['410102', 0, 2900],
      ['7201010103', 2900, 0],
      ['61010202', 0, 2900],
    ].map((line) => ['2025-03-31', '2', ...line]),
  )
  // The second round leaves the school-hired output out: the regular run must be exportable alone
  // under the same kind of name.
  for (const schoolHireOutputId of [outputId, undefined]) {
    const { filePath } = await ask('export-combined', {
      document: '凭证',
      regularRunId: run.id,
      schoolHireOutputId,
    })
    assert.match(basename(filePath), /^202503_凭证_合并_\d+\.xlsx$/)
  }

  const closed = {
    period: '2025-02',
    reportPeriod: '2025-03',
    nextPeriod: '2025-03',
    nextReportPeriod: '2025-04',
    version: 1,
  }
  assert.deepEqual(await ask('close-month', { outputId }), { ...closed, alreadyClosed: false })
  // The order matters here. The regular month is closed over one ledger of March, the ledger then
  // changes, and only cancelling the close brings the run back into a state where it is reported
  // as outdated. The school-hired close stands throughout, so asking again answers the same facts
  // with alreadyClosed set.
  await saveLedger(core, '2025-03', [invented])
  await closeMonth(core, run.id)
  await saveLedger(core, '2025-03', [wang])
  await core.request('monthly-payroll:cancel-month-close', run.id)
  assert.match((await listRuns(core))[0].outdatedReason ?? '', /^校聘人员的保险已修改/)
  assert.deepEqual(await ask('close-month', { outputId }), { ...closed, alreadyClosed: true })
  // Exactly one history record may exist, although the month was closed twice and the regular
  // close was cancelled. Its 600 withheld is the 567.5 of insurance plus the 32.5 of tax.
  const [record, ...others] = await core.sql('SELECT values_json FROM history_salary_records')
  const { 姓名, 应发工资, 个人代扣, 实发工资 } = JSON.parse(record.values_json)
  assert.deepEqual([姓名, 应发工资, 个人代扣, 实发工资, others], ['王五', 3500, 600, 2900, []])
  await assert.rejects(ask('delete-outputs', { outputId }), /不能直接删除/)
})

test('a ledger that the declaration does not cover fails the check, and is marked', async () => {
  await saveLedger(core, '2025-03', [wang])
  // The ledger of February withholds a tax that the sample tax file does not declare.
  await core.sql(`DELETE FROM monthly_payroll_source_versions WHERE kind = 'tax'`)
  // Only the file name is sent, so this also goes through the lookup in the import folder.
  const { passed, blockers } = await ask(
    'reconcile',
    '2025-03',
    basename(input.socialSecurityWorkbookPath ?? ''),
  )
  assert.equal(passed, false)
  assert.match(blockers[0], /缺少：企业职工基本养老保险（个人）、企业职工基本养老保险（单位）/)
  // The difference is the whole 17.5 withheld from wang.
  assert.ok(blockers.some((text: string) => /^「失业保险」个人差额 -17.5：/.test(text)))
  // A failed check is stored all the same, and the ledger's status shows it.
  assert.equal((await ask('get-ledger', { period: '2025-03' })).status, 'reconciling')

  // The bytes begin like a zip archive, as a real xlsx does, but nothing readable follows. The
  // pattern asks only for four Chinese characters in a row, that is, for a message a user can
  // read.
  writeFileSync(join(core.instance.importFolder, '坏.xlsx'), 'PK\x03\x04 broken')
  await assert.rejects(ask('reconcile', '2025-03', '坏.xlsx'), /[一-龥]{4}/)
})

test('a tax is taken over only from a sound file, once, as a new version', async () => {
  const path = input.taxWorkbookPath ?? ''
  const request = { period: '2024-05', version: 1, reportPeriod: '2024-06' }
  // Each call overwrites the one tax file and previews again, so an earlier review becomes stale
  // by the next call. The tax may be a text, to try an amount that is no number.
  const review = (tax: number | string) => {
    const header = [
      '工号',
      '姓名',
      '证件类型',
      '证件号码',
      '税款所属期起',
      '税款所属期止',
      '所得项目',
      '本期收入',
      '应补(退)税额',
    ]
    const row = [
      '1',
      '王五',
      '居民身份证',
      wang.idCard,
      '2024-05-01',
      '2024-05-31',
      '正常工资薪金',
      3500,
      tax,
    ]
    writeFileSync(path, workbookBytes({ 个税: [header, row] }))
    return ask('preview-tax', request)
  }
  await saveLedger(core, '2024-05', [wang])
  // The header is row 1 of the sheet, so the only person stands in row 2.
  assert.match((await review('四十五')).blockers[0], /第2行税额不是有效金额/)
  writeFileSync(path, 'PK\x03\x04 broken')
  assert.match((await ask('preview-tax', request)).warnings.join(), /“个税计算表.xlsx”无法读取/)
  const stale = await review(40)
  // The net pay moves by the difference of the taxes: 2900 + 32.5 - 45 = 2887.5.
  const { reviewId, differences } = await review(45)
  assert.deepEqual(differences, [
    { rowIndex: 1, name: '王五', oldTax: 32.5, newTax: 45, oldNet: 2900, newNet: 2887.5 },
  ])

  const confirm = (taxReviewId: string, selectedTaxRowIndexes = [1]) =>
    ask('generate-accounting', { ...request, taxReviewId, selectedTaxRowIndexes })
  await assert.rejects(confirm(stale.reviewId), /个税来源文件已变化/)
  // Row 1 chosen twice makes two entries for one difference, which is refused.
  await assert.rejects(confirm(reviewId, [1, 1]), /个税差异选择无效/)
  const { version, netPay } = await listed((await confirm(reviewId)).outputId)
  assert.deepEqual([version, netPay], [2, 2887.5])
  assert.match((await ask('get-ledger', { period: '2024-05' })).remark, /报账月份202406；确认1行$/)
  // The confirmation before has used the review up, so the same id cannot save a third version.
  await assert.rejects(confirm(reviewId), /个税核对已失效/)
  // Later tests use the same import folder and must not meet this file.
  rmSync(path)
})

// The local core and input hide the shared ones; `await using` disposes of the core when the test
// ends, also after a failure.
test("after a switch back, the tax check reads our copy and not the folder's wrong files", async () => {
  await using core = await startTestCore({ now: SAMPLE_DAY })
  const school = asDesignatedUnit()
  const input = await prepareMonth(core, { school })
  await saveLedger(core, '2025-02', [wang])
  writeSourceFiles(core.instance.importFolder, school, [wang])
  await generateMonth(core, input)
  // This file declares 99 where the ledger has 32.5. If it were read, the preview would show a
  // difference, or a blocker for several tax files, so the empty lists below prove that the stored
  // copy was used.
  const dearer = { ...wang, otherDeductions: { ...wang.otherDeductions, personalTax: 99 } }
  const wrong = workbookBytes({ 个税: taxRows(school, () => 99, [dearer]) })
  writeFileSync(join(core.instance.importFolder, '错.xlsx'), wrong)
  const versions = await core.request('monthly-payroll:list-source-versions', 2025, 3)
  const { id } = versions.find(({ kind }: SourceFileVersion) => kind === 'tax')
  await core.request('monthly-payroll:set-source-version-current', id)

  const request = { period: '2025-02', version: 1, reportPeriod: '2025-03' }
  assert.partialDeepStrictEqual(await core.request('temporary-payroll:preview-tax', request), {
    sourceFileName: '个税计算表.xlsx',
    matchedCount: 1,
    differences: [],
    blockers: [],
  })
})

test('what cannot be booked stops the package and leaves no file', async () => {
  const folder = dirname((await ask('list-outputs'))[0].filePath)
  const files = readdirSync(folder)
  // Each case is refused for a reason of its own: the first has a deduction of 50 with no account
  // to book it to, the second has no earnings but 485 withheld, so the net would be -485.00.
  const docked = { ...wang.otherDeductions, attendanceDeduction: 50 }
  const [, insured] = inventSchoolHiredStaff(2)
  const unpaid = { ...insured, earnings: { ...insured.earnings, basicSalary: 0, otherSalary: 0 } }
  const cases: [rows: TemporaryRowContent[], refusal: RegExp][] = [
    [
      [{ ...wang, otherDeductions: docked }],
      /其他个人扣款尚无经确认的挂账科目，已停止生成校聘凭证/,
    ],
    [[wang, unpaid], /校聘工资实发不能为负数：唐小苗 -485.00。请在校聘工资中补上应发工资/],
  ]
  for (const [rows, refusal] of cases) {
    await saveLedger(core, '2024-07', rows)
    // Both cases save into the same month, so the version is read anew for each one.
    const { importVersion } = await ask('get-ledger', { period: '2024-07' })
    await assert.rejects(generatePackage(core, '2024-07', importVersion), refusal)
    // The folder is compared by its full list of names, so a half-made package would show up too.
    assert.deepEqual(readdirSync(folder), files)
  }
})

test('a push is settled only by its own attempt; one cut off by the end of the program has failed', async () => {
  await saveLedger(core, '2024-08', [wang])
  const { outputId, voucherFilePath } = await generatePackage(core, '2024-08')
  const push = (status: string, more = {}) => ask('set-voucher-push', { outputId, status, ...more })
  const first = await push('queued')
  // Queuing hands out the voucher's bytes, which must be those on disk.
  assert.equal(first.fileBase64, readFileSync(voucherFilePath, 'base64'))
  await assert.rejects(ask('close-month', { outputId }), /正在推送/)
  // Nobody is left to report on the attempt after a restart, so the queued push must come back as
  // failed and no longer hold up the month.
  await core.restart()
  await core.login()
  assert.equal((await listed(outputId)).pushStatus, 'failed')

  const { attemptId } = await push('queued')
  // The attempt from before the restart has been replaced, so its late report must not settle the
  // new one.
  await assert.rejects(push('success', { attemptId: first.attemptId }), /推送尝试已变化/)
  await push('success', { attemptId })
  // A failure reported after the success does not undo it: a repeat still needs confirmation, and
  // the package made again at the end still says success.
  await push('failed', { attemptId })
  await assert.rejects(push('queued'), /须明确确认/)
  writeFileSync(voucherFilePath, 'edited')
  // Confirming the repeat does not help once the file differs from what was recorded.
  await assert.rejects(push('queued', { confirmRepeat: true }), /文件内容已变化/)
  assert.equal(
    (await listed((await generatePackage(core, '2024-08')).outputId)).pushStatus,
    'success',
  )
})

test('a package made again still knows of a push that may have arrived', async () => {
  await saveLedger(core, '2024-04', [wang])
  const { outputId, voucherFilePath } = await generatePackage(core, '2024-04')
  const { attemptId } = await ask('set-voucher-push', { outputId, status: 'queued' })
  await ask('set-voucher-push', { outputId, status: 'failed', attemptId })
  // Without its voucher the old output cannot be reused, so a new one is made, and it must take
  // over the push status.
  rmSync(voucherFilePath)
  const again = await generatePackage(core, '2024-04')
  assert.notEqual(again.outputId, outputId)
  assert.equal((await listed(again.outputId)).pushStatus, 'failed')
})

test('files and printouts are recorded, a cancelled print is not, and the set is deleted as one', async () => {
  await saveLedger(core, '2024-09', inventSchoolHiredStaff(60))
  const request = { period: '2024-09', version: 1, paper: 'a4', includeEmployer: true }
  const excel = await ask('export-report-excel', request)
  const pdf = await ask('export-report-pdf', request)
  assert.ok((await readPdfPages(readFileSync(pdf.filePath))).length > 5)
  // A null answer stands for a dialog that the user dismissed. The next print names its printer,
  // and only that one reaches core.printed.
  await core.queueDialogs(null)
  assert.equal((await ask('print-report', request)).cancelled, true)
  const printout = await ask('print-report', { ...request, printerName: TEST_PRINTERS[0].name })
  assert.equal(core.printed.length, 1)

  await saveLedger(core, '2024-09', [wang])
  // Version 1 is no longer the newest. It can still be shown on request, with its own 60 rows and
  // not the single row saved since.
  await assert.rejects(ask('get-report-html', request), /已产生新版本/)
  assert.match(
    (await ask('get-report-html', { ...request, requireCurrent: false })).html,
    /历史版本 · 全月 60 行/,
  )
  const { deletedOutputIds } = await ask('delete-outputs', { outputId: pdf.outputId })
  // Naming any one of them removes all three, and the answer lists the newest first.
  assert.deepEqual(deletedOutputIds, [printout.outputId, pdf.outputId, excel.outputId])
})

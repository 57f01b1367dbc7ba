/*
 * Runs whole payroll months against one started core and checks what they answer, store and write
 * to disk. Tests prepare a month with the support helpers, mostly change one thing in its input,
 * files or tables, and then preprocess or generate it. Clock, database and output folder are
 * shared, so a hook resets them and the tests rely on running one after another. Many expected
 * amounts build on the sample month: 5,710 active pay, 800 other pay and 200 retired housing make
 * 6,710 gross, and 1,340 withheld leaves 5,370 net.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { read } from '@e965/xlsx'
import { startTestCore } from '../../../../tests/support/core.ts'
import {
  generateMonth,
  listRuns,
  prepareMonth,
  preprocessMonth,
  runGenerate,
  runPreprocess,
  SAMPLE_DAY,
} from '../../../../tests/support/month.ts'
import { inventIdCard, inventSchool } from '../../../../tests/support/school.ts'
import { declarationRows, salarySheets, taxRows } from '../../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import { sumMoney } from '../../../shared/money.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import {
  findReportSheet,
  type PayrollReportSnapshot,
} from '../../../shared/payroll/outputs/report.ts'

/**
 * One core serves every test below, which saves a start per test but means that whatever a test
 * leaves behind outside the reset hook reaches the next one.
 */
const core = await startTestCore({ now: SAMPLE_DAY })
after(() => core.stop())
beforeEach(async () => {
  // A leftover run could be reused or replaced by the next test, and a remembered identity match
  // would remove the question that the test of matching by name expects.
  for (const table of ['runs', 'source_versions', 'identity_aliases'])
    await core.sql(`DELETE FROM monthly_payroll_${table}`)
  await core.sql(`DELETE FROM app_settings WHERE key LIKE 'monthly-payroll.salary-import-scope.%'`)
  // Several tests take the existence of this folder as proof that something was written, so it
  // must be gone beforehand. The constant is declared further down, which works because the hook
  // runs after the module has reached its first test.
  rmSync(outputFolder, { recursive: true, force: true })
  // Some tests move the clock to another day or month, and the day decides whether a run is
  // reused.
  await core.setNow(SAMPLE_DAY)
})

const outputFolder = path.join(core.instance.tempRoot, '工资报账')
/**
 * A sheet that is absent gives no rows instead of an error, so a missing sheet shows up as a
 * failed comparison in the test.
 */
const rowsOf = (report: PayrollReportSnapshot, name: string) =>
  findReportSheet(report, name)?.rows ?? []
/**
 * A cell is either a bare value or an object with its value in v; both end as a number here.
 */
const amountOf = (cell: Cell) =>
  Number(typeof cell === 'object' && cell && 'v' in cell ? cell.v : cell)
/**
 * Joins the statuses in the order of the checks, so one string pins both their results and their
 * sequence. Without a reconciliation it is undefined, which equals no expected string.
 */
const checksOf = ({ reconciliation }: PayrollReportSnapshot) =>
  reconciliation?.checks.map(({ status }) => status).join(' ')

test('the sample month is confirmed, generated and reviewed', async () => {
  const input = await prepareMonth(core)
  // The first pass without a token proposes changes and writes nothing. The tax of 15 raises the
  // withholding from 1325 to 1340 and lowers the net pay from 4385 to 4370.
  const { payrollWriteReview: review } = await runPreprocess(core, input)
  assert.deepEqual(
    review?.rows.map((row) => [row.fieldName, row.oldValue, row.newValue]),
    [
      ['补扣工资', 0, 15],
      ['代扣工资', 1325, 1340],
      ['实发合计', 4385, 4370],
    ],
  )
  // The table still holds the old net pay, which proves that the proposal waits for its token.
  assert.deepEqual(await core.sql('SELECT 实发合计 FROM 在职工资'), [{ 实发合计: 4385 }])
  // Handing back the token of the review is what lets the same input be written.
  const confirmed = await runPreprocess(core, { ...input, payrollReviewToken: review?.token })
  assert.equal(confirmed.messages[0], '月度工资报账预处理 执行完成，影响 15 行')
  assert.deepEqual(confirmed.warnings, [])
  assert.ok(
    confirmed.messages.includes('个税表有 1 人未匹配在职或校聘工资：李建芳；请核对人员归属。'),
  )

  const { run, report } = await generateMonth(core, input)
  assert.equal(
    report.message,
    '已生成 8 张报表预览，并输出保险导入文件、补发工资文件、凭证导入文件',
  )
  assert.equal(checksOf(report), 'passed not_run passed warning passed passed passed')
  assert.match(run.voucherImportPath ?? '', /凭证_2025031009\d{4}\.xlsx$/)
  // The net total is 5710 - 1325 - 15 = 4370 for the active teacher, plus 800 from the other
  // salaries and 200 for the retiree, hence 5370. The withholding total leaves out the tax, which
  // has its own member.
  assert.deepEqual(
    [run.salaryTotal, run.withholdingTotal, run.taxTotal, run.actualPay, run.retiredHousing],
    [5710, 1325, 15, 5370, 200],
  )
  assert.deepEqual(rowsOf(report, '自动生成').at(-1)?.slice(5), [
    ...['合计', 6710, 6710, ''],
    ...['合计', 5370, 5370],
  ])
  // The five earnings 3500, 10, 400, 300 and 1500 add up to the 5710 of the run; the 800 and 200
  // behind them complete the gross 6710.
  assert.deepEqual(
    rowsOf(report, '工资汇总')[4],
    [1, 3500, 10, 400, 300, 1500, 0, 1, 800, 200, 0, 0, 0],
  )
  assert.deepEqual(rowsOf(report, '五险一金')[15].slice(0, 3), [
    '付五险一金、个税等（零余额）',
    '',
    3545,
  ])
  assert.deepEqual(
    rowsOf(report, '报销凭证').map((row) => row.at(-1)),
    [7, 4],
  )
  // What generation answered must equal what is stored under the run, since the history shows the
  // stored snapshot.
  assert.deepEqual(await core.request('monthly-payroll:get-run-report', run.id), report)
})

test('back pay counts inside the basic salary, and both vouchers balance', async () => {
  const input = await prepareMonth(core)
  // Changed after the files are prepared, so the 500 stands in the table alone.
  await core.sql('UPDATE 在职工资 SET 补发工资 = 500')
  const { report } = await generateMonth(core, input)
  const [, salary] = rowsOf(report, '报销凭证')
  // Gross rises from 6710 to 7210 while the 1340 withheld stays, so the net becomes 5870.
  assert.deepEqual(salary.slice(2, 5), [7210, 1340, 5870])
  assert.match(String(salary[8]), /^基本工资2660$/m)
  const { columns = [], rows = [] } = findReportSheet(report, '凭证') ?? {}
  // Columns are found by a word in their heading, so the test does not depend on their position.
  const [number, debit, credit] = ['凭证号', '借方', '贷方'].map((word) =>
    columns.findIndex((column) => column.includes(word)),
  )
  const vouchers = Map.groupBy(rows, (row) => row[number])
  assert.equal(vouchers.size, 2)
  for (const lines of vouchers.values()) {
    const total = (column: number) => sumMoney(lines.map((line) => Number(line[column])))
    // Two empty columns would balance as well, so the debit must be above 0 before the equality
    // means anything.
    assert.ok(total(debit) > 0)
    assert.equal(total(debit), total(credit))
  }
})

test('the same day reuses the run; another day replaces it and its files', async () => {
  const input = await prepareMonth(core)
  const first = await generateMonth(core, input)
  // Same day, same tables and same sheets: the fingerprint matches the first run, so its voucher
  // path comes back and no new run is stored.
  const again = await generateMonth(core, input)
  assert.equal(again.report.message, '本次报表内容无变化，未重新生成文件，已沿用上次输出结果')
  assert.equal(again.report.voucherImportPath, first.run.voucherImportPath)

  // The voucher sheet carries a date, so a new day changes the sheets and their fingerprint, and
  // the month gets a new run.
  await core.setNow('2025-03-11T09:00:00')
  await generateMonth(core, input)
  // The newest run is listed first. The replaced one stays in the history with a reason, but its
  // voucher path is cleared and the file is deleted.
  const [current, old] = await listRuns(core)
  assert.deepEqual(
    [old.outdatedReason, old.voucherImportPath],
    ['同月已重新生成工资报账结果', null],
  )
  assert.deepEqual(
    [first.run, current].map((run) => existsSync(run.voucherImportPath ?? '')),
    [false, true],
  )
})

test('the declaration completes the run of the salary stage, which keeps its push', async () => {
  const input = await prepareMonth(core)
  // Leaving out the social security file makes a run of the salary stage alone, which can be
  // pushed but not archived.
  const stage = await generateMonth(core, { ...input, socialSecurityWorkbookPath: undefined })
  const oldFile = stage.run.payrollBackpayPath ?? ''
  // The finished push is the state that the later completion must not lose, as it would otherwise
  // have to be repeated.
  await core.request('monthly-payroll:update-push-status', stage.run.id, 'salary', 'success')
  await assert.rejects(core.request('monthly-payroll:archive-run', stage.run.id), /社保文件未补齐/)

  // Makes the database refuse the update that completes the run, to imitate a failure after the
  // new output files have been written.
  await core.sql(`
    CREATE TRIGGER fail BEFORE UPDATE OF source_social_path ON monthly_payroll_runs
    BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  // The workflow turns the error into an answer with ok false, so nothing is thrown here. The
  // trigger must be dropped before the month can be completed.
  assert.equal((await runGenerate(core, input)).ok, false)
  await core.sql('DROP TRIGGER fail')
  // The old file must outlive the failed update, because the stored run still points to it. It may
  // go once the new paths are stored, as the last assertion expects.
  assert.ok(existsSync(oldFile))

  const { run, report } = await generateMonth(core, input)
  assert.match(report.message, /；社保补齐，工资部分无变化/)
  // The same id shows that the declaration was added to the existing run and did not create a
  // second one.
  assert.deepEqual([run.id, run.salaryPushStatus], [stage.run.id, 'success'])
  assert.deepEqual([oldFile, run.payrollBackpayPath ?? ''].map(existsSync), [false, true])
})

test("a declaration without the unit's own share is generated with a warning", async () => {
  const input = await prepareMonth(core)
  // A row is matched as one string with its cells joined, so the words may stand in different
  // cells as long as their order holds.
  const rows = declarationRows(inventSchool()).filter((row) => !/养老.*单位缴纳/.test(String(row)))
  writeFileSync(input.socialSecurityWorkbookPath ?? '', workbookBytes({ 汇总: rows }))
  const { result } = await generateMonth(core, input)
  assert.match(
    result.warnings.join('\n'),
    /^社保文件“社保费未申报汇总信息.xlsx”里，机关事业单位基本养老保险只有个人/m,
  )
})

/**
 * Each entry holds a test name, a function that spoils a month already prepared, and the reason
 * the answer must contain. A function may change the input object, a file or a table. In the case
 * of earnings without a voucher line, 100 more in the table lifts the pay from 5,710 to 5,810, and
 * the report's 6,810 against the source's 6,710 gives the difference of -100.
 */
const refusals: [string, (input: MonthlyPayrollInput) => unknown, RegExp][] = [
  ['another month', (input) => Object.assign(input, { month: 2 }), /请切回2025年3月/],
  [
    'tables of another month',
    () => core.sql('UPDATE 退休工资 SET 月份 = 2'),
    /必须全部为2025年3月/,
  ],
  ['a damaged file', (input) => writeFileSync(input.taxWorkbookPath ?? '', 'PK\x03\x04坏'), /个税/],
  ['a missing file', (input) => rmSync(input.taxWorkbookPath ?? ''), /个税文件不存在/],
  [
    'a file outside the business folders',
    (input) => Object.assign(input, { taxWorkbookPath: import.meta.filename }),
    /个税文件路径不在业务目录内/,
  ],
  [
    'an expense',
    () => core.sql('UPDATE 在职工资 SET 支出一 = 30'),
    /「支出一\/二\/三」合计 30.00 元，其中 王文华 30.00 元/,
  ],
  [
    'pay without an identity number',
    () => core.sql("UPDATE 退休工资 SET 证件号码 = ' '"),
    /没有证件号码，不会计入凭证，也发不到本人：\n「退休工资」：.+（200.00 元）\n/,
  ],
  [
    'earnings without a voucher line',
    () => core.sql('UPDATE 在职工资 SET 绩效工资 = 100'),
    /自动复核未通过.*\n王文华 的应发工资是 5,810.00，[^。]+合计 5,710.00。[^。]+用途明细合计 金额不一致：源表 6,710.00，报表 6,810.00，差额 -100.00/,
  ],
  [
    'a typed deduction of somebody whom the tax list lacks',
    async (input) => {
      // Index 1 is the first row below the heading, so the tax list loses the first teacher.
      const rows = taxRows(inventSchool()).toSpliced(1, 1)
      writeFileSync(input.taxWorkbookPath ?? '', workbookBytes({ 税款计算: rows }))
      // With nobody in the tax list behind it, the typed 15 has no counterpart and shows up as a
      // difference of -15.
      await core.sql('UPDATE 在职工资 SET 补扣工资 = 15')
    },
    /个税文件中没有 王文华（15.00 元），「在职工资」的补扣工资里却有.*差额 -15.00/,
  ],
  [
    'somebody whom only an earlier tax file has',
    (input) => {
      // The complete list moves to a second name, and a list without the first teacher takes its
      // place. The doubled extension lets the message show which of the two files it means.
      const earlier = `${input.taxWorkbookPath}.xlsx`
      renameSync(input.taxWorkbookPath ?? '', earlier)
      const rows = taxRows(inventSchool()).toSpliced(1, 1)
      writeFileSync(input.taxWorkbookPath ?? '', workbookBytes({ 税款计算: rows }))
      // The helper has already built the input, so the earlier file is added to the same object
      // that the test generates from.
      Object.assign(input, { furtherTaxWorkbookPaths: [earlier] })
    },
    /王文华 的.*在文件“个税计算表.xlsx.xlsx”里，不在.*该扣的，.*；不该扣的/,
  ],
  [
    'negative back pay',
    () => core.sql('UPDATE 在职工资 SET 补发工资 = -50'),
    /自动复核未通过[\s\S]*的补发工资是负数/,
  ],
]
for (const [name, spoil, reason] of refusals)
  test(`${name} gives a reason, and no run or file`, async () => {
    // The month is valid at first, so a refusal can come from nothing but the spoiling that
    // follows.
    const input = await prepareMonth(core)
    await spoil(input)
    // The first call may stop to ask for a confirmation instead of giving the reason. Its token
    // goes into the second call; where there was no question it is undefined and the refusal
    // simply repeats.
    const payrollReviewToken = (await runGenerate(core, input)).payrollWriteReview?.token
    const { ok, warnings } = await runGenerate(core, { ...input, payrollReviewToken })
    assert.match(warnings.join('\n'), reason)
    // The hook has removed the folder, so its absence shows that the refusal came before the first
    // output file.
    assert.deepEqual([ok, await listRuns(core), existsSync(outputFolder)], [false, [], false])
  })

test('a month that was left open is finished later, and bears its last day', async () => {
  const input = await prepareMonth(core)
  await generateMonth(core, input)
  // Two days into April, with March generated but not closed.
  await core.setNow('2025-04-02T09:00:00')
  await core.login()
  await core.sql('UPDATE monthly_payroll_runs SET is_outdated = 1')
  const { run, report } = await generateMonth(core, input)
  assert.equal(run.month, 3)
  // The voucher is dated 31 March although the clock says 2 April, as a month finished late must
  // not carry a day of the next one.
  assert.deepEqual(rowsOf(report, '报销凭证')[0].slice(10, 13), [2025, 3, 31])
  // April is refused while March is open, so months are closed in order.
  const april = await runPreprocess(core, { ...input, month: 4 })
  assert.match(april.warnings[0], /请先完成上月月结/)

  // March counts as left open even when no run of it remains, and it can still be generated
  // afterwards.
  for (const { id } of await listRuns(core)) await core.request('monthly-payroll:delete-run', id)
  const leftOpen = await core.request('monthly-payroll:find-month-left-open')
  assert.deepEqual(leftOpen, { year: 2025, month: 3 })
  await generateMonth(core, input)
})

test('who is paid twice is named first: as active and retired, or one subsidy in two worksheets', async () => {
  const input = await prepareMonth(core)
  // This copy must precede the next insert: it takes every row of the retired table, and the
  // teacher added there below would otherwise be copied too and be named in the second warning.
  await core.sql(`
    INSERT INTO 其他工资 (姓名, 证件号码, 工资批次编码, 工资类别编码, 工资类别名称, 业务年度, 月份, 住房补贴, 备注一)
    SELECT 姓名, 证件号码, 工资批次编码, 工资类别编码, 工资类别名称, 业务年度, 月份, 住房补贴, '取暖补助'
    FROM 退休工资`)
  // Puts the active teacher among the retired as well, with 90 beside an active net pay of 4,370.
  await core.sql(`
    INSERT INTO 退休工资 (姓名, 证件号码, 工资批次编码, 工资类别编码, 业务年度, 月份, 住房补贴)
    SELECT 姓名, 证件号码, '001', '006', 业务年度, 月份, 90 FROM 在职工资`)
  const { result } = await generateMonth(core, input)
  assert.match(
    result.warnings[0],
    /^既在职又退休：.+（「在职工资」4,370.00 元，「退休工资」90.00 元）/,
  )
  assert.match(
    result.warnings[1],
    /^同一批次的住房补贴在两张工资表里都会发放：[^、]+（「退休工资」200.00 元，「其他工资」200.00 元）/,
  )
})

for (const [mode, place] of [
  ['integrated', '「在职工资」'],
  ['salary-workbook', '工资表文件'],
] as const)
  test(`a pay below 0 stops no month, and is to be collected or corrected in ${place}`, async () => {
    // Person and table row are separate objects, so the amount is set in both before the files and
    // tables are made. Gross 5,710 less 6,725 withheld and 15 tax gives -1,030 in either mode.
    const school = inventSchool()
    for (const pay of [school.people[0].pay, school.rows.在职工资[0]]) pay.公积金 = 6000
    const { result } = await generateMonth(core, await prepareMonth(core, { school, mode }))
    // The remark is a warning and no refusal; just the place to correct depends on where the
    // amounts came from.
    const remark = new RegExp(`^本月实发合计为负数：王文华（-1,030.00 元）.*在${place}中改正`)
    assert.match(result.warnings[0], remark)
  })

test('after a restore in the month, all salaries are to be compared in the portal, and may be in review', async () => {
  const input = await prepareMonth(core)
  // The core learns of a restore through this file. The reset hook does not touch it, so the test
  // removes it itself.
  const marker = path.join(core.instance.userDataRoot, 'last-business-restore.json')
  const remarks = []
  // The first restore lies before the salary month and the second inside it. Advice is given for
  // both, but the remarks on the month are expected for the second alone.
  for (const restoredAt of ['2025-02-20T08:00:00.000Z', '2025-03-05T08:00:00.000Z']) {
    writeFileSync(marker, JSON.stringify({ restoredAt }))
    const { result } = await generateMonth(core, input)
    const summary = await core.request('salary-quota-match:local-summary')
    assert.match(summary.restoreAdvice ?? '', /恢复过备份/)
    const said = [...result.warnings, summary.reviewedPayRemark]
    // Counts the remark among the warnings of the generation and in the summary, so 2 means that
    // both places carry it.
    remarks.push(said.filter((text) => text?.includes('恢复过备份')).length)
  }
  rmSync(marker)
  assert.deepEqual(remarks, [0, 2])
})

test('a retiree with an old number of 15 digits is paid, less a deduction, and on the list', async () => {
  const input = await prepareMonth(core, { mode: 'salary-workbook' })
  // The deduction is set on a retiree: 200 stays the housing total, while the net total falls from
  // 5370 to 5320.
  await core.sql("UPDATE 退休工资 SET 证件号码 = '110101500101001', 代扣工资 = 50")
  const { run, report } = await generateMonth(core, input)
  assert.deepEqual([run.retiredHousing, run.actualPay], [200, 5320])
  // The old number is expected to raise one issue, which does not stop the month.
  assert.equal(report.reconciliation?.issues.length, 1)
  assert.ok(rowsOf(report, '退休房补').flat().includes('110101500101001'))
})

for (const mode of ['integrated', 'salary-workbook'] as const)
  test(`a tax refund stops the month and is named as the cause (${mode})`, async () => {
    const school = inventSchool()
    const input = await prepareMonth(core, { school, mode })
    // The callback sets the tax of the people in the list to -20, a refund instead of a deduction.
    const refund = workbookBytes({ 税款计算: taxRows(school, () => -20) })
    writeFileSync(input.taxWorkbookPath ?? '', refund)
    await preprocessMonth(core, input)
    const { ok, warnings } = await runGenerate(core, input)
    assert.match(warnings.join('\n'), new RegExp(`${school.people[0].name} 的个税是负数（退税）`))
    assert.deepEqual([ok, await listRuns(core)], [false, []])
  })

test('a total row that misses the last teacher is named where the month stops for it', async () => {
  const school = inventSchool(5)
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  const { 公办在职, 遗补 } = salarySheets(school)
  // Index 4 is row 5 of the worksheet and index 5 is row 6, the numbers that the messages use.
  const [second, third] = [4, 5].map((row) => 公办在职[row])
  // Takes the last teacher's amounts off the numeric cells of the total, as if its sum ended one
  // row too early. Labels stay as they are.
  const total = 公办在职[6].map((cell, column) =>
    typeof cell === 'object' && cell && 'v' in cell
      ? { t: 'n' as const, v: Number(cell.v) - amountOf(third[column]) }
      : cell,
  )
  // Also contains the word for a total but stands below the real total row, so the message must
  // still point to row 7.
  const note = [null, null, null, null, '以上合计人民币壹万元整']
  const refusalOf = async (rows: Cell[][]) => {
    writeFileSync(input.salaryWorkbookPath ?? '', workbookBytes({ 公办在职: rows, 遗补 }))
    return (await runPreprocess(core, input)).warnings.join('\n')
  }
  // The with calls copy the rows, so each of the three cases starts from the intact worksheet.
  assert.match(
    await refusalOf(公办在职.with(6, total).concat([note])),
    /失败：工资表“公办在职”第 7 行的合计是应发 .*读到的 3 人加起来是应发 .*合计行的公式.*\n本期申报无法可靠分离/,
  )
  // Column index 2 holds the identity number. Here it is unusable, and in the next case it repeats
  // the number of the teacher above.
  assert.match(
    await refusalOf(公办在职.with(5, third.with(2, '1234'))),
    /第 6 行（.+）有工资，但没有有效的身份证号.*\n本期申报无法可靠分离/,
  )
  assert.match(
    await refusalOf(公办在职.with(5, third.with(2, second[2]))),
    /失败：工资表中第 5 行（.+）、第 6 行（.+）的证件号码重复/,
  )
})

test('an expense that workbook and table both withhold gives no unbalanced voucher', async () => {
  const school = inventSchool()
  // The same 30 is entered in workbook and table, so comparing the two sources finds no
  // difference. The voucher reveals it: 1,370 is withheld, but its lines explain just 1,340.
  school.people[0].pay.扣款补发 = 30
  school.rows.在职工资[0].支出一 = 30
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  await preprocessMonth(core, input)
  const { ok, warnings } = await runGenerate(core, input)
  assert.match(
    warnings.join('\n'),
    /王文华 从应发到实发共扣 1,370.00，.*合计 1,340.00。第 1 号记账凭证借贷不平：.*差额 30.00/,
  )
  assert.deepEqual([ok, await listRuns(core)], [false, []])
})

test("a workbook's changes and back pay reach the import files", async () => {
  const school = inventSchool()
  // One changed regular amount belongs in the salary import, and the two amounts of back pay, one
  // of them negative, in the back pay file.
  Object.assign(school.people[0].pay, { 薪级工资: 1565, 基本补发: -100, 绩效补发: 50 })
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  const { warnings, messages } = await preprocessMonth(core, input)
  assert.deepEqual(warnings, [])
  assert.ok(messages.includes('实发核对：工资表 4,385.00 与 在职工资 4,385.00 一致'))

  const { report } = await generateMonth(core, input)
  assert.match(report.message, /工资导入文件、补发工资文件、凭证导入文件、工资表个税已直接回写$/)
  assert.equal(checksOf(report), 'passed passed passed warning passed passed passed')
  // Back pay keeps its signs, 50 and -100, and the tax of 15 is entered as a deduction of -15.
  assert.deepEqual(rowsOf(report, '补发工资')[0].slice(5, 10), ['', 50, -100, '', -15])
  assert.ok(report.salaryImportSheets?.[0].aoa[1].includes(1565))
})

test('the summary sheets fit the half sheet with seven-digit totals', async () => {
  const school = inventSchool()
  // Large amounts widen the columns; three sheets on three pages means that none of them spills
  // over.
  Object.assign(school.people[0].pay, { 岗位工资: 2345678.91, 岗位津贴: 1234567.89 })
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  const { report } = await generateMonth(core, input)
  const { totalPages } = await core.request('monthly-payroll:salary-print-page-summary', {
    paper: 'small',
    printProfiles: {},
    extraSheetsOnly: true,
    extraSheets: report.sheets.slice(0, 3),
  })
  assert.equal(totalPages, 3)
})

test('a match by name waits for the user, and is remembered', async () => {
  const school = inventSchool()
  // Changed after the school was invented, so the workbook gets the new number and the table keeps
  // the old one. The name is then the sole link.
  school.people[0].idCard = inventIdCard(1991, 7)
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  const asked = await runPreprocess(core, input)
  assert.equal(asked.warnings[0], '发现 1 条姓名唯一匹配，需要人工确认身份后继续。')
  assert.equal(asked.monthlyPayrollWriteBack?.requiresIdentityConfirmation, true)

  const { messages } = await preprocessMonth(core, { ...input, confirmIdentityFallback: true })
  assert.match(messages.join('\n'), /已记住 1 条身份匹配关系/)
  const { report } = await generateMonth(core, input)
  // The output uses the number from the salary table, not the one from the workbook.
  assert.equal(rowsOf(report, '补发工资')[0][0], inventIdCard(1990, 0))
})

test('whoever starts with empty salary tables is told to fill them', async () => {
  const input = await prepareMonth(core)
  for (const table of ['在职工资', '退休工资', '其他工资']) await core.sql(`DELETE FROM ${table}`)
  const { warnings } = await runPreprocess(core, input)
  assert.match(warnings[0], /：工资数据里还没有人员。/)
})

test('who stands only in the workbook or only in its table is named, and the advice is enough', async () => {
  const school = inventSchool(5)
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  // Keyed by the worksheet name that the create request expects further down.
  const newcomers = { 'salary-active': school.people[4], 'salary-other': school.people[2] }
  await core.sql('DELETE FROM 在职工资 WHERE 姓名 = ?', school.people[4].name)
  // Replacing the person in the other salaries makes two findings at once: one somebody missing
  // from the table and one missing from the workbook.
  await core.sql(`UPDATE 其他工资 SET 姓名 = '程远', 证件号码 = ?`, inventIdCard(1941, 7))
  // The first pass may ask for a confirmation; the warnings under test come from the second, which
  // carries the token.
  const { warnings } = await runPreprocess(core, input).then(({ payrollWriteReview }) =>
    runPreprocess(core, { ...input, payrollReviewToken: payrollWriteReview?.token }),
  )
  // The plus sign is escaped because this text becomes part of a regular expression.
  const entered = '“\\+ 记录”，填写姓名、证件号码、业务年度和月份'
  assert.match(warnings[0], new RegExp(`「在职工资」中没有 ${school.people[4].name}，.*${entered}`))
  assert.match(warnings[1], new RegExp(`「其他工资」中没有 ${school.people[2].name}，.*${entered}`))
  assert.match(warnings[2], /工资表中没有 程远，.*请从「其他工资」中删除/)

  await core.sql(`DELETE FROM 其他工资 WHERE 姓名 = '程远'`)
  for (const [worksheet, { name, idCard }] of Object.entries(newcomers)) {
    // These are just the four fields that the advice names, with no amounts. The expected total
    // shows that generating the month fills in the rest.
    const record = { 姓名: name, 证件号码: idCard, 业务年度: 2025, 月份: 3 }
    await core.request('worksheet:create-record', worksheet, record)
  }
  const { run } = await generateMonth(core, input)
  // Less the taxes of 15, 18.37 and 21.74.
  const pay = sumMoney(school.people.map((person) => person.pay.实发合计))
  assert.equal(run.actualPay, sumMoney([pay, -55.11]))
})

test('without its workbook a month is generated from the tables, and stored as such', async () => {
  const input = await prepareMonth(core, { mode: 'salary-workbook' })
  // The prepared mode still says workbook, but without a path generation switches to the tables,
  // and the run must store the mode that was really used.
  const { run } = await generateMonth(core, { ...input, salaryWorkbookPath: undefined })
  assert.deepEqual([run.dataSourceMode, run.actualPay], ['integrated', 5370])
})

test('a run of an earlier version is shown with page counts, or from its files', async () => {
  const { run, report } = await generateMonth(core, await prepareMonth(core))
  const view = (): Promise<PayrollReportSnapshot> =>
    core.request('monthly-payroll:get-run-report', run.id)
  // Removes two members from the stored snapshot; the view must supply both again, so that it
  // equals the full report.
  await core.sql(`
    UPDATE monthly_payroll_runs
    SET report_snapshot = json_remove(report_snapshot, '$.voucherPageCounts', '$.voucherImportPath')`)
  assert.deepEqual(await view(), report)

  // With no snapshot at all, the view is rebuilt from the output files, so it has the sheets of
  // those files and not the previews.
  await core.sql('UPDATE monthly_payroll_runs SET report_snapshot = NULL')
  const restored = await view()
  assert.deepEqual(
    restored.sheets.map(({ name }) => name),
    ['凭证', '保险导入', '补发工资', '工资类别'],
  )
  assert.deepEqual(rowsOf(restored, '补发工资'), rowsOf(report, '补发工资'))
})

test("a month's salary tables export to Excel, never over an earlier export", async () => {
  await prepareMonth(core)
  const exportMonth = () =>
    core.request('monthly-payroll:export-salary-excel', { year: 2025, month: 3 })
  // The first export takes the plain name, which forces the second one to the suffix (2).
  await exportMonth()
  const { filePath, sheetNames } = await exportMonth()
  assert.equal(path.basename(filePath), '工资表_澄阜县实验小学_2025-03(2).xlsx')
  assert.deepEqual(sheetNames, ['在职工资', '退休工资', '其他工资'])
  assert.deepEqual(read(readFileSync(filePath)).SheetNames, sheetNames)
})

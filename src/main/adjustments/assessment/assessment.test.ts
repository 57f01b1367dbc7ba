/*
 * Takes insurance assessments from preview through review to the write, against a fresh database
 * with one invented school, and reads the tables back. The input is mostly the valid rows of
 * `MARCH`, changed in one respect and saved as a real workbook, so the reading of files is tested
 * along. The steps depend on each other: only an exported preview can be applied, and a change of
 * data or files in between makes the next step fail. Arrears, staff who are only checked, the
 * manual mode and the settling of recorded deductions follow.
 */
import assert from 'node:assert/strict'
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import {
  ASSESSMENT_HEADERS,
  assessmentRequest,
  assessmentRows,
} from '../../../../tests/support/adjustment-files.ts'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { storeSealedMonths } from '../../../../tests/support/history.ts'
import {
  sampleFinalDeduction,
  sampleRunRow,
  sampleSnapshot,
} from '../../../../tests/support/payroll-runs.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import {
  inventSchoolHiredStaff,
  storeSchoolHiredMonth,
} from '../../../../tests/support/school-hired.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import type { InsuranceAssessmentRequest } from '../../../shared/adjustments/assessment/types.ts'
import type { InsuranceFinalResult } from '../../../shared/payroll/outputs/report.ts'
import { insertRow } from '../../app/database/index.ts'
import { appInstance } from '../../app/instance/index.ts'
import { noteRestoreOfOtherPc } from '../../app/restore-marker/index.ts'
import { saveMonthlyPayrollSettings } from '../../app/settings/index.ts'
import { readExternalWorkbook } from '../../workbooks/index.ts'
import { exportAnnualAdjustment, previewAnnualAdjustment } from '../annual/adjustment.ts'
import {
  applyInsuranceAssessmentChanges as apply,
  exportInsuranceAssessmentReview as exportReview,
  runInsuranceAssessmentPreview,
} from './assessment.ts'
import { listFinalDeductionResults, updateFinalDeductionResultStatus } from './final-results.ts'

const school = inventSchool()
const [person] = school.people
const { name, idCard } = person
/**
 * One row for each kind, in the order pension, annuity, medical, unemployment. The tests pick them
 * by index, so the order matters.
 */
const MARCH = assessmentRows(person, '202503')
/**
 * The last column is a total of the four and 600 of other deductions: 725 + 600 = 1325 before the
 * assessment, 761 + 600 = 1361 after it.
 */
const DEDUCTIONS =
  'SELECT 养老保险缴费, 职业年金缴费, 医疗保险, 失业保险, 代扣工资 FROM 在职工资 ORDER BY id'

let business: TestBusiness
let fileCount = 0
beforeEach(async () => {
  business = await openBusiness()
  const { db } = business
  storeSchool(db, school)
  saveMonthlyPayrollSettings(db, { dataSourceMode: 'integrated' })
})
afterEach(() => business.close())

/**
 * The counter gives each workbook its own path, so a second file in a test does not overwrite the
 * first, whose digest a session may still hold.
 */
function fileOf(rows: Cell[][], headers: Cell[][] = [ASSESSMENT_HEADERS]) {
  const file = path.join(business.root, `核定${++fileCount}.xlsx`)
  writeFileSync(file, workbookBytes({ 表: [...headers, ...rows] }))
  return file
}

const preview = (rows: Cell[][], changes?: Partial<InsuranceAssessmentRequest>) =>
  runInsuranceAssessmentPreview(assessmentRequest([fileOf(rows)], changes))

/**
 * The run starts with a backpay file, so that a test can see the path being cleared.
 */
function storeRun(...insuranceFinalResults: InsuranceFinalResult[]) {
  const row = sampleRunRow(
    { payroll_backpay_path: '补发.xls' },
    { ...sampleSnapshot(), insuranceFinalResults },
  )
  insertRow(business.db, 'monthly_payroll_runs', row)
}
const runs = () =>
  business.table(
    'SELECT is_outdated, outdated_reason, payroll_backpay_path FROM monthly_payroll_runs',
  )

test('the four deductions are written after the review, and hold against the estimate', async () => {
  storeRun()
  const shown = await preview(MARCH)
  assert.equal(shown.writeRows.length, 6)
  // The one history blocker does not hold back the current month: the write below still goes
  // through.
  assert.deepEqual([shown.normalBlockers, shown.historyBlockers.length], [[], 1])
  // A preview alone cannot be applied, as only the export sets `canApply`.
  await assert.rejects(apply(shown), /请先生成核对表/)
  const { reviewPath = '' } = await exportReview(shown)
  assert.deepEqual(
    (await readExternalWorkbook(reviewPath)).sheets.map((sheet) => sheet.name),
    ['说明', '每人补扣汇总', '文件识别', '人员核查', '逐项核对', '待核查'],
  )
  // Applied twice on purpose. The second call returns the stored outcome, and the single batch
  // below shows that nothing was written again.
  await apply(shown)
  await apply(shown)
  assert.deepEqual(business.table(DEDUCTIONS), [[420, 210, 105, 26, 1361]])
  assert.deepEqual(runs(), [[1, '正常工资四项核定已确认，请重生成本期报表', null]])
  assert.deepEqual(business.table('SELECT kind FROM operation_batches'), [
    ['insurance-assessment.apply'],
  ])

  // The annual estimate must now refuse this person, whose deductions were assessed above.
  const annual = await previewAnnualAdjustment({
    dataSourceMode: 'integrated',
    includeHousing: false,
  })
  const { blockers } = await exportAnnualAdjustment({ ...annual, batchSelections: [] })
  assert.match(blockers.join(), /^本期人员已有正式核定结果/)
})

test('nothing is written after a change, or when the last step fails', async () => {
  const stale = await preview(MARCH)
  // A change among the retired is enough, though the assessment writes only to 在职工资.
  business.db.run('UPDATE 退休工资 SET 住房补贴 = 1')
  await assert.rejects(exportReview(stale), { message: '工资、批次、单位或封存状态已变化' })

  const reviewed = await exportReview(await preview(MARCH))
  // The batch is recorded after the salaries are written, so a failure here shows that both are
  // undone together: the last check still finds the old amounts.
  business.db.exec(`
    CREATE TEMP TRIGGER fails BEFORE INSERT ON operation_batches
    BEGIN SELECT RAISE(ABORT, '坏了'); END`)
  await assert.rejects(apply(reviewed), /坏了/)
  // The trigger stays in place, so the new message shows that the stored results are compared
  // before anything is written.
  storeRun()
  await assert.rejects(apply(reviewed), /最终补扣或报账结果已变化/)
  // The run is still there too, yet the review file is now what gets reported: its check comes
  // first.
  appendFileSync(reviewed.reviewPath ?? '', ' ')
  await assert.rejects(apply(reviewed), /核对表已变化/)
  assert.deepEqual(business.table(DEDUCTIONS), [[400, 200, 100, 25, 1325]])
})

test('whatever is doubtful blocks', async () => {
  // Columns count from 0: name, 证件 number, unit and month are 0 to 3, the insurance is 5, the
  // personal amount 6, and 7 says how the major medical part is contained.
  const edited = (row: number, column: number, cell: Cell) =>
    MARCH.with(row, MARCH[row].with(column, cell))
  const major = (amount: number) => MARCH[2].with(5, '大额医疗费用补助').with(6, amount)
  // Each case spoils the valid rows in one respect, and must leave nothing to write at all, not
  // merely drop the row concerned.
  const cases: [rows: Cell[][], blocker: string][] = [
    [edited(0, 6, null), '个人金额缺失、负数或格式不明确'],
    [edited(0, 6, { t: 'n', v: 420, f: '400+20' }), '表 第2行：公式单元格：personalAmount'],
    [edited(0, 1, 999999900101001), '数值型证件号码可能丢失精度'],
    [edited(1, 3, '2025-01'), '来源跨月金额不能自动当作每月标准'],
    [edited(1, 3, '2025年03月'), '所属月份必须明确'],
    [edited(1, 2, '别的学校'), '来源单位不一致'],
    [edited(2, 7, null), '医疗大额部分是否包含待核查，须有明确来源证据'],
    [edited(2, 5, '基本医疗（已含大病）'), '医疗包含方式冲突'],
    [[...edited(2, 7, '单列'), major(6)], '大病单列金额与单位配置不一致'],
    [[...MARCH, MARCH[3].with(6, 27)], '同人同月同险种金额冲突'],
    [MARCH.slice(0, 3), `${name} 2025-03: 缺少适用险种：unemployment`],
    [MARCH.map((row) => row.with(0, '别人')), '证件与工资名册姓名不一致'],
  ]
  for (const [rows, blocker] of cases) {
    const { normalBlockers, writeRows } = await preview(rows)
    assert.ok(normalBlockers.join().includes(blocker), `${blocker} in ${normalBlockers}`)
    assert.deepEqual(writeRows, [])
  }
  // The header stands in row 21, further down than the search for it goes.
  const tooLow = fileOf(MARCH, [...Array(20).fill([]), ASSESSMENT_HEADERS])
  const { files } = await runInsuranceAssessmentPreview(assessmentRequest([tooLow]))
  assert.deepEqual(files[0].issues, ['没有可识别的核定表头'])
  // Set apart, the major part has a row of its own and is added: 100 + 5 = 105. The 6 among the
  // cases above contradicts the unit's setting.
  assert.equal((await preview([...edited(2, 7, '单列'), major(5)])).rows[2].newValue, 105)
})

test('of several batches the chosen one deducts; an empty amount is not 0', async () => {
  insertRow(business.db, '在职工资', {
    ...school.rows.在职工资[0],
    工资批次编码: '2',
    失业保险: null,
  })
  assert.deepEqual((await preview(MARCH)).normalBlockers, [`${name} 需选择唯一扣款批次`])
  // `002` finds the batch stored as `2`, so leading zeros do not matter.
  const chosen = () => preview(MARCH, { batchSelections: { [idCard]: '002' } })
  assert.deepEqual((await chosen()).normalBlockers, [`${name} 当前失业保险缺失或异常`])
  // Both batches now hold 25, so the missing amount no longer blocks.
  business.db.run('UPDATE 在职工资 SET 失业保险 = 25')
  await apply(await exportReview(await chosen()))
  // The batch not chosen is set to 0 and keeps only its other 600, so that nothing is deducted
  // twice in the month.
  assert.deepEqual(business.table(DEDUCTIONS), [
    [0, 0, 0, 0, 600],
    [420, 210, 105, 26, 1361],
  ])
})

test('arrears are the net of the complete months, less what is arranged', async () => {
  // December lies in the year before, and is not among the history months found below.
  storeSealedMonths(business.db, 3, [
    { year: 2024, month: 12 },
    { year: 2025, month: 1 },
    { year: 2025, month: 2 },
  ])
  storeSchool(business.db, school)
  // January falls short by 20 + 10 + 5 + 1 = 36. This recorded result already arranges 20 of the
  // pension, which leaves 16.
  const details = [{ month: '2025-01', field: '养老保险缴费', amount: 20, historyDeducted: 400 }]
  storeRun(sampleFinalDeduction(20, { details }))
  const january = assessmentRows(person, '2025-01-01')
  const partial = await preview([...MARCH, ...january])
  // February blocks for want of its assessment, while January is still counted.
  assert.deepEqual(partial.blockers, [`${name} 2025-02 缺完整历史工资或该月核定标准`])
  assert.deepEqual(partial.arrearsSummary, [{ idCard, name, net: 16, arrears: 16, refund: 0 }])

  const february = assessmentRows(
    { ...person, pay: { ...person.pay, 养老保险缴费: 300.5 } },
    '202502',
  )
  const whole = await preview([...MARCH, ...january, ...february])
  assert.deepEqual([whole.blockers, whole.historyMonths], [[], ['2025-01', '2025-02']])
  // February's pension is 79.5 below what was deducted and the other three are 16 above, which
  // makes -63.5. With January's 16 the net is -47.5: a refund, and no arrears.
  assert.deepEqual(whole.arrearsSummary, [{ idCard, name, net: -47.5, arrears: 0, refund: 47.5 }])

  // What this PC has taken over may lack results too.
  mkdirSync(appInstance().userDataRoot, { recursive: true })
  noteRestoreOfOtherPc('2025-03-01T08:00:00Z')
  // The same files had no blockers a moment ago; the noted restore alone brings this one.
  const { historyBlockers } = await preview([...MARCH, ...january, ...february])
  assert.match(historyBlockers.join(), /^检测到业务数据库恢复记录/)
})

test('school-hired staff are only checked, and the excluded not at all', async () => {
  const [hired, other] = inventSchoolHiredStaff()
  // Only the kinds covered are expected, so without unemployment the two rows taken below are
  // complete and nothing is reported missing.
  const coverage = { ...hired.coverage, pension: true, medical: true, unemployment: false }
  storeSchoolHiredMonth(business.db, '2025-03', [{ ...hired, coverage }])
  const [pension, , medical] = assessmentRows({ ...hired, pay: person.pay }, '202503')
  // Stored in no month and therefore unresolved, which does not block because the request excludes
  // this person.
  const stranger = assessmentRows({ ...other, pay: person.pay }, '202503')
  const shown = await preview(
    [...MARCH, pension.with(5, '企业职工基本养老保险'), medical, ...stranger],
    {
      excludedIds: [other.idCard],
    },
  )
  assert.deepEqual([shown.normalBlockers, shown.writeRows.length], [[], 6])
  assert.deepEqual(
    shown.persons.map((check) => check.employment),
    ['established', 'temporary', 'unresolved'],
  )
  // Behind the four rows of `MARCH` come the two of the hired person; the excluded one adds none.
  assert.deepEqual(
    shown.rows.slice(4).map((row) => [row.newValue, row.difference]),
    [
      [420, 0],
      [105, 0],
    ],
  )
})

test('in the manual mode the request says what each file holds', async () => {
  const kinds = ['pension-established', 'annuity', 'medical', 'unemployment'] as const
  const files = kinds.map((kind, row) => ({
    path: fileOf([MARCH[row]]),
    kind,
    medicalMode: 'included' as const,
  }))
  const manual = { mode: 'manual', action: 'normal', currentYearHistory: false, files } as const
  await assert.rejects(preview([], manual), { message: '核定范围格式无效' })
  // The same request passes once it also names the employment.
  const shown = await preview([], { ...manual, employment: 'established' })
  // `included` says that the 100 already contains the major part, so it stays 100 and does not
  // become 105.
  assert.deepEqual(
    [shown.blockers, shown.rows.map((row) => row.newValue)],
    [[], [420, 210, 100, 26]],
  )
})

test('a recorded result is settled once, in every run that holds it', async () => {
  const results = [
    sampleFinalDeduction(20),
    sampleFinalDeduction(30, { executionMonth: '2025-02' }),
  ]
  // Two runs hold the same results, as after a month was generated again.
  storeRun(...results)
  storeRun(...results)
  const change = (key: string, action: 'execute' | 'cancel', evidence = ' 凭证 7 ') =>
    updateFinalDeductionResultStatus({ key, action, evidence })
  await assert.rejects(change('补扣20', 'execute', ' '), /需提供实际执行或取消依据/)
  await assert.rejects(change('补扣30', 'execute'), /执行期已变更或封存/)
  // An upload whose outcome is unknown forbids cancelling, but not recording that the deduction
  // was carried out.
  const upload = { year: 2025, month: 3, kind: 'backpay', row_key: '甲', outcome: 'unknown' }
  insertRow(business.db, 'monthly_payroll_backpay_push_ledger', upload)
  await assert.rejects(change('补扣20', 'cancel'), /本期存在已上传或结果不明补发/)

  const executed = await change('补扣20', 'execute')
  assert.partialDeepStrictEqual(executed, { status: 'executed', evidence: '凭证 7' })
  // Repeating the action returns the first record; the new evidence does not replace the old.
  assert.deepEqual(await change('补扣20', 'execute', '再次'), executed)
  await assert.rejects(change('补扣20', 'cancel'), /不能普通重来/)
  // Each result is listed once, although both runs hold it.
  assert.deepEqual(await listFinalDeductionResults(), [executed, results[1]])
  // Both runs are outdated and have lost their backpay file.
  assert.deepEqual(runs(), Array(2).fill([1, null, null]))
  assert.equal(business.table('SELECT id FROM operation_batches').length, 1)
})

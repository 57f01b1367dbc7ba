/*
 * Tests the builders of the change files and the reminders about last month's pushes against a
 * business opened anew for each test. Most tests seal February from salary rows, hand March rows
 * straight to a builder and compare the sheets, the report and the warnings it returns. Cells are
 * checked by position, so a moved column breaks many tests at once: in the files for active staff
 * the amounts start at index 13, in those for retirees the housing subsidy stands at index 12.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { afterEach, beforeEach, test } from 'node:test'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { ID_CARDS, rowOf, tableOf } from '../../../../tests/support/salary-tables.ts'
import { SCHOOL_UNIT as unit } from '../../../../tests/support/school.ts'
import { TEMPORARY_SALARY_TYPE_ID } from '../../../shared/payroll/history/history.ts'
import {
  buildBackpayRowKey,
  buildBackpaySheet,
  newBackpayRow,
} from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import type { UploadedSalaryRow } from '../../../shared/payroll/runs/uploads.ts'
import { idCardBatchKey, type SalaryRow } from '../../../shared/payroll/tables/salary-people.ts'
import type { SalaryImportScope } from '../../../shared/payroll/write-back/write-back.ts'
import { insertRow, type Row } from '../../app/database/index.ts'
import { appInstance } from '../../app/instance/index.ts'
import { collectLocalSalarySnapshot, currentHistoryUnitKey, savePeriod } from '../history/index.ts'
import { noteBackpayByHand } from '../runs/index.ts'
import {
  prepareActiveSalaryChangeFiles,
  prepareRetiredHousingChangeFiles,
  prepareWorkbookSalaryChangeFiles,
} from './change-files.ts'
import { listPreviousMonthPushReminders } from './push-reminders.ts'

type Rows = Partial<SalaryRow>[]

/**
 * The month to compare with. The builders work it out themselves from the period below, so the two
 * must stay neighbours.
 */
const FEBRUARY = { year: 2025, month: 2 }
const period = { year: 2025, month: 3 }

let business: TestBusiness
// Several tests count on finding no seal, or only their own, so a business shared between them
// would make the results depend on their order.
beforeEach(async () => {
  business = await openBusiness()
})
afterEach(() => business.close())

/**
 * Seals February as the application would from its own tables: the rows are stored under month 2,
 * read back as a snapshot and saved as history.
 */
function sealFebruary(tables: Record<string, Rows>) {
  const { db } = business
  for (const [tableName, rows] of Object.entries(tables))
    for (const row of rows) insertRow(db, tableName, { ...row, 月份: 2 })
  // The snapshot reads the tables, so the inserts have to come first.
  const { records, fieldConfigs } = collectLocalSalarySnapshot(db, FEBRUARY)
  savePeriod(db, currentHistoryUnitKey(db), FEBRUARY, records, fieldConfigs, 'local', true)
}

const activeFiles = (...rows: Rows) =>
  prepareActiveSalaryChangeFiles({ period, unit, activeRawRows: tableOf('在职工资', rows).rows })
/**
 * The empty default scope stands for a workbook that has written nothing back.
 */
const workbookFiles = (rows: Rows, scope: SalaryImportScope = { fields: [], idCards: [] }) => {
  const activeRawRows = tableOf('在职工资', rows).rows
  const { workbookSheets } = prepareWorkbookSalaryChangeFiles({
    period,
    unit,
    activeRawRows,
    scope,
  })
  // Keeps the sheets whose name starts with a digit, which leaves out lookup sheets such as 单位. Of
  // each row it keeps the name at index 6 and the amounts from 13 on; the heading row is cut the
  // same way, which gives ['姓名', '岗位工资'].
  return workbookSheets
    .filter(({ name }) => /^\d/.test(name))
    .map(({ name, aoa }) => [name, ...aoa.map((row) => [row[6], ...row.slice(13)])])
}
const retiredFiles = (...rows: Rows) =>
  prepareRetiredHousingChangeFiles({ period, unit, retiredRawRows: tableOf('退休工资', rows).rows })

test('a missing month is a warning, not "no change"', () => {
  for (const files of [activeFiles, retiredFiles]) {
    const { workbookSheets, warnings } = files(rowOf('甲', '001'))
    assert.deepEqual(workbookSheets, [])
    assert.match(warnings.join(), /没有 2025年2月 的封存.*（不是"无变化"）$/)
    // With no current rows the builder answers before it looks for February, so there is nothing
    // to warn of.
    assert.deepEqual(files().warnings, [])
  }
})

test('the school-hired staff alone are no month to compare with', () => {
  const { db } = business
  insertRow(db, '在职工资', { ...rowOf('丁', '001'), 月份: 2 })
  // A real record serves as the pattern and only its salary type is replaced, so that type alone
  // decides the outcome. February then does have a record, but none that counts for the
  // comparison.
  const [record] = collectLocalSalarySnapshot(db, FEBRUARY).records
  const schoolHired = { ...record, salaryTypeId: TEMPORARY_SALARY_TYPE_ID }
  savePeriod(db, currentHistoryUnitKey(db), FEBRUARY, [schoolHired], [])
  for (const files of [activeFiles, retiredFiles])
    assert.match(
      files(rowOf('甲', '001', { 住房补贴: 90 })).warnings.join(),
      /没有 2025年2月 的封存/,
    )
})

test('every row of a sheet carries all the fields that changed in it', () => {
  const february = [
    rowOf('甲', '001', { 岗位工资: 3000, 住房补贴: 90 }),
    rowOf('乙', '001', { 岗位工资: 2000, 住房补贴: 100 }),
    rowOf('丙', '001', { 其他一: 400 }),
  ]
  sealFebruary({ 在职工资: february })
  // The same rows as in the seal give neither a sheet nor a warning, which is how "no change"
  // differs from a missing month.
  assert.deepEqual(activeFiles(...february), {
    workbookSheets: [],
    reportSheet: null,
    warnings: [],
  })

  // 甲 and 乙 each change one field. 丙 keeps the amount 400 but moves from batch 001 to 002, and 丁
  // has the batch code 1.
  const { workbookSheets, reportSheet, warnings } = activeFiles(
    rowOf('丙', '002', { 其他一: 400 }),
    { ...february[0], 岗位工资: 3100 },
    { ...february[1], 住房补贴: 120 },
    rowOf('丁', '1', { 岗位工资: 1 }),
  )
  const [first, second, lookup] = workbookSheets
  // Batch 001 of category 002 is named by the category alone, while batch 002 adds its own code,
  // as 002-002.
  assert.deepEqual([first.name, second.name, lookup.aoa], ['002', '002-002', [[unit.unitFullName]]])
  assert.deepEqual(first.aoa[1].slice(0, 13), [
    '440101',
    unit.unitFullName,
    '002',
    '',
    2025,
    3,
    '甲',
    ID_CARDS.甲,
    '001',
    '',
    '',
    '',
    1,
  ])
  // 甲 changed only 岗位工资 and 乙 only 住房补贴, yet both columns are filled for both people. The
  // unchanged 90 and 2000 are written out too, so no cell under a changed field stays blank.
  assert.deepEqual(
    first.aoa.map((row) => row.slice(13)),
    [
      ['岗位工资', '住房补贴'],
      [3100, 90],
      [2000, 120],
    ],
  )
  assert.deepEqual(second.aoa[1].slice(13), [400, '乡镇补贴'])
  // The report names only the field that really changed for each person. The 400 of 丙 counts as
  // new, because February had no such amount in batch 002.
  assert.deepEqual(
    reportSheet?.rows.map((row) => row[4]),
    ['岗位工资 3000→3100', '住房补贴 100→120', '其他一 新增→400'],
  )
  // 丁 is left out of the sheets and the report, and this warning is the one place where the name
  // appears.
  assert.deepEqual(warnings, [
    '在职工资变动：丁 缺少工资类别编码或工资批次编码，未写入导入文件，请人工处理',
  ])
})

// The same person may have a row in two batches. With a seal the comparison decides alone, so a
// scope naming every field and person must not bring in rows that stayed the same.
test("a workbook's changes go up from each person's own rows, and only into the batch they concern", () => {
  const rows = [
    rowOf('甲', '001', { 岗位工资: 3000 }),
    rowOf('甲', '002', { 交通费: 300 }),
    rowOf('乙', '001', { 岗位工资: 2000 }),
    rowOf('乙', '002', { 交通费: 300 }),
    rowOf('丙', '001', { 工资类别编码: '001', 岗位工资: 4000 }),
  ]
  sealFebruary({ 在职工资: rows })
  // The keys are positions in rows: 2 is 乙 in batch 001, and 4 is 丙, the one person of category
  // 001.
  const changed = (changes: Record<number, Partial<SalaryRow>>) =>
    workbookFiles(
      rows.map((row, index) => ({ ...row, ...changes[index] })),
      { fields: ['岗位工资', '交通费'], idCards: Object.values(ID_CARDS) },
    )
  assert.deepEqual(changed({}), [])
  assert.deepEqual(changed({ 2: { 岗位工资: 2100 }, 4: { 岗位工资: 4100 } }), [
    ['001', ['姓名', '岗位工资'], ['丙', 4100]],
    ['002', ['姓名', '岗位工资'], ['乙', 2100]],
  ])
  // An amount that falls from 300 to 0 is a change and goes up as 0. It belongs to batch 002, so
  // the row of 甲 in batch 001 stays out.
  assert.deepEqual(changed({ 1: { 交通费: 0 } }), [['002-002', ['姓名', '交通费'], ['甲', 0]]])
})

test('without a seal the write-backs tell what the workbook has changed, and where', () => {
  const activeRawRows = tableOf('在职工资', [rowOf('甲', '001')]).rows
  const context = { period, unit, activeRawRows, scope: { fields: [], idCards: [] } }
  const { warnings } = prepareWorkbookSalaryChangeFiles(context)
  assert.match(
    warnings.join(),
    /没有 2025年2月 的封存，.+只包含工资表对工资数据的改动.+请到一体化核对$/,
  )
  // 乙 has neither a category nor a batch code, and must still land in file 002 beside the staff of
  // batch 001.
  const rows = [
    rowOf('甲', '001', { 岗位工资: 3000 }),
    rowOf('甲', '002', { 交通费: 0 }),
    rowOf('乙', '', { 工资类别编码: '', 岗位工资: 2000 }),
  ]
  const scope = { fields: ['岗位工资', '交通费'], idCards: [ID_CARDS.甲, ID_CARDS.乙] }
  // Narrows 甲 to 交通费 in batch 002. The 3000 of batch 001 therefore stays out, while 乙, who has no
  // entry here, goes up with both fields of the scope.
  const left = { [idCardBatchKey(ID_CARDS.甲, '002')]: ['交通费'] }
  assert.deepEqual(workbookFiles(rows, { ...scope, rows: left }), [
    ['002', ['姓名', '岗位工资', '交通费'], ['乙', 2000, 0]],
    ['002-002', ['姓名', '交通费'], ['甲', 0]],
  ])
  // Nothing was written back and there is no seal, so no amount can be told to have changed.
  assert.deepEqual(workbookFiles(rows), [])
})

test('what was uploaded and then corrected back goes up again as it is now', () => {
  const [active, retired] = [
    rowOf('甲', '001', { 岗位工资: 2000, 薪级工资: 1500 }),
    rowOf('乙', '001', { 工资类别编码: '006', 住房补贴: 300 }),
  ]
  // The amounts of March equal those of February, so the comparison alone would give no file. Only
  // the uploads make these rows go up.
  sealFebruary({ 在职工资: [active], 退休工资: [retired] })
  // Even an upload whose outcome is not certain must lead to a correction, because the portal may
  // hold its amount.
  const upload = { name: '', batchCode: '001', isCertain: false, at: '' }
  const uploads: UploadedSalaryRow[] = [
    {
      ...upload,
      kind: 'salary',
      idCard: ID_CARDS.甲,
      amounts: { 岗位工资: 20000, 薪级工资: 1500 },
    },
    { ...upload, kind: 'retired-salary', idCard: ID_CARDS.乙, amounts: { 住房补贴: 30 } },
  ]
  const context = { period, unit, uploads }
  const files = [
    prepareActiveSalaryChangeFiles({
      ...context,
      activeRawRows: tableOf('在职工资', [active]).rows,
    }),
    prepareRetiredHousingChangeFiles({
      ...context,
      retiredRawRows: tableOf('退休工资', [retired]).rows,
    }),
  ]
  // For active staff the row shows 2000 at index 13, and for retirees 300 at index 12. 薪级工资 was
  // uploaded as 1500 and still is 1500, so the report doesn't mention it.
  assert.deepEqual(
    files.map(({ workbookSheets: [{ aoa }], reportSheet }) => [
      aoa[1].slice(12, 14),
      reportSheet?.rows[0].at(-1),
    ]),
    [
      [[1, 2000], '岗位工资 2000（更正本月上传过的 20000）'],
      [[300, ''], '更正本月上传过的 30'],
    ],
  )
})

test("the portal's records are compared although they name batches and fields their own way", () => {
  const { db } = business
  // Records as the portal gives them: a category by name instead of code, batch 1 where the tables
  // have 001, and amounts as text.
  const recordOf = (
    name: '甲' | '乙',
    salaryCategory: string,
    values: Record<string, unknown>,
  ) => ({
    ...FEBRUARY,
    ...{
      salaryTypeId: name,
      salaryCategory,
      batchId: '1',
      batchName: '',
      unitCode: '',
      unitName: '',
    },
    ...{ name, idCard: ID_CARDS[name], values, rawValues: {} },
  })
  savePeriod(
    db,
    currentHistoryUnitKey(db),
    FEBRUARY,
    [
      recordOf('甲', '事业', { '教(工) 龄补贴': '10', 岗位工资: '3,000.00' }),
      recordOf('乙', '事业退休', { 住房补贴: 200 }),
    ],
    [],
  )
  // The allowance is written with half-width brackets and a space in February and with full-width
  // ones in March, and must count as one field. Its 10 is then unchanged, and '3,000.00' is read
  // as 3000, which leaves a single change to 3100.
  const active = activeFiles(rowOf('甲', '001', { '教（工）龄补贴': 10, 岗位工资: 3100 }))
  assert.deepEqual(active.reportSheet?.rows, [[1, '甲', ID_CARDS.甲, '001', '岗位工资 3000→3100']])
  const retired = retiredFiles(rowOf('乙', '001', { 工资类别编码: '006', 住房补贴: 210 }))
  assert.deepEqual(retired.reportSheet?.rows, [
    [1, '乙', ID_CARDS.乙, '事业退休', 200, 210, '调整'],
  ])
})

test("a retired category that can't be written does not hold up the others", () => {
  // Makes one retiree's row. 戊 and 己 have no entry in ID_CARDS, so their rows are made from one of
  // 丁 with another name and number.
  const retiree = (
    name: keyof typeof ID_CARDS,
    code: string,
    住房补贴: number | null,
    batch = '001',
  ) => rowOf(name, batch, { 工资类别编码: code, 住房补贴 })
  sealFebruary({ 退休工资: [retiree('甲', '006', 300)] })
  // Each row tries one case: 甲 falls from 300 to 0, 乙 is new with 0, 丙 and 丁 share category 004
  // but not the batch, 戊 has no amount, and 己 has a code that doesn't fit its category name.
  const { workbookSheets, reportSheet, warnings } = retiredFiles(
    retiree('甲', '006', 0),
    retiree('乙', '006', 0),
    retiree('丙', '004', 10),
    retiree('丁', '004', 20, '002'),
    { ...retiree('丁', '006', null), 证件号码: '1', 姓名: '戊' },
    { ...retiree('丁', '005', 30), 证件号码: '2', 姓名: '己', 工资类别名称: '事业退休' },
  )
  assert.deepEqual(
    workbookSheets.map(({ name }) => name),
    ['006', '单位', '工资类别', '工资批次', '备注一'],
  )
  // Only 甲 is written. 乙 was not in February and has 0 now, so there is nothing to tell the
  // portal.
  assert.deepEqual(workbookSheets[0].aoa.slice(1), [
    [
      '440101',
      unit.unitFullName,
      '006',
      '事业退休',
      2025,
      3,
      '甲',
      ID_CARDS.甲,
      '001',
      '工资',
      '',
      '',
      0,
      ...Array(7).fill(''),
    ],
  ])
  assert.deepEqual(reportSheet?.rows, [[1, '甲', ID_CARDS.甲, '事业退休', 300, 0, '清零']])
  // A category has one file for one batch, so 004, spread over 001 and 002, is held back whole and
  // named in a warning.
  assert.match(
    warnings.join('\n'),
    /戊 的住房补贴为空.*\n.*己 的工资类别无法识别.*\n.*行政退休（004）的变动人员分属 001、002/,
  )
})

test('a second row for another allowance changes no housing subsidy, and keeps no file back', () => {
  const retiree = (batch: string, 住房补贴: number | null) =>
    rowOf('甲', batch, { 工资类别编码: '006', 住房补贴 })
  sealFebruary({ 退休工资: [retiree('001', 200)] })
  // Runs the same March rows twice, first with no upload and then with 210 already uploaded, and
  // answers the warnings and the amounts of both.
  const march = (...rows: Rows) => {
    const uploads: UploadedSalaryRow[] = [
      {
        ...{ kind: 'retired-salary', idCard: ID_CARDS.甲, name: '甲', batchCode: '001' },
        ...{ amounts: { 住房补贴: 210 }, isCertain: true, at: '' },
      },
    ]
    const retiredRawRows = tableOf('退休工资', rows).rows
    return [[], uploads].map((uploads) => {
      const files = prepareRetiredHousingChangeFiles({ period, unit, retiredRawRows, uploads })
      return [files.warnings, files.reportSheet?.rows.map((row) => row.slice(4))]
    })
  }
  // The seal says 200. A March amount of 210 is an adjustment whether or not 210 went up before; a
  // March amount of 200 needs a row only if 210 was uploaded.
  const [changed, corrected] = [[[200, 210, '调整']], [[200, 200, '更正本月上传过的 210']]]
  // Neither 0 nor an empty amount in the second row may hide the real one, whichever of the two
  // rows comes first.
  for (const none of [0, null]) {
    assert.deepEqual(march(retiree('002', none), retiree('001', 210)), [
      [[], changed],
      [[], changed],
    ])
    assert.deepEqual(march(retiree('001', 200), retiree('002', none)), [
      [[], undefined],
      [[], corrected],
    ])
  }
  // The batch differs from the sealed one, but the comparison is by person, so 200 to 210 stays a
  // plain adjustment.
  assert.deepEqual(march(retiree('002', 210))[0], [[], changed])
  // Only somebody without an amount in any row is reported as empty.
  const withoutAny = ['001', '002'].map((batch) => rowOf('乙', batch, { 住房补贴: null }))
  assert.match(march(...withoutAny).join(), /：乙 的住房补贴为空/)
})

test("last month's files are recalled until their push is recorded", () => {
  const remindersWith = (
    status: string,
    results: [kind: string, outcome: string][],
    reviewedAt = '',
  ) => {
    // Each call must see its own run alone.
    business.db.run('DELETE FROM monthly_payroll_runs')
    insertRow(business.db, 'monthly_payroll_runs', {
      ...FEBRUARY,
      archived_at: '2025-02-28',
      salary_import_path: 'a.xls',
      report_snapshot: JSON.stringify({
        retiredSalaryImportSheets: [],
        retiredBackpayPath: 'b.xls',
      }),
      salary_push_status: status,
      salary_review_status: 'success',
      salary_reviewed_at: reviewedAt,
      push_file_results: JSON.stringify(
        results.map(([kind, outcome], at) => ({ kind, outcome, at })),
      ),
    })
    // The text up to the first Chinese comma tells the file and its state; the advice after it is
    // not compared.
    return listPreviousMonthPushReminders(period).map((text) => text.split('，')[0])
  }
  // Without results per file the run's success covers the salary file, but not the file of retired
  // back pay.
  assert.deepEqual(remindersWith('success', []), ['2025年2月的退休补发文件未记录自动推送成功'])
  // Results per file outweigh the run's status: a failed salary file is recalled although the run
  // says success.
  assert.deepEqual(
    remindersWith('success', [
      ['salary', 'failed'],
      ['retired-backpay', 'unknown'],
    ]),
    ['2025年2月的在职工资导入文件未记录自动推送成功', '2025年2月的退休补发有 1 次上传结果不明'],
  )
  // The other way round, two files that arrived need no reminder although the run says failed.
  assert.deepEqual(
    remindersWith('failed', [
      ['salary', 'success'],
      ['retired-backpay', 'success'],
    ]),
    [],
  )
  // Of two salary categories, each with its own file.
  const halfKnown: [string, string][] = [
    ['salary', 'success'],
    ['retired-backpay', 'success'],
    ['retired-backpay', 'unknown'],
  ]
  assert.deepEqual(remindersWith('failed', halfKnown), ['2025年2月的退休补发有 1 次上传结果不明'])
  // The results bear their index as time, so the unknown one has 2. A review at 3 comes later and
  // settles it.
  assert.deepEqual(remindersWith('failed', halfKnown, '3'), [])
})

test('of a month that was pushed in part, only what no upload carried is recalled', () => {
  const { db } = business
  const backpay = (name: '甲' | '乙', amount: number) =>
    newBackpayRow(ID_CARDS[name], name, 2025, 2).with(5, amount)
  // Stores a run whose salary sheet has the layout of a real one: name at 6, identity at 7, batch
  // at 8 and the amount at 13. The name also serves as identity here.
  const storeRun = (salaries: Record<string, number>, backpayRows: ReportRow[], columns: Row) =>
    insertRow(db, 'monthly_payroll_runs', {
      ...FEBRUARY,
      report_snapshot: JSON.stringify({
        sheets: [buildBackpaySheet(backpayRows)],
        salaryImportSheets: [
          {
            name: '002',
            aoa: [
              [...Array(13).fill(''), '岗位工资'],
              ...Object.entries(salaries).map(([name, amount]) =>
                Array(14).fill('').with(6, name).with(7, name).with(8, '001').with(13, amount),
              ),
            ],
          },
        ],
      }),
      ...columns,
    })
  const closed = { archived_at: '2025-02-28' }
  const remindersAfter = (salaries: Record<string, number>, backpayRows: ReportRow[]) => {
    db.run('DELETE FROM monthly_payroll_runs')
    // The first run was pushed but not closed, and its uploads must count for the closed run of
    // the same month stored after it.
    storeRun({ 甲: 2100 }, [backpay('甲', 50)], {
      push_file_results: JSON.stringify([
        { kind: 'salary', outcome: 'success', salaryType: '002' },
        {
          kind: 'backpay',
          outcome: 'success',
          rowKeys: [buildBackpayRowKey(backpay('甲', 50))],
        },
      ]),
    })
    storeRun(salaries, backpayRows, closed)
    return listPreviousMonthPushReminders(period)
  }
  assert.deepEqual(remindersAfter({ 甲: 2100 }, [backpay('甲', 50)]), [])
  // 乙 is in the closed run only. The reminders name just that person, and nobody whose amounts
  // went up with the first run.
  assert.deepEqual(remindersAfter({ 甲: 2100, 乙: 2200 }, [backpay('甲', 50), backpay('乙', 60)]), [
    '2025年2月的在职工资导入文件中 乙 的变动未记录自动推送成功，若已在一体化人工完成请核实',
    '2025年2月的补发工资与已上传的不符，若已在一体化人工更正请核实：乙 补发工资应为 60.00、已上传 0.00',
  ])

  // Another value in column 3 puts the row of 乙 in a different file from that of 甲. The success of
  // the one must not cover the other.
  const ofOtherFile = backpay('乙', 60).with(3, '行政')
  const reminders = remindersAfter({ 甲: 2100 }, [backpay('甲', 50), ofOtherFile])
  assert.match(reminders.join(), /乙 补发工资应为 60.00、已上传 0.00/)
  mkdirSync(appInstance().userDataRoot, { recursive: true })
  const rowKeys = [buildBackpayRowKey(ofOtherFile)]
  noteBackpayByHand(db, FEBRUARY, { kind: 'backpay', fileName: '', rowKeys })
  // Noting the row by hand leaves the reminder as it was.
  assert.deepEqual(listPreviousMonthPushReminders(period), reminders)

  // With no upload recorded for the month at all, the whole file is recalled instead of single
  // people.
  db.run('DELETE FROM monthly_payroll_runs')
  storeRun({}, [backpay('甲', 50)], { ...closed, salary_push_status: 'failed' })
  assert.match(listPreviousMonthPushReminders(period).join('\n'), /补发工资文件未记录自动推送成功/)
})

/*
 * Checks what is said about source files that came or changed after a payroll run, and about
 * unusual files chosen for a new one. A test places invented workbooks in the import folder,
 * registers them, stores a run that points to them, then places others and compares the text. All
 * tests share one database and one folder, where files of earlier tests stay. makeRun gives a
 * fresh start by emptying the runs and versions and placing the three basic files anew, later than
 * all files placed before.
 */
import assert from 'node:assert/strict'
import { rmSync, utimesSync, writeFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { sampleRunRow, sampleSnapshot } from '../../../tests/support/payroll-runs.ts'
import { inventIdCard, inventSchool, storeSchool } from '../../../tests/support/school.ts'
import {
  inventSchoolHiredStaff,
  storeSchoolHiredMonth,
} from '../../../tests/support/school-hired.ts'
import { declarationRows, salarySheets, taxRows } from '../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../tests/support/workbooks.ts'
import type { ReviewCheck } from '../../shared/payroll/outputs/report.ts'
import type { ParsedMonthlySources } from '../../shared/payroll/sources/sources.ts'
import { setNow } from '../app/clock.ts'
import { insertRow, type Row } from '../app/database/index.ts'
import { importFolderPath } from '../app/instance/index.ts'
import {
  parseSalaryWorkbook,
  parseSocialSecurityWorkbook,
  parseTaxWorkbook,
  registerMonthlyPayrollSources,
} from '../payroll/sources/index.ts'
import { explainNewerSources } from './newer-sources.ts'
import { describeOtherSources } from './other-sources.ts'
import { switchToSourceVersion } from './sources.ts'

/**
 * Opened while the module loads, since the school and the staff below are stored in it before any
 * test starts.
 */
const business = await openBusiness()
after(() => business.close())

type Sheets = Record<string, Cell[][]>

const school = storeSchool(business.db)
const OWED = '应补(退)税额'
/**
 * Pay is taxed for the month before, so the run of March needs February's tax; lines of March
 * belong to the run of April.
 */
const MARCH = { 税款所属期起: '2025-03-01', 税款所属期止: '2025-03-31' }
const JANUARY = { 税款所属期起: '2025-01-01', 税款所属期止: '2025-01-31' }
/**
 * Not stored among the staff, so tax owed by this person should count for nothing.
 */
const STRANGER = { 证件号码: inventIdCard(1970, 5), 姓名: '外人' }
const FEES = { 所得项目: '劳务报酬', [OWED]: 160 }
const MARCH_TITLE = '2025年3月工资表'
const [{ idCard, name }] = inventSchoolHiredStaff()
const HIRED = { 证件号码: idCard, 姓名: name, [OWED]: 25 }
// The school-hired staff are looked up by the taxed month: for a run of March they have to be on
// record in February.
storeSchoolHiredMonth(business.db, '2025-02')
/**
 * In seconds, as utimesSync takes a number. It only grows, so the order of the place calls is the
 * order of the file times.
 */
let savedAt = Date.now() / 1000

/** A minute later than the file before it. The remark makes other bytes, as an office program does. */
function place(name: string, sheets: Sheets) {
  const file = importFolderPath(name)
  savedAt += 60
  writeFileSync(file, workbookBytes({ ...sheets, 备注: [[savedAt]] }))
  // Set by hand, as files written in quick succession would lie too close together to tell
  // reliably which is newer.
  utimesSync(file, savedAt, savedAt)
  return file
}

/** Most never change the title. */
function salary({ raise = 0, tax = 0, title = '教职工工资表' } = {}): Sheets {
  // A deep copy, because the pay is changed in place; otherwise a raise in one case would last
  // into the next.
  const { people, ...others } = structuredClone(school)
  Object.assign(people[0].pay, { 岗位工资: 2000 + raise, 个税: tax })
  const sheets = salarySheets({ ...others, people })
  // Replaces the whole title row. The default title names no month, so the workbook does not say
  // which one it is for.
  sheets.公办在职[0] = [title]
  return sheets
}

function declaration(injury = 10, month = 3, unit = '99990001'): Sheets {
  const [headers, ...lines] = declarationRows(inventSchool(3, { year: 2025, month }))
  // Array.with copies each line, so the invented rows stay as they are when the unit is put into
  // the first cell.
  const rows = [headers, ...lines.map((line) => line.with(0, unit))]
  // Row 0 holds the headers, so this is the eleventh cell of the tenth line. With 12 instead of
  // the default 10, one declared amount differs.
  rows[10][10] = injury
  return { 汇总: rows }
}

/** Each line is that of the one in service, who owes 15 for February, but for these cells. */
function taxes(...lines: Record<string, Cell>[]): Sheets {
  const [headers, line] = taxRows(school)
  // A cell given by its header name replaces that of the model line, and 0 counts as given: {
  // [OWED]: 0 } turns 15 into 0. So taxes({}) is one unchanged line, and taxes({}, HIRED) has two.
  const changed = lines.map((cells) => headers.map((name, at) => cells[`${name}`] ?? line[at]))
  return { 税款计算: [headers, ...changed] }
}

// The steps build on one another, since each file stays in the folder for the later questions.
// Every question gets a new run of its own.
test('a run without tax is told of the tax file of its month, and of no other', async () => {
  const explain = (month: number, status: string, columns = {}) => {
    const snapshot = sampleSnapshot()
    const check = { key: 'backpay-tax-total', status } as ReviewCheck
    snapshot.reconciliation?.checks.push(check)
    const row = sampleRunRow({ month, ...columns }, snapshot)
    return explainNewerSources(insertRow(business.db, 'monthly_payroll_runs', row))
  }
  assert.equal(await explain(3, 'not_run'), null)
  place('个税.xlsx', taxes({}))
  assert.match(`${await explain(3, 'not_run')}`, /“个税.xlsx”，税额合计 15.00 元。请先重新点/)
  assert.match(`${await explain(3, 'not_run', { archived_at: '2025-03-31' })}`, /请先反月结/)
  // The list of fees is newer. The answer still names the staff's own file with its 15.00, but
  // warns that the newer one would take its place.
  place('劳务.xlsx', taxes(FEES))
  assert.match(
    `${await explain(3, 'not_run')}`,
    /“个税.xlsx”，税额合计 15.00 元。.*的“劳务.xlsx”会代替它/,
  )
  // A check that has passed shows that tax was there. A run of April would need the tax of March,
  // and every file here is for February.
  assert.deepEqual([await explain(3, 'passed'), await explain(4, 'not_run')], [null, null])
  // Both overwrite the staff's file, first with nothing owed and then with fees, so no tax on
  // salaries is left to tell of.
  for (const cells of [{ [OWED]: 0 }, FEES] as Record<string, Cell>[]) {
    place('个税.xlsx', taxes(cells))
    assert.equal(await explain(3, 'not_run'), null)
  }
})

/** Read once: each run is made from the same amounts. */
let parsed: ParsedMonthlySources | undefined

/** As a generation leaves it: the tax stands in the workbook. */
async function makeRun(columns: Row = {}, title?: string) {
  // Without this, runs and versions of the test before would be compared as well.
  business.db.exec('DELETE FROM monthly_payroll_runs; DELETE FROM monthly_payroll_source_versions')
  const paths = {
    salaryWorkbookPath: place('工资表.xlsx', salary({ tax: 15, title })),
    socialSecurityWorkbookPath: place('社保.xlsx', declaration()),
    taxWorkbookPath: place('个税.xlsx', taxes({})),
  }
  // The title may differ between calls, the amounts may not: an argument that changed them would
  // go unnoticed here after the first call.
  parsed ??= {
    salary: await parseSalaryWorkbook(paths.salaryWorkbookPath),
    socialSecurity: await parseSocialSecurityWorkbook(paths.socialSecurityWorkbookPath),
    tax: await parseTaxWorkbook(paths.taxWorkbookPath),
  }
  await registerMonthlyPayrollSources(
    { year: 2025, month: 3, dataSourceMode: 'salary-workbook', ...paths },
    parsed,
  )
  const sources = {
    source_salary_path: paths.salaryWorkbookPath,
    source_social_path: paths.socialSecurityWorkbookPath,
    source_tax_path: paths.taxWorkbookPath,
  }
  // The given columns come last, so that a test can replace even the source paths, for instance by
  // null.
  const run = sampleRunRow({ ...sources, ...columns })
  return insertRow(business.db, 'monthly_payroll_runs', run)
}

/**
 * Each case lists the files placed after the run, in the order of their keys, so the last is the
 * newest. The third entry is how the question must begin; without it none may be asked. The fourth
 * titles the run's own workbook. The run starts from a tax of 15, no raise and a declared amount
 * of 10, so 20, 100 and 12 are real changes.
 */
const changes: [what: string, files: Record<string, Sheets>, named?: string, title?: string][] = [
  ['another tax', { '个税.xlsx': taxes({ [OWED]: 20 }) }, '个税文件“个税.xlsx”'],
  ['a tax in words', { '个税.xlsx': taxes({ [OWED]: '20元' }) }, '个税文件“个税.xlsx”'],
  ['a new tax file', { '个税(1).xlsx': taxes({ [OWED]: 20 }) }, '个税文件“个税(1).xlsx”'],
  [
    'a new tax file, and fees after it',
    { '个税(1).xlsx': taxes({ [OWED]: 20 }), '劳务.xlsx': taxes(FEES) },
    '个税文件“个税(1).xlsx”',
  ],
  [
    'another tax of the school-hired staff',
    { '个税.xlsx': taxes({}, HIRED) },
    '个税文件“个税.xlsx”',
  ],
  ['a raise', { '工资表.xlsx': salary({ raise: 100 }) }, '工资表文件“工资表.xlsx”'],
  [
    'a raise, and the next workbook after it',
    { '工资表.xlsx': salary({ raise: 100 }), '新工资表.xlsx': salary({ raise: 200 }) },
    '工资表文件“工资表.xlsx”',
  ],
  [
    'a raise and the title put right',
    { '工资表.xlsx': salary({ raise: 100, title: '2025年3月工资表' }) },
    '工资表文件“工资表.xlsx”',
  ],
  [
    'a raise in a copy of the workbook that is titled for the month',
    { '2025年3月工资表-改.xlsx': salary({ raise: 100, title: MARCH_TITLE }) },
    '工资表文件“2025年3月工资表-改.xlsx”',
    MARCH_TITLE,
  ],
  ['another declared amount', { '社保.xlsx': declaration(12) }, '社保文件“社保.xlsx”'],
  [
    'a declaration that lacks an item',
    { '社保(1).xlsx': { 汇总: declaration().汇总.slice(0, -1) } },
    '社保文件“社保(1).xlsx”',
  ],
  [
    'a new declaration, and the next month’s after it',
    { '社保(1).xlsx': declaration(12), '社保(2).xlsx': declaration(14, 4) },
    '社保文件“社保(1).xlsx”',
  ],
  [
    'a new tax file, and the old one saved again',
    { '个税(1).xlsx': taxes({ [OWED]: 20 }), '个税.xlsx': taxes({}) },
    '个税文件“个税(1).xlsx”',
  ],

  ['files that were only saved again', { '社保.xlsx': declaration(), '个税.xlsx': taxes({}) }],
  ['the workbook as it came, without tax', { '工资表.xlsx': salary() }],
  [
    'the files of the next month in their places',
    {
      '工资表.xlsx': salary({ raise: 100, title: '2025年4月工资表' }),
      '社保.xlsx': declaration(12, 4),
      '个税.xlsx': taxes({ ...MARCH, [OWED]: 20 }),
    },
  ],
  [
    'the next declaration in their place, with arrears',
    { '社保.xlsx': { 汇总: [...declaration(12).汇总, ...declaration(14, 4).汇总.slice(1)] } },
  ],
  ['another workbook beside them', { '新工资表.xlsx': salary({ raise: 100 }) }],
  [
    'a copy of the workbook that becomes the next one',
    { '4月工资表.xlsx': salary({ raise: 100, title: MARCH_TITLE }) },
    undefined,
    MARCH_TITLE,
  ],
  ['the declaration of another unit', { '社保(1).xlsx': declaration(12, 3, '99990002') }],
  ['a tax file that lacks somebody who owes tax', { '个税.xlsx': taxes(HIRED) }],
  [
    'a tax file with a newcomer who owes nothing',
    { '个税(1).xlsx': taxes({}, { ...STRANGER, [OWED]: 0 }) },
  ],
  ['a tax file of two months', { '个税(1).xlsx': taxes({}, { ...JANUARY, [OWED]: 20 }) }],
  ['the tax on fees', { '劳务.xlsx': taxes(FEES) }],
  ['the tax of others', { '校外.xlsx': taxes({ ...STRANGER, [OWED]: 160 }) }],
]
for (const [what, files, named, title] of changes)
  test(`before a push, ${what}: ${named ? 'asked about' : 'nothing is asked'}`, async () => {
    const run = await makeRun({}, title)
    // The run must raise no question with its own files, or what earlier cases left in the folder
    // could account for the answer below.
    assert.equal(await explainNewerSources(run), null)
    for (const [name, sheets] of Object.entries(files)) place(name, sheets)
    const explained = await explainNewerSources(run)
    // The name is escaped because the brackets in 个税(1).xlsx would otherwise form a group. The
    // anchor makes sure that no other file is named before it, and an answer of null fails as the
    // text "null".
    if (named) assert.match(`${explained}`, new RegExp(`^${RegExp.escape(named)}在.*请先重新点`))
    else assert.equal(explained, null)
  })

test('after the close, only lists that came later are asked about', async () => {
  const run = await makeRun({ archived_at: '2025-03-31' })
  const [wrongTax, workbook] = [taxes({ [OWED]: 99 }), salary({ raise: 100 })]
  rmSync(importFolderPath('个税.xlsx'))
  // Sets the file back to the start of 1970. Its tax of 99 differs from the run's 15, but it is
  // older than the run's own files.
  utimesSync(place('最早的个税.xlsx', wrongTax), 0, 0)
  place('工资表.xlsx', workbook)
  // Neither counts after the close: the tax list is too old, and the workbook with the raise,
  // though newer, is not asked about any more.
  assert.equal(await explainNewerSources(run), null)
  place('个税.xlsx', taxes({ [OWED]: 20 }))
  assert.match(`${await explainNewerSources(run)}`, /^个税文件“个税.xlsx”在.*请先反月结/)
  place('社保.xlsx', declaration(12))
  // The declaration is named first although it came last, so the order goes by kind and not by
  // time. The workbook is still left out.
  assert.match(`${await explainNewerSources(run)}`, /^社保文件“社保.xlsx”、个税文件“个税.xlsx”在/)
})

test('before a push, a run that the other PC has made, or that is outdated: nothing is asked', async () => {
  const elsewhere = { source_salary_path: null, source_social_path: null, source_tax_path: null }
  // Both rounds make the same two changes, a raise and another tax, each of which leads to a
  // question for an ordinary run.
  for (const columns of [elsewhere, { is_outdated: 1 }]) {
    const run = await makeRun(columns)
    // Compares the object itself, so the stored copies are removed in the first round only; the
    // outdated run keeps its own.
    if (columns === elsewhere)
      business.db.exec('UPDATE monthly_payroll_source_versions SET archive_path = NULL')
    place('工资表.xlsx', salary({ raise: 100 }))
    place('个税.xlsx', taxes({ [OWED]: 20 }))
    assert.equal(await explainNewerSources(run), null)
  }
})

test('before a push, a file that was set aside by a switch back: asked about once it has changed', async () => {
  const run = await makeRun()
  // Read before the switch: the id to go back to, and the stored copy that the run is then made to
  // point to.
  const [{ id, copy }] = business.db.all<{ id: number; copy: string }>(
    `SELECT id, archive_path AS copy FROM monthly_payroll_source_versions WHERE kind = 'salary'`,
  )
  place('工资表.xlsx', salary({ raise: 100 }))
  await switchToSourceVersion(id, importFolderPath())
  business.db.run('UPDATE monthly_payroll_runs SET source_salary_path = ? WHERE id = ?', [
    copy,
    run,
  ])
  // The raise of 100 already lay there at the switch, so it is passed over. The 70 comes
  // afterwards and is asked about.
  assert.equal(await explainNewerSources(run), null)
  place('工资表.xlsx', salary({ raise: 70 }))
  assert.match(`${await explainNewerSources(run)}`, /^工资表文件“工资表.xlsx”在/)
})

test('before a push, a tax file that was given up for a new one: not asked about when saved again', async () => {
  const run = await makeRun()
  const taxWorkbookPath = place('个税(1).xlsx', taxes({ [OWED]: 20 }))
  await registerMonthlyPayrollSources(
    { year: 2025, month: 3, taxWorkbookPath },
    { tax: await parseTaxWorkbook(taxWorkbookPath) },
  )
  // The flag has to be cleared, because an outdated run is asked nothing and the null below would
  // then prove nothing.
  const sql = 'UPDATE monthly_payroll_runs SET source_tax_path = ?, is_outdated = 0 WHERE id = ?'
  business.db.run(sql, [taxWorkbookPath, run])
  // The old amounts under the old name are passed over. The same amounts under a new name,
  // 个税(2).xlsx, are a new file and lead to a question.
  place('个税.xlsx', taxes({}))
  assert.equal(await explainNewerSources(run), null)
  place('个税(2).xlsx', taxes({}))
  assert.match(`${await explainNewerSources(run)}`, /^个税文件“个税\(2\).xlsx”在/)
})

test('before a generation, another file with other amounts is named beside the one used before', async (t) => {
  t.mock.method(console, 'warn', () => {})
  // Months count from 0, so this is 10 March 2025, in the month of the run. The clock stays set,
  // which touches no other test, as this is the last.
  setNow(new Date(2025, 2, 10))
  await makeRun()
  // One line for each file named, and an empty text when there is nothing to say.
  const describe = async (salaryWorkbookPath: string, others = {}) =>
    (await describeOtherSources({ salaryWorkbookPath, ...others })).join('\n')
  const draft = place('草稿.xlsx', salary({ raise: 100 }))
  const [socialSecurityWorkbookPath, taxWorkbookPath] = [
    place('社保(1).xlsx', declaration(12)),
    place('个税(1).xlsx', taxes({ [OWED]: 20 })),
  ]
  // A dot does not match a line break, so the pattern asks for three lines: workbook, declaration
  // and tax, in this order.
  assert.match(
    await describe(draft, { socialSecurityWorkbookPath, taxWorkbookPath }),
    /^工资表.*“草稿.xlsx”，.*“工资表.xlsx”不同.*\n社保.*“社保\(1\).xlsx”.*\n个税.*“个税\(1\).xlsx”/,
  )
  // For a month that was left open: the next one's declaration has it once more.
  const withApril = { 汇总: [...declaration().汇总, ...declaration(14, 4).汇总.slice(1)] }
  const twoMonths = { socialSecurityWorkbookPath: place('社保(2).xlsx', withApril) }
  // April's 14 does not count for March, whose own lines are those used before, so nothing
  // differs.
  assert.equal(await describe(importFolderPath('工资表.xlsx'), twoMonths), '')
  writeFileSync(draft, 'damaged')
  // Three reasons for silence: a file that cannot be read, the same pay with only the tax missing,
  // and a raise in the very file that was used before. All are placed before the first is
  // described.
  const silent = [draft, place('无税.xlsx', salary()), place('工资表.xlsx', salary({ raise: 9 }))]
  for (const file of silent) assert.equal(await describe(file), '')

  const [{ id }] = business.db.all<{ id: number }>(
    `SELECT id FROM monthly_payroll_source_versions WHERE kind = 'salary'`,
  )
  // From here on the version gone back to is the measure, so a change in the file of the same name
  // is no longer passed over.
  await switchToSourceVersion(id, importFolderPath())
  const changed = place('工资表.xlsx', salary({ raise: 9 }))
  assert.match(await describe(changed), /“工资表.xlsx”，金额与切回的“工资表.xlsx”不同/)
  // Hands over the sources that makeRun has parsed, whatever workbook is named, so it works only
  // after makeRun.
  const register = (salaryWorkbookPath: string) =>
    registerMonthlyPayrollSources({ year: 2025, month: 3, salaryWorkbookPath }, { ...parsed })
  await register(place('终稿.xlsx', salary({ raise: 7 })))
  assert.match(await describe(changed), /“工资表.xlsx”，金额与之前用的“终稿.xlsx”不同/)
  await register(changed)
  // The file registered last is 工资表.xlsx itself, which ends the effect of the switch: a new raise
  // in it is silent again.
  assert.equal(await describe(place('工资表.xlsx', salary({ raise: 8 }))), '')
})

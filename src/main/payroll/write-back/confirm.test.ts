/*
 * Runs the two-step write-back against a real test database and a file on disk. The helpers play
 * the caller: a first call yields a preview with its token, and a second call with the same input
 * and that token writes. Most tests compare whole tables before and after, to show that a refused
 * or failed call leaves no trace. The sums expected here follow from the rows inserted before each
 * test, so changing those rows changes the expectations.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { ID_CARDS, rowOf, workbookPerson } from '../../../../tests/support/salary-tables.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import type { SalaryWorkbookPerson } from '../../../shared/payroll/sources/sources.ts'
import { idCardBatchKey } from '../../../shared/payroll/tables/salary-people.ts'
import { workbookDeductionTotalsByIdCard } from '../../../shared/payroll/write-back/write-back-plan.ts'
import { insertRow, transact } from '../../app/database/index.ts'
import { setSetting } from '../../app/settings/index.ts'
import { collectLocalSalarySnapshot, currentHistoryUnitKey, savePeriod } from '../history/index.ts'
import { saveConfirmedIdentityAliases } from '../tables/index.ts'
import {
  confirmSalaryDifferences,
  planWorkbookWriteBack,
  readSalaryImportScope,
  recomputeSalaryTablesAfterBackpayReset,
  SalaryDifferencePreviewError,
  sourceFilesFingerprint,
} from './index.ts'

const MARCH = { year: 2025, month: 3 }
/**
 * The answer to a token that is unknown, used up, or made from a different state or request.
 */
const STALE = /来源、工资原值、单位、期间或预览已变化，请重新预览/

let business: TestBusiness
let taxWorkbookPath: string

// 甲 has two batches, because tax and backpay land in one batch while the other is cleared. 乙 has a
// row in 其他工资 for the survivor's amount. The run inserted last is there to be outdated.
beforeEach(async () => {
  business = await openBusiness()
  taxWorkbookPath = path.join(business.root, '个税.xlsx')
  writeFileSync(taxWorkbookPath, 'tax')
  const { db } = business
  insertRow(
    db,
    '在职工资',
    rowOf('甲', '001', {
      岗位工资: 3000,
      公积金: 300,
      应发工资: 3000,
      代扣工资: 300,
      实发合计: 2700,
    }),
  )
  insertRow(
    db,
    '在职工资',
    rowOf('甲', '002', { 交通费: 500, 补扣工资: 40, 应发工资: 500, 代扣工资: 40, 实发合计: 460 }),
  )
  insertRow(db, '其他工资', rowOf('乙', '001', { 住房补贴: 800, 应发工资小计: 800, 实发合计: 800 }))
  insertRow(db, 'monthly_payroll_runs', MARCH)
})
afterEach(() => business.close())

/**
 * Takes the file's fingerprint anew on each call, as a workflow does before it reads its sources.
 * A test that needs an old fingerprint must keep the context it got earlier.
 */
const contextOf = (more: MonthlyPayrollInput) => {
  const input = { ...MARCH, taxWorkbookPath, ...more }
  return { input, sourceHash: sourceFilesFingerprint(input) }
}

const writeTax = (input: MonthlyPayrollInput = {}, tax = 100) =>
  confirmSalaryDifferences({ [ID_CARDS.甲]: tax }, {}, {}, contextOf(input))

/** The steps of preprocess: 甲 pays a tax of 20, and the survivor's amount has gone up to 850. */
async function writeWorkbook(person: SalaryWorkbookPerson, input: MonthlyPayrollInput = {}) {
  // Only the totals go up, from 800 to 850; the workbook person names no part that would explain
  // the 50.
  const survivorPeople = [workbookPerson('乙', { 应发工资小计: 850, 实发合计: 850 })]
  const plan = planWorkbookWriteBack(
    { activePeople: [person], survivorPeople },
    { allowIdentityFallback: input.confirmIdentityFallback },
  )
  // The tax is keyed by the number in the workbook, which need not be the one in the table.
  const totals = await confirmSalaryDifferences(
    { [person.idCard]: 20 },
    { recomputeBackpayInTaxCol: true },
    workbookDeductionTotalsByIdCard([person]),
    { ...contextOf(input), activeWriteBackPlan: plan },
  )
  return { plan, totals }
}

/**
 * A call that succeeds gives its totals here instead of an error, and then fails the assertion.
 */
async function previewOf(call: Promise<unknown>) {
  const error = await call.catch((error) => error)
  assert.ok(error instanceof SalaryDifferencePreviewError, String(error))
  return error.preview
}

/**
 * Whole tables rather than chosen columns, so that an unexpected write to any cell shows up.
 */
const everything = () =>
  ['在职工资', '其他工资', 'monthly_payroll_runs', 'app_settings'].map((table) =>
    business.table(`SELECT * FROM "${table}"`),
  )
const activeRows = () =>
  business.table('SELECT 岗位工资, 补发工资, 补扣工资, 实发合计 FROM 在职工资 ORDER BY id')
const outdated = () => business.table('SELECT is_outdated FROM monthly_payroll_runs').flat()

/**
 * The negative 基本补发 is not netted against the positive 绩效补发: the 500 goes to 补发工资 and the 300 to
 * 补扣工资.
 */
const AMOUNTS = { 岗位工资: 3100, 交通费: 500, 公积金: 300, 基本补发: -300, 绩效补发: 500 }
/**
 * Batch 001: 补扣工资 is 300 of negative backpay plus 20 of tax, 320. 实发合计 is 3100 + 500 − 300 公积金 −
 * 320 = 2980. Batch 002 keeps its 交通费 of 500 and loses the old deduction of 40.
 */
const WRITTEN = [
  [3100, 500, 320, 2980],
  [null, null, 0, 500],
]

test('tax is written only with the token of the list of all differences, and only once', async () => {
  const before = everything()
  const { token, period, rows } = await previewOf(writeTax())
  const [recomputed, cleared] = ['工资、个税或合计重算', '清零（含其他工资批次）']
  assert.equal(period, '2025-03')
  // The tax of 100 goes to batch 001: 代扣工资 is 300 + 100 = 400 and 实发合计 is 3000 − 400 = 2600. Batch
  // 002 loses its 40, so its 实发合计 rises from 460 to 500.
  assert.deepEqual(
    rows.map((row) => [row.batchCode, row.fieldName, row.oldValue, row.newValue, row.reason]),
    [
      ['001', '补扣工资', 0, 100, recomputed],
      ['001', '代扣工资', 300, 400, recomputed],
      ['001', '实发合计', 2700, 2600, recomputed],
      ['002', '补扣工资', 40, 0, '改为个税，原有的 40.00 元不会扣除'],
      ['002', '代扣工资', 40, 0, cleared],
      ['002', '实发合计', 460, 500, recomputed],
    ],
  )
  // Asking for the preview has written nothing.
  assert.deepEqual(everything(), before)

  // One person, though two rows: 3000 + 500 = 3500 payable and 2600 + 500 = 3100 paid.
  const totals = {
    rowCount: 1,
    taxApplied: 1,
    taxMissing: 0,
    payableTotal: 3500,
    actualPayTotal: 3100,
  }
  assert.deepEqual(await writeTax({ payrollReviewToken: token }), totals)
  assert.deepEqual(activeRows(), [
    [3000, null, 100, 2600],
    [null, null, 0, 500],
  ])
  assert.deepEqual(outdated(), [1])
  // The token was dropped when the write succeeded. It is checked before the question whether
  // anything is left to change, so it is refused even though the tables already match.
  await assert.rejects(writeTax({ payrollReviewToken: token }), STALE)
  // Without a token the same tax finds no difference and returns its totals without a preview.
  assert.deepEqual(await writeTax(), totals)
})

/**
 * Closes the month from the current rows, so that the salary tables themselves stay as they were.
 */
function seal() {
  const { db } = business
  const { records, fieldConfigs } = collectLocalSalarySnapshot(db, MARCH)
  savePeriod(db, currentHistoryUnitKey(db), MARCH, records, fieldConfigs, 'local', true)
}

/**
 * Each case changes one thing between the preview and the confirmation. The month and the close
 * are checked before the token, hence their own messages.
 */
const refusals: {
  what: string
  change?(): void
  input?: MonthlyPayrollInput
  tax?: number
  message?: RegExp
}[] = [
  { what: 'an edit of any row', change: () => business.db.run(`UPDATE 其他工资 SET 备注 = '改'`) },
  { what: 'a replaced file', change: () => writeFileSync(taxWorkbookPath, 'other') },
  { what: 'another unit', change: () => setSetting(business.db, 'unit_name', '别校') },
  { what: 'another tax', tax: 101 },
  { what: 'another input', input: { confirmWriteBack: true } },
  { what: 'another month', input: { month: 4 }, message: /工资期间已变化/ },
  { what: 'the close', change: seal, message: /当前工资期为空或已封存/ },
]
for (const { what, change, input, tax, message = STALE } of refusals)
  test(`a token is refused after ${what}`, async () => {
    const { token } = await previewOf(writeTax())
    // The confirming call takes a fresh fingerprint of the files, so a replaced file is not caught
    // as a source change. It is caught because the fingerprint is part of what the token stands
    // for.
    change?.()
    // Taken after the change, so only what the refused call itself writes could make a difference.
    const before = everything()
    await assert.rejects(writeTax({ ...input, payrollReviewToken: token }, tax), message)
    assert.deepEqual(everything(), before)
  })

test('tax is refused without a context, and when a file changed while it was read', async () => {
  // The context is made before the file is overwritten, so its fingerprint is out of date when the
  // call comes.
  const [taxes, context] = [{ [ID_CARDS.甲]: 100 }, contextOf({})]
  writeFileSync(taxWorkbookPath, 'other')
  await assert.rejects(confirmSalaryDifferences(taxes), /必须先预览确认/)
  await assert.rejects(confirmSalaryDifferences(taxes, {}, {}, context), /来源文件已变化/)
})

test("the workbook's amounts, the import scope and the outdating are written together or not at all", async () => {
  const person = workbookPerson('甲', AMOUNTS)
  const { token, rows } = await previewOf(writeWorkbook(person))
  // Rows of 其他工资 come after those of 在职工资, and their field names carry the table's name.
  assert.deepEqual(
    rows.slice(-2).map(({ fieldName, difference }) => [fieldName, difference]),
    [
      ['其他工资 · 应发工资小计', 50],
      ['其他工资 · 实发合计', 50],
    ],
  )
  const before = everything()
  // Outdating the run is the last write, after the scope and the salary rows. Its failure
  // therefore shows that the earlier writes are rolled back too.
  business.db.exec(`
    CREATE TRIGGER failing BEFORE UPDATE ON monthly_payroll_runs
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  await assert.rejects(writeWorkbook(person, { payrollReviewToken: token }), /disk full/)
  assert.deepEqual(everything(), before)

  business.db.exec('DROP TRIGGER failing')
  // The failed attempt did not use up the token, so the same one still works.
  await writeWorkbook(person, { payrollReviewToken: token })
  assert.deepEqual(activeRows(), WRITTEN)
  // 住房补贴 stays at 800: the 50 more went only into the totals.
  assert.deepEqual(business.table('SELECT 住房补贴, 实发合计 FROM 其他工资'), [[800, 850]])
  // Of the changed fields only 岗位工资 belongs in the scope; backpay, deductions and totals stay out.
  assert.deepEqual(readSalaryImportScope(business.db, MARCH), {
    fields: ['岗位工资'],
    idCards: [ID_CARDS.甲],
    rows: { [idCardBatchKey(ID_CARDS.甲, '001')]: ['岗位工资'] },
  })

  const written = everything()
  const { plan } = await writeWorkbook(person)
  // The plan is made without the tax and so still lists 补扣工资. The computed rows equal the stored
  // ones, so the call ends without a preview.
  assert.deepEqual(
    plan.changes.map(({ fieldName }) => fieldName),
    ['补扣工资'],
  )
  assert.deepEqual(everything(), written)
})

test('a person matched by name gets amounts and tax once confirmed, and is not asked about again', async () => {
  const person = workbookPerson('甲', AMOUNTS, ID_CARDS.丁)
  // Unconfirmed, the match by name is only offered for review and brings no change of amounts.
  const unconfirmed = planWorkbookWriteBack({ activePeople: [person], survivorPeople: [] })
  assert.deepEqual(unconfirmed.changes, [])
  assert.deepEqual(
    unconfirmed.identityReviews.map((review) => review.targetIdCard),
    [ID_CARDS.甲],
  )

  const confirmed = { confirmIdentityFallback: true }
  const { token } = await previewOf(writeWorkbook(person, confirmed))
  // The confirmation must be in both calls, since the input is part of what the token stands for.
  const { plan, totals } = await writeWorkbook(person, { ...confirmed, payrollReviewToken: token })
  assert.deepEqual([totals.taxApplied, totals.taxMissing], [1, 0])
  assert.equal(await transact((db) => saveConfirmedIdentityAliases(db, plan.identityReviews)), 1)

  // The call no longer confirms anything; the stored alias alone leads from the workbook's number
  // to 甲.
  assert.deepEqual((await writeWorkbook(person)).plan.identityReviews, [])
  assert.deepEqual(activeRows(), WRITTEN)
})

test("the plain recompute runs inside the close's transaction and outdates nothing", async () => {
  await transact((db) => {
    db.run('UPDATE 在职工资 SET 补扣工资 = 0')
    db.run('UPDATE 其他工资 SET 补发工资 = 30, 代扣工资 = 10')
    // The row of 其他工资 has to be named, because by default none of that table is recomputed.
    recomputeSalaryTablesAfterBackpayReset(
      db,
      db.all<{ id: number }>('SELECT id FROM 其他工资').map(({ id }) => id),
    )
  })
  assert.deepEqual(activeRows()[1], [null, null, 0, 500])
  // 800 + 30 = 830 payable, less 10 withheld leaves 820.
  assert.deepEqual(business.table('SELECT 应发工资小计, 实发合计 FROM 其他工资'), [[830, 820]])
  assert.deepEqual(outdated(), [0])
})

test('a damaged import scope is not taken for an empty one', () => {
  // The first text is not JSON at all; the second parses, but holds a blank field name.
  for (const text of ['{', '{"fields":[""],"idCards":["1"]}']) {
    setSetting(business.db, 'monthly-payroll.salary-import-scope.2025-03', text)
    assert.throws(() => readSalaryImportScope(business.db, MARCH), /回传范围记录损坏/)
  }
})

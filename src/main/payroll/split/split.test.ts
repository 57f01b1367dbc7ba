/*
 * Runs the split, the declaration reader and the monthly basis against a real database and
 * workbooks on disk. Every test gets a fresh business with one stored school and its source files,
 * then changes tables, settings, ledgers or files to provoke one outcome. The split writes its
 * results onto the parsed files it is given, so the tests inspect those objects and not a return
 * value. Refusals are matched by their message text, which makes the wording part of what is
 * tested.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { afterEach, beforeEach, test } from 'node:test'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { ID_CARDS } from '../../../../tests/support/salary-tables.ts'
import { type School, storeSchool } from '../../../../tests/support/school.ts'
import { declarationRows, writeSourceFiles } from '../../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { sumMoney } from '../../../shared/money.ts'
import { insertRow, type Row } from '../../app/database/index.ts'
import { writeJsonSetting } from '../../app/settings/index.ts'
import { collectLocalSalarySnapshot, currentHistoryUnitKey, savePeriod } from '../history/index.ts'
import {
  listMonthlyPayrollSourceVersions,
  parseSalaryWorkbook,
  parseSocialSecurityWorkbook,
  parseTaxWorkbook,
  registerMonthlyPayrollSources,
} from '../sources/index.ts'
import {
  loadInsuranceBasisForMonth,
  readSocialDeclarationWorkbook,
  reloadCurrentTaxSource,
  splitSocialAndTaxForPeriod,
} from './index.ts'

let business: TestBusiness
let school: School
let files: ReturnType<typeof writeSourceFiles>

// The order matters: the school is stored in the business's database, and the files are written
// from the school.
beforeEach(async () => {
  business = await openBusiness()
  school = storeSchool(business.db)
  files = writeSourceFiles(business.root, school)
})
afterEach(() => business.close())

/**
 * Parsed anew in each test, since the split writes onto the object.
 */
const parseDeclaration = () =>
  parseSocialSecurityWorkbook(files.socialSecurityWorkbookPath, '2025-03')

/**
 * The period goes in first because the record needs its id. No status is set here; a test that
 * needs a closed ledger sets it itself. Fields in `record` override the defaults, so another ID
 * card can be given.
 */
function storeLedger(month: number, record: Row) {
  const { db } = business
  const version = { unit_key: currentHistoryUnitKey(db), year: 2025, month }
  const period_id = insertRow(db, 'temporary_payroll_periods', version)
  insertRow(db, 'temporary_payroll_records', {
    period_id,
    row_index: 1,
    name: '丙',
    id_card: ID_CARDS.丙,
    ...record,
  })
}

test('the declaration is held against the workbook where one is given, else against the tables', async () => {
  const [social, tax] = [await parseDeclaration(), await parseTaxWorkbook(files.taxWorkbookPath)]
  const salary = await parseSalaryWorkbook(files.salaryWorkbookPath)
  // Without an argument the basis comes from the tables. All calls share the same `social` and
  // `tax`.
  const split = (basis?: typeof salary) =>
    splitSocialAndTaxForPeriod('2025-03', files.socialSecurityWorkbookPath, tax, basis, social)
  await split()
  assert.equal(social.byItem['失业保险费 失业保险(个人缴纳)'], 25)
  assert.equal(sumMoney(Object.values(social.byItem)), 2330)
  assert.deepEqual([tax.schoolHireTax, tax.personnelScope?.regular.length], [0, 1])

  // Now the tables say 26 while the declaration and the salary workbook keep 25, so the split
  // passes with the workbook and fails without it.
  business.db.run('UPDATE 在职工资 SET 失业保险 = 26')
  await split(salary)
  // The second line of the message is the hint about a partial declaration, given because this
  // file is not one of our own copies.
  await assert.rejects(
    split(),
    /失业保险个人申报25元，在职26元.*\n.*“社保费未申报汇总信息.xlsx”.*移出/,
  )
})

test('an amount shown with a currency sign is read by its number', async () => {
  const rows = declarationRows(school)
  // Row 0 is the header, so this replaces the last cell of the first data row with a number whose
  // format displays a currency sign.
  rows[1] = rows[1].with(-1, { t: 'n', v: 1234.5, z: '"¥"#,##0.00' })
  writeFileSync(
    files.socialSecurityWorkbookPath,
    workbookBytes({ 汇总: [['社保费申报汇总'], ...rows] }),
  )
  const declaration = await readSocialDeclarationWorkbook(files.socialSecurityWorkbookPath)
  const [{ rowIndex, amount, payableAmount, rate }] = declaration.rows
  // The title row pushes the first data row to 3. The payable amount is still 400, which shows
  // that 1234.5 was taken from a different column.
  assert.deepEqual([rowIndex, amount, payableAmount, rate], [3, 1234.5, 400, 0.08])
  assert.deepEqual(declaration.periods, ['2025-03'])
})

test("school-hired tax comes from last month's ledger, insurance only from this month's", async () => {
  const [social, tax] = [await parseDeclaration(), await parseTaxWorkbook(files.taxWorkbookPath)]
  // This person is in the tax file but not among the regular staff, so the 35 has to be explained
  // by the ledger.
  tax.rows.push({ idCard: ID_CARDS.丙, name: '丙', taxAmount: 35, rowNumber: 3 })
  const split = () =>
    splitSocialAndTaxForPeriod('2025-03', files.socialSecurityWorkbookPath, tax, undefined, social)
  const unit = { ...school.unit, hasTemporaryStaff: true }
  writeJsonSetting(business.db, 'unit', unit)
  // February's ledger explains the tax of 35; its insurance of 15 must not be used for March.
  storeLedger(2, { personal_tax: 35, unemployment_personal: 15 })
  await assert.rejects(split(), /本单位缺少经确认的校聘保险\/个税凭证编码/)
  // The refusal comes before anything is written, so the tax file is left without a scope.
  assert.equal(tax.personnelScope, undefined)

  writeJsonSetting(business.db, 'unit', { ...unit, schoolHireUnitName: unit.unitFullName })
  await split()
  // March has no ledger, so all insurance stays with the regular staff and the school-hired part
  // carries only the tax.
  assert.deepEqual(social.schoolHire, {
    regularByItem: social.byItem,
    byItem: {},
    personal: 0,
    employer: 0,
    tax: 35,
  })

  // The declaration has 25 and the tables now 10. The gap of 15 equals the insurance in February's
  // ledger, yet the split must refuse it and ask for March's.
  business.db.run('UPDATE 在职工资 SET 失业保险 = 10')
  await assert.rejects(split(), /在职10元。\n2025-03校聘保险台账未保存，不能使用2025-02工资中/)
  // Covered by unemployment insurance; the employer's 0 is from before sources were recorded.
  storeLedger(3, {
    unemployment_personal: 15,
    coverage_unemployment: 1,
    coverage_known_mask: 0b100,
  })
  await assert.rejects(split(), /：\n校聘第1行失业保险单位缺少有效金额\n/)
  // There is no WHERE, so the records of both months are changed.
  business.db.run(
    `UPDATE temporary_payroll_records SET amount_sources_json = '{"otherDeductions.personalTax":"missing"}'`,
  )
  await assert.rejects(split(), /otherDeductions\.personalTax 的金额或来源已损坏/)
})

/**
 * Gives the amount, or the note when there is none. With `??` a tax of 0 is still returned as 0.
 */
const taxBasisOf = async (month: string) => {
  const { personalTax, personalTaxNote } = await loadInsuranceBasisForMonth(month)
  return personalTax ?? personalTaxNote
}

test("the current month's tax rests on our own copy of its file, as long as that is intact", async () => {
  // With no file registered, reloading gives nothing, while the basis gives a note.
  assert.equal(await reloadCurrentTaxSource('2025-03'), undefined)
  assert.equal(await taxBasisOf('2025-03'), '缺少唯一的本期个税源文件副本，请核实后重新预处理')
  const tax = await parseTaxWorkbook(files.taxWorkbookPath)
  await registerMonthlyPayrollSources({ ...school.period, ...files }, { tax })
  assert.equal(await taxBasisOf('2025-03'), 15)
  // The scope belongs to the month before the file's own.
  assert.equal((await reloadCurrentTaxSource('2025-03'))?.personnelScope?.period, '2025-02')

  // A new colleague's tax was withheld while he was school-hired.
  writeJsonSetting(business.db, 'unit', { ...school.unit, hasTemporaryStaff: true })
  storeLedger(2, { id_card: school.people[0].idCard, personal_tax: 15 })
  // Only a closed ledger takes people out of the regular tax, so without this line the result
  // would stay 15.
  business.db.run(`UPDATE temporary_payroll_periods SET status = 'archived'`)
  assert.equal(await taxBasisOf('2025-03'), 0)

  const [{ archivePath }] = listMonthlyPayrollSourceVersions(business.db, school.period)
  // The content no longer has the recorded hash. The basis reports this in its note, whereas
  // reloading throws.
  writeFileSync(String(archivePath), 'other')
  assert.equal(await taxBasisOf('2025-03'), '本期个税源文件副本已变化，请核实后重新预处理')
  await assert.rejects(reloadCurrentTaxSource('2025-03'), /本期个税依据副本已变化/)
})

test("an earlier month's basis comes from the archive and that month's run", async () => {
  const { db } = business
  // 65 differs from the 15 in the tax file, so the assertions below can tell which source was
  // used.
  db.run('UPDATE 在职工资 SET 补扣工资 = 65')
  const { records, fieldConfigs } = collectLocalSalarySnapshot(db, school.period)
  savePeriod(db, currentHistoryUnitKey(db), school.period, records, fieldConfigs, 'local', true)
  // The archive is saved before the table is emptied. Moving the other two tables to month 4 then
  // leaves March out of the stored tables, so the basis has to come from the archive.
  db.run('DELETE FROM 在职工资')
  for (const table of ['退休工资', '其他工资']) db.run(`UPDATE ${table} SET 月份 = 4`)
  const { source, headcount, personal } = await loadInsuranceBasisForMonth('2025-03')
  assert.deepEqual([source, headcount, personal.annuity], ['history', 1, 200])
  assert.match(String(await taxBasisOf('2025-03')), /缺少该期有效报表的个税来源记录/)

  // Mode and tax field are given only inside the snapshot, which tests the fallback from the empty
  // columns. Each call adds another run for the same month, and the latest one is read.
  const taxWithRun = (snapshot: object) => {
    const run = {
      unit_full_name: school.unit.unitFullName,
      report_snapshot: JSON.stringify(snapshot),
    }
    insertRow(db, 'monthly_payroll_runs', { ...school.period, ...run })
    return taxBasisOf('2025-03')
  }
  // The tax stands as a negative amount in the tenth cell. The second row belongs to someone
  // outside the archived regular staff, so the result is 15 and not 30.
  const rows = [school.people[0].idCard, ID_CARDS.丙].map((id) => [id, ...Array(8).fill(''), -15])
  const ofWorkbook = { ok: true, dataSourceMode: 'salary-workbook' }
  assert.equal(await taxWithRun({ dataSourceMode: 'integrated', taxField: '补扣工资' }), 65)
  assert.equal(await taxWithRun({ ...ofWorkbook, sheets: [{ name: '补发工资', rows }] }), 15)
  assert.match(String(await taxWithRun({ ...ofWorkbook, sheets: [] })), /缺少完整个税分项快照/)
})

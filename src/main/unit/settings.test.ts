/*
 * Checks how settings are stored, read back and guarded, calling the functions directly on one
 * business database. Before each test the settings and two worksheets are emptied, so the unit
 * starts unlocked. Tests that need the lock insert salary rows themselves. The directory tests
 * write the installer's JSON file and then look units up by budget code.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { DEFAULT_UNIT_SETTINGS } from '../../shared/app/settings.ts'
import { readUnitSettings } from '../app/settings/index.ts'
import {
  readMonthlyPayrollSettings,
  saveMonthlyPayrollSettings,
} from '../app/settings/monthly-payroll.ts'
import { getSetting, isSyncedSettingKey, setSetting } from '../app/settings/store.ts'
import { getUnitSettingsLockState } from './lock.ts'
import { saveUnitSettings } from './save.ts'
import { resolveSchoolUnitSettings, seedSchoolDirectory } from './schools.ts'

/**
 * Opened once for the whole file; tests at the top level run in turn, so they can share it.
 */
const business = await openBusiness()
const { db } = business
after(() => business.close())
beforeEach(() => db.exec('DELETE FROM app_settings; DELETE FROM 在职工资; DELETE FROM 新房补'))

test('the unit answers for its own keys', () => {
  assert.equal(getSetting(db, 'unit_name'), '')
  db.run(`INSERT INTO app_settings (key, value) VALUES ('unit_name', '旧名称')`)
  // A row under the old key answers as long as no unit is stored.
  assert.equal(getSetting(db, 'unit_name'), '旧名称')

  // The name goes into the unit, trimmed, and from then on wins over the old row.
  setSetting(db, 'unit_name', ' 青禾县第一中学 ')
  assert.equal(readUnitSettings(db).unitFullName, '青禾县第一中学')
  // Until a short name is set, the full name stands in for it.
  assert.equal(getSetting(db, 'unit_short'), '青禾县第一中学')
  setSetting(db, 'unit_short', '一中')
  assert.equal(getSetting(db, 'unit_short'), '一中')
  assert.equal(getSetting(db, 'unit_name'), '青禾县第一中学')

  // A unit that cannot be parsed counts as none: the old row answers again and the settings fall
  // back to the defaults.
  db.run(`UPDATE app_settings SET value = '{broken' WHERE key = 'unit'`)
  assert.equal(getSetting(db, 'unit_name'), '旧名称')
  assert.deepEqual(readUnitSettings(db), DEFAULT_UNIT_SETTINGS)
})

test('the paired PC gets only what belongs to the unit', () => {
  // A dot must follow the prefix: invoice_config.types is synced, invoice_configs is not.
  const keys = ['unit', 'invoice_config.types', 'external-site-cred.renshe', 'invoice_configs']
  assert.deepEqual(keys.filter(isSyncedSettingKey), ['unit', 'invoice_config.types'])
})

test('without business data the unit can be set anew', () => {
  setSetting(db, 'unit_short', '一中')
  saveUnitSettings(db, { unitFullName: '青禾县第一中学', schoolHireUnitName: '青禾县第一中学' })
  // This save sends neither short name nor hire unit. The short name is lost because the unit is
  // written anew, while the hire unit is among the members kept when absent.
  const saved = saveUnitSettings(db, { unitFullName: '青禾县第二中学', largeMedicalMonthlyRate: 6 })
  assert.deepEqual(saved, {
    ...DEFAULT_UNIT_SETTINGS,
    unitFullName: '青禾县第二中学',
    largeMedicalMonthlyRate: 6,
    schoolHireUnitName: '青禾县第一中学',
  })
  assert.deepEqual(readUnitSettings(db), saved)
})

test('business data fixes who the unit is, not whom it pays', () => {
  const form = { ...DEFAULT_UNIT_SETTINGS, unitFullName: '青禾县第一中学' }
  saveUnitSettings(db, form)
  db.exec(`
    INSERT INTO 在职工资 (姓名) VALUES ('林一'), ('周二');
    INSERT INTO 新房补 (姓名) VALUES ('林一')`)
  // Only tables with rows are listed, and 2 and 1 add up to 3.
  assert.deepEqual(getUnitSettingsLockState(db), {
    locked: true,
    rowCount: 3,
    tables: [
      { name: '在职工资', rows: 2 },
      { name: '新房补', rows: 1 },
    ],
  })

  // The flag is sent as false where the stored types may lack it; that must not count as a change
  // of identity.
  const salaryExportSaltypes = form.salaryExportSaltypes.map((type) => ({
    ...type,
    onlyFirstBatch: false,
  }))
  const edited = { ...form, salaryExportSaltypes, socialPayeeAccount: '95001', unitShort: '一中' }
  saveUnitSettings(db, edited)
  // Only the payee account was taken over. The short name was neither refused nor stored, and the
  // salary types stay as they were.
  assert.deepEqual(readUnitSettings(db), { ...form, socialPayeeAccount: '95001' })

  // The name is part of the identity, so the save throws before anything is written.
  assert.throws(() => saveUnitSettings(db, { ...form, unitFullName: '青禾县第二中学' }), {
    message: '系统已有业务数据（在职工资、新房补），只能修改预算项目编码和五险/个税/公积金缴存账户',
  })
  assert.equal(readUnitSettings(db).unitFullName, '青禾县第一中学')
})

test('a save loses nothing that a later version on the paired PC has stored', () => {
  const stored = { ...DEFAULT_UNIT_SETTINGS, unionPayeeName: '青禾县教育工会' }
  setSetting(db, 'unit', JSON.stringify(stored))
  // The row locks the unit, and a locked save starts from what is stored and replaces only the
  // editable members. That is why the extra payee name survives.
  db.exec(`INSERT INTO 在职工资 (姓名) VALUES ('林一')`)
  saveUnitSettings(db, { ...DEFAULT_UNIT_SETTINGS, budgetActiveCode: '3301' })
  assert.deepEqual(JSON.parse(getSetting(db, 'unit')), { ...stored, budgetActiveCode: '3301' })
})

test('the school directory fills a new unit with what the installation has supplied', () => {
  // No directory has been supplied yet, so seeding adds nothing.
  seedSchoolDirectory(db)
  assert.deepEqual(business.table('SELECT * FROM 学校对照表'), [], 'no invented school is shipped')

  const school = { unitName: '青禾县城关小学', budgetCode: '001101', stage: '小学' }
  const supply = (payees: object) =>
    writeFileSync(
      path.join(business.shell.folders.resources, 'school-directory.json'),
      JSON.stringify({ schools: [{ ...school, functionCode: '2050202' }], payees }),
    )
  // An empty payee name counts as not supplied and must not appear in the result.
  supply({ housing: { name: '' } })
  seedSchoolDirectory(db)
  // The second call finds a row and leaves the table alone, so the count stays 1.
  seedSchoolDirectory(db)
  assert.deepEqual(business.table('SELECT COUNT(*) FROM 学校对照表'), [[1]])
  const unit = {
    unitFullName: '青禾县城关小学',
    unitImportCode: '001101',
    schoolLevel: '小学教育',
    functionCode: '2050202',
  }
  // The code is trimmed and padded to six digits: 1101 becomes 001101.
  assert.deepEqual(resolveSchoolUnitSettings(db, ' 1101 '), unit)
  // An empty code is not looked up, 999999 has no school, and 1101a is not padded because it is
  // not all digits.
  for (const code of ['', '999999', '1101a'])
    assert.equal(resolveSchoolUnitSettings(db, code), undefined)

  // The new payees are read from the file at the next lookup, but the school row is already
  // seeded, so its agreement number has to be set by SQL. The banks stay out because nobody
  // supplied them.
  supply({ withholding: { name: '代扣专户' }, housing: { account: '9502' } })
  db.exec(`UPDATE 学校对照表 SET 协议号 = '9501'`)
  assert.deepEqual(resolveSchoolUnitSettings(db, '001101'), {
    ...unit,
    socialPayeeName: '代扣专户',
    socialPayeeAccount: '9501',
    taxPayeeSameAsSocial: true,
    taxPayeeName: '代扣专户',
    taxPayeeAccount: '9501',
    housingPayeeAccount: '9502',
  })
})

test('payroll settings take only what they know', () => {
  // The cases build on each other: the empty one keeps what the first has stored. 12.345 is
  // rounded to 12.35, while an unknown mode or tax field falls back to its default and a negative
  // or non-numeric allowance becomes 0.
  const cases: [given: object, mode: string, allowance: number][] = [
    [{ dataSourceMode: 'integrated', remoteTownshipAllowance: 12.345 }, 'integrated', 12.35],
    [{}, 'integrated', 12.35],
    [{ dataSourceMode: 'other', remoteTownshipAllowance: -3 }, 'salary-workbook', 0],
    [{ taxField: '其他一', remoteTownshipAllowance: 'x' }, 'salary-workbook', 0],
  ]
  for (const [given, dataSourceMode, remoteTownshipAllowance] of cases) {
    const expected = { taxField: '补扣工资', dataSourceMode, remoteTownshipAllowance }
    assert.deepEqual(saveMonthlyPayrollSettings(db, given), expected)
    assert.deepEqual(readMonthlyPayrollSettings(db), expected)
  }
})

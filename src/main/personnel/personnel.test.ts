import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { inventSchool, storeSchool } from '../../../tests/support/school.ts'
import { dateForm } from '../../shared/personnel/comparison.ts'
import { flattenHrSyncDiffs, type HrSyncDiff } from '../../shared/personnel/hr-sync.ts'
import { insertRow, type Row } from '../app/database/index.ts'
import { applyConsistencyAudit, runConsistencyAudit } from './audit.ts'
import {
  applyHrMasterSyncFromSalary,
  applyTeacherDetailMasterSync,
  applyTownshipMasterSync,
  previewHrMasterSyncFromSalary,
  previewTeacherDetailMasterSync,
  previewTownshipMasterSync,
} from './master-sync.ts'
import { fillTownshipIdCardsByHrName } from './township-id-cards.ts'

const business = await openBusiness()
const { db, table } = business
const school = inventSchool()
const [{ idCard, name }, retired] = school.people
after(() => business.close())
beforeEach(() => {
  db.exec('DELETE FROM 乡镇补贴; DELETE FROM 在编教职工基本信息; DELETE FROM 教职工学历')
  storeSchool(db, school)
})

const add = (worksheet: string, row: Row) => insertRow(db, worksheet, row)
const told = (diffs: HrSyncDiff[]) =>
  flattenHrSyncDiffs(diffs).map((it) => `${it.fieldName} ${it.currentValue}>${it.nextValue}`)

test('在职工资 fills 人事信息 through the lookups, but not from its second batch', () => {
  db.exec(`DELETE FROM 人事信息; UPDATE 在职工资 SET 工资批次编码 = '2', 岗位工资 = '2,380'`)
  assert.equal(previewHrMasterSyncFromSalary(db).updatableRows, 0)

  db.exec(`UPDATE 在职工资 SET 工资批次编码 = '001'`)
  add('在职工资', { 证件号码: idCard, 工资批次编码: '003', 薪级工资: 1565 })
  const changes = flattenHrSyncDiffs(previewHrMasterSyncFromSalary(db).diffs)
  assert.deepEqual(applyHrMasterSyncFromSalary(db, changes), {
    insertedRows: 1,
    updatedRows: 0,
    affectedRows: 1,
  })
  assert.deepEqual(table('SELECT 姓名, 单位名称, 职称, 职级, 薪级, 人员状态 FROM 人事信息'), [
    [name, '澄阜县实验小学', '一级教师', '专技十级', '16', '在职'],
  ])
  assert.deepEqual(previewHrMasterSyncFromSalary(db).diffs, [])
})

test('only what was confirmed, and is still so, is written', () => {
  db.exec('UPDATE 在职工资 SET 岗位工资 = 2380')
  const [title, level] = flattenHrSyncDiffs(previewHrMasterSyncFromSalary(db).diffs)
  const stale = [
    [title, title],
    [{ ...title, nextValue: '校长' }],
    [{ ...title, masterRecordId: 0 }],
    [level, null],
  ]
  for (const confirmed of stale)
    assert.throws(() => applyHrMasterSyncFromSalary(db, confirmed as never), /已变化，本次未写入/)
  assert.throws(() => applyHrMasterSyncFromSalary(db, undefined as never), /缺少人事同步预览/)

  applyHrMasterSyncFromSalary(db, [level])
  assert.deepEqual(told(previewHrMasterSyncFromSalary(db).diffs), ['职称 二级教师>一级教师'])
  db.exec('UPDATE 在职工资 SET 岗位工资 = 3150')
  assert.throws(() => applyHrMasterSyncFromSalary(db, [title]), /已变化，本次未写入/)
})

test('the staff register adds and replaces, and never clears', () => {
  add('在编教职工基本信息', { 身份证号码: idCard, 民族: '汉', 出生日期: '1990/1/1', 籍贯: '澄阜' })
  add('在编教职工基本信息', { 身份证号码: '999999640102001', 姓名: '新人' })
  add('教职工学历', { 教职工身份证号: idCard, 学历类别: '最高学历', 学历: '硕士' })
  const { diffs } = previewTeacherDetailMasterSync(db)
  assert.deepEqual(told(diffs), [
    '籍贯 >澄阜',
    '最高学历 本科>硕士',
    '姓名 >新人',
    '出生日期 >19640102',
  ])
  applyTeacherDetailMasterSync(db, flattenHrSyncDiffs(diffs))
  assert.deepEqual(table(`SELECT 人员状态 FROM 人事信息 WHERE 姓名 = '新人'`), [['调出']])
})

test('a year and month is never read as a day', () => {
  assert.deepEqual(
    [
      '1990.12',
      '1990.05',
      '199005',
      '1990年5月',
      '199035',
      '19901205',
      '1990/1/2 00:00:00',
      '不 详',
    ].map(dateForm),
    ['1990-12', '1990-05', '1990-05', '1990-05', '1990-03-05', '1990-12-05', '1990-01-02', '不详'],
  )
})

test('township rows get a number that is unique and free, then give their years', () => {
  add('人事信息', { 姓名: retired.name, 身份证号码: '999999640102001' })
  add('人事信息', { 姓名: '同名', 身份证号码: '999999640102002' })
  for (const 姓名 of [name, retired.name, '同名', '同 名', '无此人', ''])
    add('乡镇补贴', { 姓名, 工龄: 30 })
  const { updatedRows, issues } = fillTownshipIdCardsByHrName(db)
  assert.deepEqual(
    [updatedRows, ...issues.map(({ reason }) => reason)],
    [1, 'duplicate', 'duplicate', 'duplicate', 'not-found'],
  )

  const { diffs } = previewTownshipMasterSync(db)
  assert.deepEqual(told(diffs), ['工龄 12>30'])
  assert.equal(applyTownshipMasterSync(db, flattenHrSyncDiffs(diffs)).updatedRows, 1)
  assert.deepEqual(previewTownshipMasterSync(db).diffs, [])
})

test('the audit lists what differs among those in service, and settles it either way', () => {
  add('乡镇补贴', {
    姓名: name,
    身份证号: idCard,
    单位: '实小',
    工龄: '12.0',
    工作时间: '2013.8.15',
    人员状态: '在岗',
  })
  add('乡镇补贴', { 姓名: '别名', 身份证号: retired.idCard })
  add('在职工资', { 姓名: '新人', 证件号码: '999999640102001' })
  const { issues, checkedPeople, comparedCells, missingMasterRows } = runConsistencyAudit(db)
  assert.deepEqual([checkedPeople, comparedCells, missingMasterRows], [1, 7, 1])
  assert.deepEqual(
    issues.map(({ fieldLabel }) => fieldLabel),
    ['人事信息缺失', '单位'],
  )

  assert.deepEqual(applyConsistencyAudit(db, 'source-to-master', issues).messages, [
    '来源值更新人事信息：更新 1 项，跳过 1 项',
  ])
  assert.throws(() => applyConsistencyAudit(db, 'source-to-master', issues), /本批未写入/)

  add('monthly_payroll_runs', { year: 2025, month: 3, unit_full_name: '澄阜县实验小学' })
  applyConsistencyAudit(db, 'master-to-source', runConsistencyAudit(db).issues)
  assert.deepEqual(table(`SELECT 单位名称 FROM 在职工资 WHERE 姓名 <> '新人'`), [['实小']])
  assert.deepEqual(table('SELECT is_outdated FROM monthly_payroll_runs'), [[1]])
})

test('a confirmed empty value leaves an empty cell, as an import or an edit does', () => {
  add('乡镇补贴', { 姓名: name, 身份证号: idCard })
  const years = runConsistencyAudit(db).issues.filter(({ fieldLabel }) => fieldLabel === '工龄')
  applyConsistencyAudit(db, 'source-to-master', years)
  assert.deepEqual(table(`SELECT 工龄 FROM 人事信息 WHERE 身份证号码 = '${idCard}'`), [[null]])
})

/*
 * Checks which changes are reported as needing correction by hand, comparing last month's sealed
 * tables or the uploads with the current ones. Both sides are built from the same short
 * description of tables: sealedOf turns it into history records, cacheOf into current rows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ID_CARDS, rowOf, type Someone, tableOf } from '../../../../tests/support/salary-tables.ts'
import { type HistorySalaryRecordInput, LOCAL_SALARY_TYPE_IDS } from '../history/history.ts'
import type { SalaryRow } from '../tables/salary-people.ts'
import { listUnsentChanges } from './unsent-changes.ts'

type Tables = Partial<Record<keyof typeof LOCAL_SALARY_TYPE_IDS, Partial<SalaryRow>[]>>

const LEFT = '以下工资已从工资表中删去，没有导入文件能让一体化停发，请到一体化处理：'

const sealedOf = (tables: Tables) =>
  Object.entries(tables).flatMap(([name, rows]) =>
    rows.map(
      (values): HistorySalaryRecordInput => ({
        year: 2025,
        month: 2,
        salaryTypeId: LOCAL_SALARY_TYPE_IDS[name as keyof Tables],
        salaryCategory: name,
        // What a row without a batch is sealed under.
        batchId: '1',
        batchName: '',
        unitCode: '',
        unitName: '',
        name: `${values.姓名}`,
        idCard: `${values.证件号码}`,
        values,
        rawValues: {},
      }),
    ),
  )
const cacheOf = (tables: Tables) =>
  new Map(Object.entries(tables).map(([name, rows]) => [name, tableOf(name, rows).rows]))

/**
 * The subsidy is what remains of the total after back pay, so the row adds up: 850 with 50 back
 * pay has 800 of subsidy.
 */
const other = (name: Someone, 实发合计: number, 补发工资 = 0) =>
  rowOf(name, '001', { 住房补贴: 实发合计 - 补发工资, 补发工资, 实发合计 })
const february: Tables = {
  在职工资: [
    rowOf('甲', '', { 岗位工资: 3000, 公积金: 300, 补扣工资: 50 }),
    rowOf('乙', '001', { 岗位工资: 2000 }),
    rowOf('乙', '002', { 交通费: 300 }),
    rowOf('丙', '002'),
  ],
  退休工资: [rowOf('丙', '001', { 住房补贴: 200, 其他一: 20 })],
  其他工资: [other('丁', 850, 50)],
}

test('whoever left the tables, and changes without a file, are named with their amounts', () => {
  const sealed = sealedOf(february)
  assert.deepEqual(
    listUnsentChanges(cacheOf({ ...february, 其他工资: [other('丁', 800)] }), sealed, []),
    [],
  )
  // The stated total of 800 differs from the row's sum of 850, so no back pay is taken off and it
  // equals the lasting 800 of February.
  const byWorkbook = { ...other('丁', 850, 50), 实发合计: 800 }
  assert.deepEqual(
    listUnsentChanges(cacheOf({ ...february, 其他工资: [byWorkbook] }), sealed, []),
    [],
  )
  const april: Tables = {
    在职工资: [rowOf('乙', '001', { 岗位工资: 2100 })],
    退休工资: [rowOf('丙', '001', { 住房补贴: 300, 其他一: 600 })],
    其他工资: [other('甲', 900), other('乙', 1060, 160)],
  }
  // 甲 gets 3,000 less 300, without the one-off deduction of 50. 丙 had no pay in the active table
  // and is not named there. 乙 has 1,060 less 160 back pay, hence the shared line with 甲.
  assert.deepEqual(listUnsentChanges(cacheOf(april), sealed, []), [
    `${LEFT}\n· 甲 在职工资每月 2,700.00\n· 乙 在职工资 002 批次每月 300.00`,
    '以下变动没有导入文件可以带去一体化，请到一体化核对更正：\n· 丁 实发合计 800.00→0.00\n· 甲、乙 实发合计 0.00→900.00\n· 乙 补发工资 160.00（只发本月一次）\n· 丙 其他一 20.00→600.00',
  ])
})

test('without a seal only who was uploaded and then removed is missed, and back pay named', () => {
  const upload = {
    kind: 'salary' as const,
    idCard: ID_CARDS.丁,
    name: '丁',
    batchCode: '001',
    amounts: { 岗位工资: 1000 },
    isCertain: true,
    at: '',
  }
  // A second batch of the same person: 1,000 and 300 are reported as one sum.
  const allowance = { ...upload, batchCode: '002', amounts: { 交通费: 300 } }
  assert.deepEqual(listUnsentChanges(cacheOf(february), null, [upload, allowance]), [
    `${LEFT}\n· 丁 在职工资每月 1,300.00`,
    '以下变动没有导入文件可以带去一体化，请到一体化核对更正：\n· 丁 补发工资 50.00（只发本月一次）',
  ])
})

/*
 * Checks which people the two describing functions name and with what amounts. Both judge a person
 * by the sums over all batches, so the tables spread people over 001 and 002 to tell that apart
 * from a judgement row by row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rowOf, tableOf } from '../../../../tests/support/salary-tables.ts'
import { describeNegativePay, describeWagesOfRetirees } from './pay-faults.ts'
import { listSalaryTablePeople } from './salary-people.ts'

test('who has retired is named for wages, not for back pay alone, whatever the retired get', () => {
  const active = tableOf('在职工资', [
    rowOf('甲', '001', { 应发工资: 3900, 补发工资: 900, 实发合计: 3500 }),
    rowOf('乙', '001', { 应发工资: 900, 补发工资: 900, 实发合计: 870 }),
    rowOf('乙', '002'),
    rowOf('丙', '001', { 应发工资: 900, 补发工资: 900, 实发合计: 900 }),
    rowOf('丙', '002', { 应发工资: 300, 实发合计: 300 }),
    rowOf('丁', '001', { 应发工资: 3000, 实发合计: 3000 }),
  ])
  const retired = tableOf('退休工资', [
    rowOf('甲', '001'),
    rowOf('乙', '001', { 实发合计: 200 }),
    rowOf('丙', '001', { 实发合计: 200 }),
  ])
  // 乙 is left out because 900 gross is all back pay; 丙 is named because batch 002 lifts the gross
  // to 1200.
  assert.match(
    describeWagesOfRetirees(active, retired, false).join(),
    /^既在职又退休：甲（「在职工资」3,500.00 元，「退休工资」0.00 元）、丙（「在职工资」1,200.00 元，「退休工资」200.00 元）。/,
  )
})

test('who owes more than is earned is named, by all batches together', () => {
  const active = tableOf('在职工资', [
    rowOf('甲', '001', { 实发合计: -1500 }),
    rowOf('甲', '002', { 实发合计: 491.32 }),
    rowOf('乙', '001', { 实发合计: -700 }),
    rowOf('乙', '002', { 实发合计: 700 }),
    rowOf('丙', '001', { 实发合计: 2800 }),
    rowOf('丙', '002', { 实发合计: -1500 }),
  ])
  // -1500 + 491.32 = -1008.68; 乙 comes to exactly 0 and is not named.
  assert.match(
    describeNegativePay(listSalaryTablePeople(active), false).join(),
    /^本月实发合计为负数：甲（-1,008.68 元）。/,
  )
})

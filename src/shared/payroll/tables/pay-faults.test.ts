import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rowOf, tableOf } from '../../../../tests/support/salary-tables.ts'
import { describeWagesOfRetirees } from './pay-faults.ts'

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
  assert.match(
    describeWagesOfRetirees(active, retired, false).join(),
    /^既在职又退休：甲（「在职工资」3,500.00 元，「退休工资」0.00 元）、丙（「在职工资」1,200.00 元，「退休工资」200.00 元）。/,
  )
})

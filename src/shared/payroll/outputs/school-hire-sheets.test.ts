/*
 * Checks how school-hired vouchers are merged into the regular sheets: their order, the blanks for
 * missing columns, and the refusal of a report whose number 2 is taken.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mergeSchoolHireIntoRegularSheets } from './school-hire-sheets.ts'

const bundle = {
  reimbursement: { name: '报销凭证', columns: ['附件页数', '项目'], rows: [[2, '校聘工资']] },
  accounting: { name: '凭证', columns: ['凭证号'], rows: [['2']] },
}

test('the school-hired vouchers stand between salary and insurance', () => {
  const regular = [
    { name: '报销凭证', columns: ['项目'], rows: [['五险一金'], ['工资']] },
    { name: '凭证', columns: ['凭证号'], rows: [['1'], ['3']] },
  ]
  const [vouchers, accounting] = mergeSchoolHireIntoRegularSheets(regular, bundle)
  assert.deepEqual(vouchers.rows, [
    ['工资', ''],
    ['校聘工资', 2],
    ['五险一金', ''],
  ])
  assert.deepEqual(accounting.rows.flat(), ['1', '2', '3'])
  // The merge must work on copies, so the input still has its two rows.
  assert.equal(regular[0].rows.length, 2)
})

test('a report whose voucher 2 is the insurance is not merged', () => {
  // The number is numeric here but text in the bundle; both must count as taken.
  const regular = [{ name: '凭证', columns: ['凭证号'], rows: [[2]] }]
  assert.throws(() => mergeSchoolHireIntoRegularSheets(regular, bundle), /仍为旧编号/)
})

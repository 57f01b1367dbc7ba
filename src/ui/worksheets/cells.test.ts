/*
 * Checks how worksheet values read in a cell and how wide a column becomes. Amounts get two
 * decimals, while counts, codes, text and blanks keep their own form.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { WorksheetValue } from '../../shared/worksheets/worksheets.ts'
import { cellText, columnWidth } from './cells.ts'

/**
 * 2.135 is held slightly below its decimal value, so toFixed alone would give 2.13; the case
 * demands 2.14. 业务年度 and 乡镇工作年限 are numbers too, yet take no added decimals.
 */
const texts: [name: string, controlType: number, value: WorksheetValue, text: string][] = [
  ['岗位工资', 6, 2340, '2340.00'],
  ['岗位工资', 31, 2.135, '2.14'],
  ['岗位工资', 6, 0, '0.00'],
  ['岗位工资', 6, '待核', '待核'],
  ['教（工）龄补贴', 6, 30, '30.00'],
  ['业务年度', 6, 2025, '2025'],
  ['乡镇工作年限', 6, 12.5, '12.5'],
  ['工资批次编码', 2, '001', '001'],
  ['备注', 2, null, ''],
]
for (const [name, controlType, value, text] of texts)
  test(`${name} ${value} is shown as “${text}”`, () =>
    assert.equal(cellText({ fieldId: 'f', name, controlType }, value), text))

test('a column shows identity numbers whole and cuts only long remarks', () => {
  const column = { fieldId: 'f', name: '证件', columnName: '证件' }
  // The heading 证件 alone needs 2 × 13 + 38 = 64 pixels, which is also the narrowest width, so 三
  // yields 64.
  const width = (value: string) => columnWidth(column, [{ 证件: value }])
  // A digit takes up to 7.3 pixels, the cell's own space 16.
  assert.ok(width('11010119900101001X') >= 18 * 7.3 + 16)
  assert.ok(width('三') < 100)
  // 100 and 50 characters both exceed the limit and end at the same widest width of 280.
  assert.equal(width('三月起调整'.repeat(20)), width('三月起调整'.repeat(10)))
})

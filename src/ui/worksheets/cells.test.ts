import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { WorksheetValue } from '../../shared/worksheets/worksheets.ts'
import { cellText, columnWidth, readNumber } from './cells.ts'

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

const typed: [text: string, number: number | null | undefined][] = [
  ['1,234.567', 1234.57],
  ['１２３．５', 123.5],
  ['12。5', 12.5],
  [' -8 ', -8],
  ['.5', 0.5],
  ['', null],
  ['12a', undefined],
  ['1e5', undefined],
  ['1.2.3', undefined],
  ['1.000,50', undefined],
  ['100,50', undefined],
  ['100,5000', undefined],
  ['1，234，567', 1234567],
]
for (const [text, number] of typed)
  test(`“${text}” typed as an amount`, () => assert.equal(readNumber(text), number))

test('a column shows identity numbers whole and cuts only long remarks', () => {
  const column = { fieldId: 'f', name: '证件', columnName: '证件' }
  const width = (value: string) => columnWidth(column, [{ 证件: value }])
  // A digit takes up to 7.3 pixels, the cell's own space 16.
  assert.ok(width('11010119900101001X') >= 18 * 7.3 + 16)
  assert.ok(width('三') < 100)
  assert.equal(width('三月起调整'.repeat(20)), width('三月起调整'.repeat(10)))
})

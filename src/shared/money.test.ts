import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  formatMoneyZh,
  parseNumberLoose,
  parseNumberOrKeepText,
  readTypedAmount,
  roundMoney,
  roundTogether,
} from './money.ts'

const roundings: [amount: number, rounded: number][] = [
  [1.005, 1.01],
  [2.135, 2.14],
  [2.675, 2.68],
  [35.855, 35.86],
  [1234.005, 1234.01],
  [98765432.125, 98765432.13],
  [0.1 + 0.2 + 0.005, 0.31],
  [2.1349, 2.13],
  [-0.025, -0.02],
  [-2.135, -2.13],
  [-0.004, 0],
]
for (const [amount, rounded] of roundings)
  test(`${amount} rounds to ${rounded}`, () => assert.equal(roundMoney(amount), rounded))

const typedAmounts: [typed: unknown, loose: number, orText: number | string][] = [
  [' 1,000.50 ', 1000.5, 1000.5],
  [-3, -3, -3],
  [Number.NaN, 0, 0],
  [null, 0, ''],
  ['  ', 0, ''],
  ['1e3', 1000, '1e3'],
  [' 待定,补 ', 0, '待定,补'],
]
for (const [typed, loose, orText] of typedAmounts)
  test(`an amount typed as ${JSON.stringify(typed)}`, () => {
    assert.equal(parseNumberLoose(typed), loose)
    assert.equal(parseNumberOrKeepText(typed), orText)
  })

const typedIntoBoxes: [text: string, number: number | null | undefined][] = [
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
for (const [text, number] of typedIntoBoxes)
  test(`“${text}” typed into an amount's box`, () => assert.equal(readTypedAmount(text), number))

test('amounts are rounded so that they keep adding up, unless they never did', () => {
  const cases: [amounts: number[], total: number, together: number[]][] = [
    [[76.253, 30.124, 10.124], 116.501, [76.25, 30.13, 10.12]],
    [[0.005, 0.005, 2], 2.01, [0, 0.01, 2]],
    [[10.1, 20.2], 30.31, [10.1, 20.2]],
    [[10.004, 20.2], 31, [10, 20.2]],
  ]
  for (const [amounts, total, together] of cases)
    assert.deepEqual(roundTogether(amounts, total), together)
})

test('amounts are shown grouped and with two decimals', () => {
  assert.equal(formatMoneyZh(1234.5), '1,234.50')
  assert.equal(formatMoneyZh(35.855), '35.86')
})

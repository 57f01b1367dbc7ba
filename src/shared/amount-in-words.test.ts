/*
 * Checks both ways of writing an amount in capital numerals, each against its own table with one
 * test for each entry.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { amountInChineseCapitals, amountInWords } from './amount-in-words.ts'

/**
 * Here 107000 has 零 before 柒仟, because any zero digit before a nonzero one is spoken. 0.999 is
 * rounded to whole cents first and becomes one yuan.
 */
const cases: [amount: number, words: string][] = [
  [0, '零元整'],
  [3545, '叁仟伍佰肆拾伍元整'],
  [1234.56, '壹仟贰佰叁拾肆元伍角陆分'],
  [1010, '壹仟零壹拾元整'],
  [100005, '壹拾万零伍元整'],
  [10500, '壹万零伍佰元整'],
  [107000, '壹拾万零柒仟元整'],
  [110000, '壹拾壹万元整'],
  [1000500, '壹佰万零伍佰元整'],
  [100010000, '壹亿零壹万元整'],
  [100001000, '壹亿零壹仟元整'],
  [0.05, '零元零伍分'],
  [20.07, '贰拾元零柒分'],
  [1000.5, '壹仟元伍角'],
  [-5, '负伍元整'],
  [0.999, '壹元整'],
]
for (const [amount, words] of cases)
  test(`${amount} in words`, () => assert.equal(amountInWords(amount), words))

/**
 * Here 107000 has no 零, as 7000 fills the thousands place of its group. -0.001 rounds to no cents
 * and so loses its sign.
 */
const capitals: [amount: number, words: string][] = [
  [Number.NaN, '零元整'],
  [-0.001, '零元整'],
  [0.05, '零元零伍分'],
  [-5.2, '负伍元贰角整'],
  [1010, '壹仟零壹拾元整'],
  [20500, '贰万零伍佰元整'],
  [107000, '壹拾万柒仟元整'],
  [1005000.03, '壹佰万伍仟元零叁分'],
  [100001000, '壹亿零壹仟元整'],
  [100010000, '壹亿零壹万元整'],
  [110000000, '壹亿壹仟万元整'],
]
for (const [amount, words] of capitals)
  test(`${amount} on a payment line`, () => assert.equal(amountInChineseCapitals(amount), words))

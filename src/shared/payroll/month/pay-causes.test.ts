/*
 * Checks the wording chosen when net pay in the workbook and in the stored table disagree. Small
 * invented workbooks go straight into the explaining functions, and each expected pattern belongs
 * to one branch of them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ID_CARDS, type Someone, workbookPerson } from '../../../../tests/support/salary-tables.ts'
import type { ParsedSalaryWorkbook } from '../sources/sources.ts'
import { whosePayDiffers, whyActualPayDiffers } from './pay-causes.ts'

test('net pay differs by a person, or only by what formulas leave unrounded', () => {
  const inTable = (['甲', '乙'] as const).map((name: Someone) => ({
    name,
    idCard: ID_CARDS[name],
    values: { 实发合计: 4385 },
  }))
  const reasonOf = (total: number, ofSecond?: number) =>
    whyActualPayDiffers(
      {
        active: { 实发工资合计: total },
        activePeople: [
          workbookPerson('甲', { 实发合计: 4385 }),
          ...(ofSecond ? [workbookPerson('乙', { 实发合计: ofSecond })] : []),
        ],
      } as unknown as ParsedSalaryWorkbook,
      inTable,
      String,
    )
  // The table adds up to 8770. The excess of 0.12 stays within 0.08 for each of two people, and 乙
  // alone is only 0.01 off, so nobody is named.
  assert.match(reasonOf(8770.12, 4385.01) ?? '', /ROUND\(…, 2\)/)
  assert.match(reasonOf(8760, 4375) ?? '', /^乙 .*4,375.00.*4,385.00$/)
  // Without a second amount 乙 is not in the workbook at all, which is reported before any amounts
  // are compared.
  assert.match(reasonOf(4385) ?? '', /没有 乙，.*4,385.00。.*点“退休”/)
  assert.equal(reasonOf(8770, 4385), undefined)
})

test('all whose tax of last month still stands in the workbook are named at once', () => {
  const names = ['甲', '乙', '丙'] as const
  // The gaps to 4385 are 33, 25 and 0, each equal to that person's tax, so 丙 is not named.
  const pays = [4352, 4360, 4385]
  const activePeople = names.map((name, at) =>
    workbookPerson(name, { 实发合计: pays[at], 当月个人所得税: 4385 - pays[at] }),
  )
  const inTable = names.map((name) => ({
    name,
    idCard: ID_CARDS[name],
    values: { 实发合计: 4385 },
  }))
  const workbook = { active: {}, activePeople } as unknown as ParsedSalaryWorkbook
  assert.match(
    whosePayDiffers(workbook, inTable, String) ?? '',
    /^个税文件中没有 甲（33.00 元）、乙（25.00 元），工资表的个税列里却有/,
  )
})

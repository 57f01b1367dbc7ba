/*
 * Checks when changing one amount of a stored person makes the editor ask about the net pay. Each
 * case opens a draft, changes the amount found by its label, and compares the answer of
 * `isNetPayLeftBehind`, which looks at the gap between earnings and the amount after insurance.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { blankLedgerRow, TEMPORARY_AMOUNT_FIELDS } from '../../shared/temp-payroll/fields.ts'
import type { TemporaryRowContent } from '../../shared/temp-payroll/row.ts'
import { beginDraft, changeEditorAmount, isNetPayLeftBehind } from './person-draft.ts'

const blank = blankLedgerRow(1)
const stored: TemporaryRowContent = {
  ...blank,
  earnings: { ...blank.earnings, basicSalary: 3000 },
  preTaxNetPay: 3000,
  netHousingIncluded: true,
}
const insured = { 'pension-enterprise': 400, housing: 200 }
/**
 * Its gap is 3000 − 2400 = 600, the insurance. A raise to 3100 sets the amount to 3100 too, so the
 * gap drops to 0 and the question is due.
 */
const imported = {
  ...stored,
  personalInsurance: { ...blank.personalInsurance, ...insured },
  preTaxNetPay: 2400,
}

const cases: [string, TemporaryRowContent, label: string, amount: number, isAsked: boolean][] = [
  ['an earning that it does not follow', stored, '补发工资', 500, true],
  ['a raise that it follows', stored, '基本工资', 3100, false],
  ['a raise that takes the insurance back in', imported, '基本工资', 3100, true],
  ['a changed deduction', imported, '个税', 10, false],
  [
    'an empty amount',
    { ...stored, preTaxNetPay: null, netHousingIncluded: null },
    '基本工资',
    3100,
    false,
  ],
  [
    'an empty amount that a raise fills',
    { ...imported, preTaxNetPay: null },
    '基本工资',
    3100,
    true,
  ],
]
for (const [name, row, label, amount, isAsked] of cases)
  test(`a stored person's net pay is ${isAsked ? '' : 'not '}asked about after ${name}`, () => {
    const draft = beginDraft(row, '2025-01', false)
    const field = TEMPORARY_AMOUNT_FIELDS.find((one) => one.label === label)
    assert.ok(field)
    changeEditorAmount(draft.person, field, amount)
    assert.equal(isNetPayLeftBehind(draft), isAsked)
  })

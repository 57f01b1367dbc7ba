/*
 * Runs the insurance check end to end for one temporary person, varying only the large-medical
 * rate and the declared lines. The person has basic medical amounts but none for large medical, so
 * the report has to derive those from rate and headcount. Each case joins the blockers into one
 * text and matches it against a pattern, which also decides whether the check should pass.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SocialDeclarationRow } from '../payroll/split/declaration.ts'
import { buildInsuranceBasis, missingTax } from '../payroll/split/insurance-basis.ts'
import { blankLedgerRow } from './fields.ts'
import { buildReconciliationReport } from './reconciliation.ts'
import { stampTemporaryAmountSources } from './sources.ts'

const period = '2024-02'
/** Insured for medical care only, and from before the ledger had large-medical amounts. */
const person = { ...blankLedgerRow(1), name: '王五' }
person.personalInsurance['medical-basic'] = 70
person.employerInsurance['medical-basic'] = 280
const declaration = Object.entries({
  '职工基本医疗保险(个人缴纳)': 70,
  '职工基本医疗保险(单位缴纳)': 280,
  '职工大额医疗互助保险(个人缴纳)': 5,
  '职工大额医疗互助保险(单位缴纳)': 5,
}).map(([itemName, amount], index) => {
  const months = { periodStart: period, periodEnd: period }
  const texts = { itemName, projectName: '', unitCode: '', chargeType: '正常应缴' }
  return { ...months, ...texts, rowIndex: index + 2, headcount: 1, amount } as SocialDeclarationRow
})

/**
 * The extra 2024-04 line is dropped before anything is summed, while the one spanning 2024-01 to
 * 2024-02 is kept and must give the first message.
 */
const cases: [name: string, rate: number, lines: SocialDeclarationRow[], blocker: RegExp][] = [
  ['the derived amount explains the declaration', 5, declaration, /^$/],
  ['another rate', 4, declaration, /每人每月 4 元，而申报文件反算出 5 元/],
  ['no rate', 0, declaration, /是 0，无法推算/],
  [
    'a line of a later month',
    5,
    [...declaration, { ...declaration[0], periodStart: '2024-04', periodEnd: '2024-04' }],
    /^$/,
  ],
  [
    'a line of several months',
    5,
    [...declaration, { ...declaration[0], rowIndex: 9, periodStart: '2024-01' }],
    /^社保申报第9行期间不明确或跨期/,
  ],
]
for (const [name, largeMedicalRate, lines, blocker] of cases)
  test(`insurance check: ${name}`, () => {
    const { passed, blockers } = buildReconciliationReport({
      period,
      importVersion: 1,
      rows: stampTemporaryAmountSources([person], 'imported', []),
      declaration: lines,
      basis: buildInsuranceBasis([], 'current-tables', missingTax('')),
      largeMedicalRate,
    })
    assert.match(blockers.join('；'), blocker)
    // Among these patterns only /^$/ matches an empty text, so passed is expected to be true just
    // for the cases without blockers.
    assert.equal(passed, blocker.test(''))
  })

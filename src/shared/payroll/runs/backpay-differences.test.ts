/*
 * Compares back pay already uploaded with what the sheets now say, and expects one line for each
 * person who differs. Rows are made by the same builders that fill the real sheets, and uploads
 * are matched to them by row key. The outcome depends on the whole file: once one of its rows is
 * uploaded, the others are held back and named too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ID_CARDS, type Someone } from '../../../../tests/support/salary-tables.ts'
import {
  addBackpayAmount,
  type BackpayAmountKind,
  buildBackpayRowKey,
  buildBackpaySheet,
  buildRetiredBackpaySheet,
  newBackpayRow,
} from '../outputs/backpay.ts'
import type { ReportRow } from '../outputs/report.ts'
import { listBackpayDifferences } from './backpay-differences.ts'

const row = (name: Someone, amounts: Partial<Record<BackpayAmountKind, number>>) => {
  const cells = newBackpayRow(ID_CARDS[name], name, 2025, 3)
  for (const [kind, amount] of Object.entries(amounts))
    addBackpayAmount(cells, kind as BackpayAmountKind, amount)
  return cells
}
/**
 * Deductions are negative in the row but positive in the message, so this reads as a tax of
 * 112.48.
 */
const taxOf甲 = row('甲', { taxDeduction: -112.48 })
const 乙 = row('乙', { basicIncrease: 5000 })

const cases: [what: string, uploaded: ReportRow[], now: ReportRow[], differences: string[]][] = [
  ['an unchanged month', [taxOf甲, 乙], [taxOf甲, 乙], []],
  ['a file that still goes up', [], [taxOf甲, 乙], []],
  [
    'a newcomer beside a taxpayer',
    [taxOf甲],
    [taxOf甲, 乙],
    ['乙 补发工资应为 5,000.00、已上传 0.00'],
  ],
  [
    'an amount lowered and a late tax',
    [taxOf甲, 乙],
    [row('甲', { taxDeduction: -212.48 }), row('乙', { basicIncrease: 500, taxDeduction: -10 })],
    [
      '甲 个税应为 212.48、已上传 112.48',
      '乙 补发工资应为 500.00、已上传 5,000.00，个税应为 10.00、已上传 0.00',
    ],
  ],
  [
    'back pay moved to another, who is still to be uploaded',
    [乙],
    [row('丙', { basicIncrease: 5000 })],
    ['乙 补发工资应为 0.00、已上传 5,000.00'],
  ],
]
for (const [what, uploaded, now, differences] of cases)
  test(`the uploaded back pay and ${what}`, () => {
    const uploads = uploaded.map((row) => ({
      kind: 'backpay' as const,
      rowKey: buildBackpayRowKey(row),
      isCertain: true,
      row,
    }))
    // In the last case 丙 is not named, as no row of the present file is uploaded, while 乙 is gone
    // from the sheet and counts as due 0.
    assert.deepEqual(listBackpayDifferences([buildBackpaySheet(now)], uploads), differences)
  })

test('whoever was to be entered by hand is named when his back pay has changed since', () => {
  // Without a row of its own, the uploaded amount is taken to equal the present one, so only the
  // amount asked for by hand can differ.
  const uploads = [taxOf甲, 乙].map((byHand) => ({
    rowKey: buildBackpayRowKey(byHand),
    isCertain: true,
    byHand,
  }))
  const now = buildBackpaySheet([taxOf甲, row('乙', { basicIncrease: 5050 })])
  assert.deepEqual(listBackpayDifferences([now], uploads), [
    '乙 补发工资应为 5,050.00、曾提示手工录入 5,000.00',
  ])
})

test('where uploads may be missing, nobody is called missing; a doubt is told', () => {
  const retired: ReportRow = [ID_CARDS.丁, 3, '丁', '事业退休', 2025, 60, '', '']
  const sheets = [buildBackpaySheet([taxOf甲, 乙]), buildRetiredBackpaySheet([retired])]
  // 乙 has no known upload and is passed over; 甲 is unchanged and stays silent despite the doubt.
  // The copy made by with leaves 60 in the sheet against 50 uploaded.
  const uploads = [taxOf甲, retired.with(5, 50)].map((row) => ({
    kind: 'backpay' as const,
    rowKey: buildBackpayRowKey(row),
    isCertain: false,
    row,
  }))
  assert.deepEqual(
    listBackpayDifferences(
      sheets.filter((sheet) => sheet !== undefined),
      uploads,
      { knowsAllUploads: false },
    ),
    ['丁 补发工资应为 60.00、已上传 50.00（上传结果不明）'],
  )
})

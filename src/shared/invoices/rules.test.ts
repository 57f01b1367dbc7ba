/*
 * Pins down the rules that turn raw invoice text and source results into stored values: dates,
 * amounts in words, labelled and digital layouts, bank details, defaults from known payees, and
 * the merging of sources. Most tests run a table of inputs against expected outcomes through the
 * real functions, without stubs. An expected `undefined` matters as much as a value: contradictory
 * or ambiguous input has to stay unfilled.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applyParsedInvoiceDefaults } from './bank-defaults.ts'
import { splitBankAndAccount } from './field-mapping.ts'
import { validateInvoiceDate } from './invoice-date.ts'
import { mergeInvoiceSourceResults } from './merge.ts'
import type { InvoiceParsedFields, ParsedInvoiceRow } from './parse.ts'
import { parseChineseCapitalAmount } from './text/capital-amount.ts'
import { extractInvoiceTextFields } from './text/text-fields.ts'

test('the date rule', () => {
  // Months count from zero, so 8 is September. Passing the day in keeps the `future` case
  // independent of the clock, and its hour must not shift the resulting date.
  const today = new Date(2026, 8, 15, 8)
  const cases: [outcome: string, ...values: unknown[]][] = [
    ['2026-09-15', 20260915, '2026-9-15', '2026年9月15日', 46280, '46280', today],
    ['empty', ' ', null],
    ['unrecognized', '9月15日', -1],
    ['invalid-calendar', '20260231', '20261301'],
    ['too-old', 19991231],
    ['future', '20260916'],
  ]
  for (const [outcome, ...values] of cases)
    for (const value of values) {
      const check = validateInvoiceDate(value, today)
      // One expected text serves both outcomes, the date of an accepted value or the reason for a
      // refusal; the last argument names the value that failed.
      assert.equal(check.ok ? check.value : check.reason, outcome, String(value))
    }
})

// 拾伍万圆 covers a leading 拾 without a digit, 壹亿伍仟万零伍圆整 two large units in a row, and 壹佰 a numeral
// without a unit of money.
test('amounts in words', () => {
  const words = ['伍拾元伍角', '零元捌分', '壹亿伍仟万零伍圆整', '拾伍万圆', '伍角捌分', '壹佰']
  const figures = ['50.50', '0.08', '150000005.00', '150000.00', '0.58', undefined]
  assert.deepEqual(words.map(parseChineseCapitalAmount), figures)
})

const digital = '电子发票（普通发票）\n开票人：\n24442000000012345678\n2024年3月5日\n'
/**
 * Rows without `digital` lack the title that the digital layout asks for, so they exercise the
 * label rules. In the first, the words give 100.00 and the figures 113.00, hence no total.
 */
const texts: [text: string, field: keyof InvoiceParsedFields, value: unknown][] = [
  ['价税合计(大写) 壹佰圆整 (小写)¥113.00', 'totalAmount', undefined],
  ['价税合计（小写）：￥１，１３０．５', 'totalAmount', '1130.50'],
  ['价税合计 -113.00', 'totalAmount', '-113.00'],
  ['价税合计(大写) 壹佰壹拾叁圆整 (小写)-¥113.00', 'totalAmount', undefined],
  ['开票日期：2023年2月29日\n2023/3/1', 'issueDate', '2023-03-01'],
  ['购\n买\n方\n信\n息\n名称:\n青禾学校', 'buyerName', '青禾学校'],
  ['销售方\n名称:\n项目名称 规格型号 单位', 'sellerName', undefined],
  [`${digital}顾明山\n云帆文具店\n92320000MA0000002B`, 'sellerName', '云帆文具店'],
  [`${digital}学校\n陆万元\n¥1,000.00¥30.00\n壹仟零叁拾圆整 ¥1,030.00`, 'totalAmount', '1030.00'],
  [`${digital}¥100.00\n壹佰零叁圆整\n青A1234\n¥103.00\n¥3.00`, 'totalAmount', '103.00'],
  [`${digital}¥100.00\n壹佰零叁圆整\n青A1234\n¥103.00\n¥3.00`, 'taxAmount', '3.00'],
  [`${digital}¥100.00\n¥113.00\n壹佰壹拾叁圆正\n¥13.00`, 'totalAmount', '113.00'],
  [`大写 壹佰壹拾叁圆整\n${digital}壹佰壹拾叁圆整 ¥3.00`, 'totalAmount', undefined],
  [`${digital}-¥100.00 -¥13.00\n（负数）壹佰壹拾叁圆整 -¥113.00`, 'totalAmount', '-113.00'],
]
for (const [text, field, value] of texts)
  test(`${field} of ${JSON.stringify(text)}`, () =>
    assert.equal(extractInvoiceTextFields(text)[field], value))

test('bank and account are told apart', () => {
  const cases = [
    ['销方开户银行:澄阜银行城东支行；银行账号：6200-00 11', '澄阜银行城东支行', '62000011'],
    ['澄阜银行第2支行\n6200 0011', '澄阜银行第2支行', '62000011'],
    ['澄阜银行', '澄阜银行', ''],
  ]
  for (const [text, bank, account] of cases)
    assert.deepEqual(splitBankAndAccount(text), { bank, account })
})

test('only a single dictionary row fills the bank, and never over a printed one', () => {
  const known = { payee_name: '店', payee_bank: '甲行', payee_account: '11' }
  const fill = (row: ParsedInvoiceRow, ...candidates: (typeof known)[]) => {
    const filled = applyParsedInvoiceDefaults({ seller_name: '店', ...row }, {}, candidates)
    return [filled.payee_bank, filled.notes]
  }
  assert.deepEqual(fill({}, known), ['甲行', undefined])
  assert.deepEqual(fill({}, { ...known, payee_name: '书店' }), [
    '甲行',
    '[银行账号需核对] 收款人"店"的账号取自名称相近的"书店"',
  ])
  // Two candidates leave the bank empty even when they are identical.
  assert.deepEqual(fill({}, known, known), [undefined, undefined])
  assert.deepEqual(fill({ payee_bank: '乙行', notes: '旧' }, known), [
    '乙行',
    '[银行账号需核对] 开户行不一致：发票"乙行" vs 历史"甲行"\n旧',
  ])
})

// A cent of difference between totals is tolerated, two cents are not. At equal confidence the
// values of the ofd are expected.
test('sources that nearly agree give one value; others are a conflict', () => {
  const merge = (totalAmount: string) =>
    mergeInvoiceSourceResults([
      {
        source: 'pdf',
        confidence: 0.6,
        errors: [],
        fields: { totalAmount, sellerName: '云凡文具' },
      },
      {
        source: 'ofd',
        confidence: 0.6,
        errors: [],
        fields: { totalAmount: '100.00', sellerName: '云帆文具店' },
      },
    ])
  const [near, far] = [merge('100.01'), merge('100.02')]
  assert.deepEqual(near.fields, { totalAmount: '100.00', sellerName: '云帆文具店' })
  // Number and date are missing, which costs 0.2 and rules out tier B.
  assert.deepEqual([near.verify_status, near.confidence, near.meta.tier], ['pending', 0.51, 'C'])
  // The one conflict takes another 0.15, and because both structured sources hold a total it means
  // D. The differing seller names add no conflict.
  assert.deepEqual([far.verify_status, far.confidence, far.meta.tier], ['conflict', 0.36, 'D'])
})

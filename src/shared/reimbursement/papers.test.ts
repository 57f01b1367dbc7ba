/*
 * Runs the paper side of a batch through plain inputs: amounts put into words, the values of a
 * voucher, and print settings that are parsed or migrated. Most cases sit in tables of input and
 * expected result, each checked by one loop. The settings tests share two profile keys, which must
 * match, character for character, what the settings code builds and reads. Messages are compared
 * in full for parsing, so a changed wording fails here too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { reimbursementAmountInCapitals } from './amount-texts.ts'
import {
  REIMBURSEMENT_PRINT_SETTING_KEYS as KEYS,
  migrateLegacyReimbursementPrintSettings,
  parseReimbursementPrintSettings,
} from './print-settings.ts'
import { voucherValuesOf } from './voucher.ts'

/**
 * A profile key is a JSON list in text form: the printer, the kind of report, then the paper. The
 * voucher's key below has no paper.
 */
const DETAIL_KEY = '["甲","reimbursement-detail","a4"]'
const VOUCHER_KEY = '["乙","reimbursement"]'

test('amounts in capitals', () => {
  const cases: [amount: string | number, text: string][] = [
    [0, '零元整'],
    [1010, '壹仟零壹拾元整'],
    [12.3, '壹拾贰元叁角整'],
    [20.05, '贰拾元零伍分'],
    [0.05, '伍分'],
    ['¥1,234.56', '壹仟贰佰叁拾肆元伍角陆分'],
    [100_010, '壹拾万零壹拾元整'],
    [101_000, '壹拾万壹仟元整'],
    [101_000_000, '壹亿零壹佰万元整'],
    [100_000_001, '壹亿零壹元整'],
    [-3, '负叁元整'],
    ['待定', '待定'],
  ]
  for (const [amount, text] of cases) assert.equal(reimbursementAmountInCapitals(amount), text)
})

test('nothing is paid on a voucher with a negative total', () => {
  // The only row is negative, so no subject line is made, and both paid amounts are worked out
  // from 0 and must come out empty. Only the total itself is left.
  const voucherRows = [{ reimbursementSubject: '办公费', amount: -3 }]
  const values = voucherValuesOf({ unitName: '', date: '', totalAmount: -3, voucherRows })
  assert.deepEqual(Object.values(values).filter(Boolean), ['-3'])
})

test('damaged print settings are refused with their reason', () => {
  const parse = (changes: object) =>
    parseReimbursementPrintSettings(
      JSON.stringify({ version: 1, reports: {}, vouchers: {}, selectedPapers: {}, ...changes }),
    )
  // Each change replaces one part of otherwise valid settings. A margin of null is refused, since
  // only a missing one takes the default.
  const cases: [changes: object, message: string][] = [
    [{ version: 2 }, '报账打印设置版本不受支持'],
    [{ reports: [] }, '报表设置无效'],
    [{ reports: { '["甲","salary","a4"]': {} } }, '报表设置标识无效'],
    [{ reports: { [DETAIL_KEY]: { marginSideMm: 41 } } }, '报表页边距必须为 0–40 mm'],
    [{ reports: { [DETAIL_KEY]: { marginSideMm: null } } }, '报表页边距必须为 0–40 mm'],
    [{ vouchers: { 乙: {} } }, '凭证设置标识无效'],
    [{ selectedPapers: { '["甲","reimbursement-import"]': 'a5' } }, '报表纸张设置无效'],
  ]
  for (const [changes, message] of cases) assert.throws(() => parse(changes), { message })
  const { vouchers } = parse({ vouchers: { [VOUCHER_KEY]: { fontScale: 1.3 } } })
  assert.equal(vouchers[VOUCHER_KEY].fontScale, 1)
})

test('the settings of former versions go to the present printers, within the ranges', () => {
  const printers = { reportPrinterName: '甲', voucherPrinterName: '乙' }
  const migrate = (values: Record<string, string>) =>
    migrateLegacyReimbursementPrintSettings(values, printers)
  // 45 lies beyond the highest offset and becomes 30, while -2 is kept.
  const { reports, vouchers } = migrate({ [KEYS.reportOffsetX]: '45', [KEYS.voucherOffsetY]: '-2' })
  assert.deepEqual([reports[DETAIL_KEY].offsetXmm, vouchers[VOUCHER_KEY].offsetYmm], [30, -2])
  assert.throws(() => migrate({ [KEYS.reportScale]: '九十' }), /旧打印设置包含无效数字/)
})

/*
 * Pins down the print rules through the public functions: how old records are converted, which
 * values are adjusted and which refused, where a sheet lies on the paper, how a font name is
 * escaped and how the font list is cached. Expected numbers are written out, so a changed default
 * or measured scale shows up here. The error texts are compared too, and rewording one breaks a
 * test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cacheFontList, printFontFamilyCss } from './fonts.ts'
import { printLayoutCssVariables, sheetLayout } from './layout.ts'
import { normalizeReportPrintProfile, normalizeVoucherPrintProfile } from './profiles.ts'
import {
  normalizeMonthlyPayrollPrintSettings,
  resolveReportPrintProfile,
  resolveVoucherPrintProfile,
  withReportPrintProfile,
} from './settings.ts'

test('a record from before the profiles keeps its calibration, for its own printer only', () => {
  // No profile version, so the record counts as old. Its voucher offsets are zero and missing,
  // which reads as not yet measured.
  const old = { reportPrinterName: 'P', reportScale: 90, reportOffsetX: 5, voucherOffsetX: 0 }
  const settings = normalizeMonthlyPayrollPrintSettings(old)
  // One profile for each pair of report kind and paper.
  assert.equal(Object.keys(settings.reportProfiles).length, 18)
  const cases = [
    ['automatic', ' P ', 79.5, 5],
    ['summary', 'P', 81.9, 5],
    ['salary', 'P', 100, 0],
    ['summary', 'Q', 91, 3],
  ] as const
  // Automatic: 88.3 × 90 / 100 = 79.47, rounded to 79.5. Salary has no measured scale and keeps
  // its defaults, and printer Q gets the measured ones. The spaces around P must not matter.
  for (const [kind, printer, ...expected] of cases) {
    const { scalePercent, offsetXmm } = resolveReportPrintProfile(settings, kind, 'a4', printer)
    assert.deepEqual([scalePercent, offsetXmm], expected)
  }
  assert.equal(resolveVoucherPrintProfile(settings, 'salary').offsetXmm, 10)

  const changed = withReportPrintProfile(settings, 'summary', 'a4', { offsetYmm: 2 })
  assert.equal(resolveReportPrintProfile(changed, 'summary', 'a4').offsetYmm, 2)
  // The change must not reach the settings it was made from.
  assert.equal(resolveReportPrintProfile(settings, 'summary', 'a4').offsetYmm, 0)
})

test('scale and offsets are brought into range, numbers rounded', () => {
  const given = { scalePercent: '250', offsetXmm: -70, fontSizePt: '9.25', fontFamily: ' 楷体 ' }
  // The strict comparison also proves that optional fields not given are absent, not set to
  // undefined. 9.25 rounds up to 9.3.
  assert.deepEqual(normalizeReportPrintProfile(given), {
    fontSizePt: 9.3,
    scalePercent: 200,
    fontFamily: '楷体',
    offsetXmm: -50,
    offsetYmm: 0,
  })
  assert.equal(normalizeVoucherPrintProfile({ fontScale: 2 }).fontScale, 1.5)
})

test('what is no valid setting is refused', () => {
  // Wraps a value under a valid key, so that the refusal comes from the profile and not from the
  // key.
  const profile = (value: unknown) => ({ reportProfiles: { '["P","salary","a4"]': value } })
  const cases: [settings: unknown, message: string][] = [
    [[], '打印设置必须为有效对象'],
    [{ reportProfiles: null }, '打印报表配置无效'],
    [{ reportProfiles: { P: {} } }, '打印配置索引无效'],
    [{ reportProfiles: { '["P","salary","b5"]': {} } }, '打印报表类型或纸张无效'],
    [{ voucherProfiles: { '["P","travel"]': {} } }, '打印凭证类型无效'],
    [profile(null), '打印排版设置无效'],
    [profile({ fontSizePt: 25 }), '打印排版参数超出范围：fontSizePt'],
    [profile({ marginTopMm: null }), '打印排版参数超出范围：marginTopMm'],
    [profile({ rowsPerPage: 12.5 }), '打印排版参数超出范围：rowsPerPage'],
    [profile({ scalePercent: '大' }), '打印缩放必须为有效数字'],
    [profile({ widthMode: 'auto' }), '打印排版选项无效：widthMode'],
    [profile({ repeatHeader: 1 }), '打印排版开关无效：repeatHeader'],
    [profile({ fontFamily: '宋\t体' }), '打印字体名称无效'],
  ]
  for (const [settings, message] of cases)
    assert.throws(() => normalizeMonthlyPayrollPrintSettings(settings), { message })
})

test('a sheet is centred, shifted, and scaled to the width that is left', () => {
  const layout = (profile: object, kind: 'automatic' | 'salary' = 'salary') =>
    sheetLayout({ widthMode: 'percent' }, kind, 'a4', normalizeReportPrintProfile(profile))
  // 180 mm centred on the 210 mm of A4 leaves 15 mm at the left, and the offset of 3 makes it 18.
  assert.match(
    printLayoutCssVariables(layout({ scalePercent: 90, offsetXmm: 3, offsetYmm: 1 })),
    /physical-width:180mm;.*--print-left:18mm;--print-top:16mm$/,
  )
  const fitted = layout({ widthMode: 'fit', offsetXmm: 3 }, 'automatic')
  // The exact quotient is expected: a fitted scale is not rounded to a tenth as a given one is.
  assert.equal(fitted.scalePercent, (194 / 206) * 100)
  // Each value is within its own range, so the profile accepts them and only the layout can
  // refuse.
  const crowded = { widthMode: 'fit', marginLeftMm: 60, marginRightMm: 60, offsetXmm: 45 }
  assert.throws(() => layout(crowded), /没有留下可用宽度/)
  assert.throws(() => printLayoutCssVariables({ ...fitted, contentHeightMm: 300 }), /超出纸张/)
})

test('a font name cannot leave its string', () => {
  // The space after each code ends the CSS escape; without it a following hex digit would be read
  // as part of it.
  assert.equal(printFontFamilyCss('a"</b>', 'serif'), '"a\\22 \\3c /b\\3e ", serif')
  assert.equal(printFontFamilyCss('', 'serif'), 'serif')
})

test('the font list is asked for once, anew on refresh, and a failure is not kept', async () => {
  let queries = 0
  const list = cacheFontList(async () => {
    if (++queries === 1) throw new Error('忙')
    return []
  })
  await assert.rejects(list())
  // The first query failed, so this is the second. The refresh joins it while it is still running
  // instead of starting a third.
  await Promise.all([list(), list(true)])
  await list()
  assert.equal(queries, 2)
  await list(true)
  assert.equal(queries, 3)
})

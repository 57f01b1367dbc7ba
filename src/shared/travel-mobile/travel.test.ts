/*
 * Follows a travel registration from its correction to its printed forms. normalizeTravelEdit
 * checks and totals the lines, the form helpers write single values, buildTravelForms distributes
 * trips over sheets, and stored print settings are read back. The tests of corrections share one
 * sample registration through the helper `edited`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sampleRegistration, sampleTripLine } from '../../../tests/support/travel-service.ts'
import { normalizeTravelEdit, type TravelEditLine } from './edit.ts'
import {
  fitText,
  formatTravelUppercaseAmount,
  schoolFormAmountCells,
  shortPlaceName,
  travelLineDateRange,
} from './form-values.ts'
import { buildTravelForms } from './forms.ts'
import { calibrationTransform, enabledKindsOf, parseTravelPrintLayout } from './print-settings.ts'

const base = sampleRegistration()
const edited = (...lines: Partial<TravelEditLine>[]) =>
  normalizeTravelEdit({ ...base, lines: lines.map((line) => sampleTripLine(line)) }, base)

test('a correction is refused with its first fault', () => {
  const cases: [Partial<TravelEditLine>[], string][] = [
    [[], '至少填写一条出差明细'],
    [Array(51).fill({}), '出差明细不能超过50条'],
    [[{}, { travel_date: '2024-2-03', start_place: '' }], '第2条明细出差日期格式应为 年-月-日'],
    [[{ end_place: ' ', purpose: '' }], '第1条明细缺少讫点'],
    [[{ days: -2 }], '第1条明细天数必须大于0'],
    [[{ transport_fee: -0.004, hotel_fee: -0.01 }], '第1条明细金额不能为负数（hotel_fee）'],
  ]
  for (const [lines, message] of cases) assert.throws(() => edited(...lines), { message })
})

test('amounts are rounded without correction, and missing rates follow positions', () => {
  // Plain Math.round(x * 100) / 100 turns 2.675 into 2.68 but 1.005 into 1, because 1.005 * 100
  // falls just below 100.5. Their sum is the 3.68 expected below; correcting both upwards would
  // give 3.69.
  const open = { allowance_standard: undefined, transport_fee: 2.675, hotel_fee: 1.005 }
  const { lines, total_amount } = edited(open, { ...open, travel_date: '2024-02-30', days: 0.5 })
  assert.deepEqual(
    lines.map((line) => [line.allowance_amount, line.hotel_nights, line.line_amount]),
    [
      [200, 1, 203.68],
      [0, 0, 3.68],
    ],
  )
  assert.equal(total_amount, 207.36)
})

test('the forms write amounts, places and dates their own way', () => {
  assert.deepEqual([10005, 101000, 1010.5, 0.05, -3].map(formatTravelUppercaseAmount), [
    '壹万零伍元整',
    '壹拾万壹仟元整',
    '壹仟零壹拾元伍角',
    '零元零伍分',
    '零元整',
  ])
  // There are nine cells, filled from the right with ¥ before the first digit. 9999999.99 needs
  // all nine, so its ¥ is left out.
  assert.deepEqual(
    [435.5, 0, 9999999.99].map((amount) => schoolFormAmountCells(amount).join()),
    [',,,¥,4,3,5,5,0', ',,,,,,,¥,0', '9,9,9,9,9,9,9,9,9'],
  )
  assert.deepEqual(['长沙市 岳麓区', '市', '广西壮族自治区'].map(shortPlaceName), [
    '岳麓',
    '市',
    '广西',
  ])
  // The first day counts: 30 May, 31 May, 1 June. A date that does not exist is returned as it
  // stands.
  assert.deepEqual(travelLineDateRange('2026-05-30', 3).end, ['2026', '06', '01'])
  assert.deepEqual(travelLineDateRange('2024-02-30', 3).end, ['2024', '02', '30'])
  assert.deepEqual(fitText('一二三四', [11.5, 9.09]), { text: '一二三四', sizePt: 8 })
  assert.deepEqual(fitText('一二三四五六', [11.5, 9.09]), { text: '一二三四…', sizePt: 6 })
})

test('the trips of one applicant of one school share their sheets', () => {
  const rows = [
    sampleRegistration(1, {}, Array(8).fill(sampleTripLine({ meeting_fee: 50 }))),
    sampleRegistration(2, { school_id: 13 }),
    sampleRegistration(3, { traveler_count: 1 }, [sampleTripLine({ travel_date: '2024-03-01' })]),
  ]
  const sheets = (...enabled: 'school-expense'[]) =>
    buildTravelForms('reimbursement', rows, {}, enabled).filter(
      (form) => form.kind === 'reimbursement',
    )
  // Nine trips of the same school fill a sheet of six and one of three, led by the trip of
  // registration 3. School 13 gets its own sheet.
  const travellers = sheets().map((sheet) => sheet.rows.map((row) => row.travelerCount).join(''))
  assert.deepEqual(travellers, ['133333', '333', '3'])
  // Three trips of 435.5 make 1306.5.
  assert.equal(sheets()[1].totalInWords, '壹仟叁佰零陆元伍角', 'without the meeting fees')
  assert.deepEqual(
    sheets('school-expense').map((sheet) => sheet.rows.length),
    [4, 4, 1, 1],
  )
})

test('stored print settings are taken as far as they are sound', () => {
  // Width 500 comes back as 420 and the unreadable scale as 100. Overprint 0 is no boolean and
  // gives true, not false.
  const approval = { width: 500, height: 280, scale: 'x', offsetX: 9, overprint: 0 }
  const layout = parseTravelPrintLayout(JSON.stringify({ approval, offsetVersion: 6 }))
  const { width, scale, offsetX, overprint } = layout.approval
  assert.deepEqual([width, scale, offsetX, overprint], [420, 100, -5, true])
  // Two forms fill the double paper, so neither is stretched.
  assert.match(calibrationTransform('approval', layout.approval), /, 1\)$/)
  assert.deepEqual(enabledKindsOf(['school-audit', 'foo']), ['school-audit'])
})

/*
 * Fills in and checks the layout values with which reports and vouchers are printed. Untrusted
 * input goes through a normalizer, which takes an absent value from the defaults and returns a new
 * profile. Scale, font scale and offsets outside their limits are moved to the nearest limit,
 * whereas sizes, margins, choices and switches that do not fit are refused with an error. The
 * caller picks the defaults, since they depend on the kind of report or voucher.
 */
import { isRecord } from '../json.ts'
import { clamp } from '../numbers.ts'
import { normalizePrintFontName } from './fonts.ts'
import type { ReportPrintKind, VoucherPrintKind } from './kinds.ts'

/** How one kind of report is laid out for one printer and paper. */
export interface ReportPrintProfile {
  /**
   * The optional fields stay absent when neither the caller nor the defaults give them; the four
   * obligatory ones at the end always get a value.
   */
  orientation?: 'portrait' | 'landscape'
  fontSizePt?: number
  rowHeightMm?: number
  marginTopMm?: number
  marginBottomMm?: number
  marginLeftMm?: number
  marginRightMm?: number
  rowsPerPage?: number
  widthMode?: 'manual' | 'fit'
  heightMode?: 'natural' | 'stretch'
  footerPosition?: 'flow' | 'bottom'
  repeatHeader?: boolean
  showPageNumbers?: boolean
  scalePercent: number
  fontFamily: string
  offsetXmm: number
  offsetYmm: number
}

/** What a caller has resolved for its printer and paper; a missing kind gets its default. */
export type ReportPrintProfiles = Partial<Record<ReportPrintKind, Partial<ReportPrintProfile>>>

export interface VoucherPrintProfile {
  fontFamily: string
  fontScale: number
  offsetXmm: number
  offsetYmm: number
}

/**
 * Limits to which a scale is moved, in percent: 250 becomes 200 and 5 becomes 10.
 */
export const MIN_PRINT_SCALE = 10
export const MAX_PRINT_SCALE = 200

/** A value outside its range is refused. */
export const PRINT_PROFILE_RANGES = {
  fontSizePt: [6, 24],
  rowHeightMm: [3, 30],
  marginTopMm: [0, 60],
  marginBottomMm: [0, 60],
  marginLeftMm: [0, 60],
  marginRightMm: [0, 60],
  rowsPerPage: [1, 200],
} as const

/**
 * The keys here, in the ranges and in the switches are the profile's own field names. The
 * normalizer loops over them, so an entry added to a table is checked without further code.
 */
const CHOICES = {
  widthMode: ['manual', 'fit'],
  heightMode: ['natural', 'stretch'],
  footerPosition: ['flow', 'bottom'],
}
const SWITCHES = ['repeatHeader', 'showPageNumbers']

/**
 * An empty font name means that no font is chosen.
 */
const PLAIN_PROFILE = { scalePercent: 100, fontFamily: '', offsetXmm: 0, offsetYmm: 0 }
/** The four reports of a run, which were measured on the office's forms. */
export const MEASURED_REPORT_SCALES: Partial<Record<ReportPrintKind, number>> = {
  automatic: 88.3,
  insurance: 100,
  summary: 91,
  'retired-housing': 91,
}

export function defaultReportPrintProfile(kind: ReportPrintKind): ReportPrintProfile {
  const scalePercent = MEASURED_REPORT_SCALES[kind]
  // For a kind without a measured scale the spread adds nothing. A measured kind also gets the 3
  // mm offset, so insurance differs from the plain profile although its scale is 100 too.
  return { ...PLAIN_PROFILE, ...(scalePercent && { scalePercent, offsetXmm: 3 }) }
}

export function defaultVoucherPrintProfile(kind: VoucherPrintKind): VoucherPrintProfile {
  return kind === 'salary'
    ? { fontFamily: '', fontScale: 1.1, offsetXmm: 10, offsetYmm: 10 }
    : { fontFamily: '', fontScale: 1, offsetXmm: 0, offsetYmm: 0 }
}

/**
 * Throws at the first value that is refused. Without defaults, what is absent comes from the plain
 * profile.
 */
export function normalizeReportPrintProfile(
  value: unknown,
  defaults: Partial<ReportPrintProfile> = {},
): ReportPrintProfile {
  const given = printRecord(value, '排版设置')
  const fallback = { ...PLAIN_PROFILE, ...defaults }
  const optional: Record<string, unknown> = {}
  const take = (field: string, check: (value: unknown) => unknown) => {
    // Only undefined counts as absent here. A null goes on to the check and is refused, and a
    // default is checked like a given value.
    const taken = given[field] === undefined ? Reflect.get(defaults, field) : given[field]
    if (taken !== undefined) optional[field] = check(taken)
  }

  take('orientation', (text) => oneOf(text, ['portrait', 'landscape'], '打印纸张方向无效'))
  for (const [field, range] of Object.entries(PRINT_PROFILE_RANGES))
    take(field, (number) => withinRange(number, field, range))
  for (const [field, choices] of Object.entries(CHOICES))
    take(field, (text) => oneOf(text, choices, `打印排版选项无效：${field}`))
  for (const field of SWITCHES)
    take(field, (flag) => oneOf(flag, [true, false], `打印排版开关无效：${field}`))

  // Unlike the optional fields, a null scale falls back to the default.
  const scale = parsePrintNumber(given.scalePercent, fallback.scalePercent, '缩放')
  return {
    ...optional,
    scalePercent: roundToTenth(clamp(scale, MIN_PRINT_SCALE, MAX_PRINT_SCALE)),
    fontFamily: fontOf(given, fallback),
    ...offsetsOf(given, fallback),
  }
}

/** The profile of one kind among those of a request, complete and checked. */
export function profileOfKind(profiles: ReportPrintProfiles, kind: ReportPrintKind) {
  // A kind missing from the request is undefined, which the normalizer reads as an empty record,
  // so the defaults of the kind come back.
  return normalizeReportPrintProfile(profiles[kind], defaultReportPrintProfile(kind))
}

export function normalizeVoucherPrintProfile(
  value: unknown,
  defaults = defaultVoucherPrintProfile('salary'),
): VoucherPrintProfile {
  const given = printRecord(value, '凭证设置')
  const fontFamily = fontOf(given, defaults)
  // Limited first, then rounded to hundredths: 2 becomes 1.5, and 1.256 becomes 1.26.
  const fontScale = clamp(parsePrintNumber(given.fontScale, defaults.fontScale, '字号'), 0.8, 1.5)
  return { fontFamily, fontScale: Math.round(fontScale * 100) / 100, ...offsetsOf(given, defaults) }
}

export function parsePrintNumber(value: unknown, fallback: number, label: string): number {
  if (value === undefined || value === null) return fallback
  // A blank string stays a string and is refused below; Number would have turned it into 0.
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number))
    throw new Error(`打印${label}必须为有效数字`)
  return number
}

export function roundToTenth(value: number): number {
  // 79.47 becomes 794.7, then 795, then 79.5.
  return Math.round(value * 10) / 10 + 0 // + 0 turns -0 into 0
}

/** An absent value counts as an empty record. */
export function printRecord(value: unknown, label: string): Record<string, unknown> {
  // Null is not absent: it fails the record check and throws.
  if (value === undefined) return {}
  if (!isRecord(value)) throw new Error(`打印${label}无效`)
  return value
}

function oneOf(value: unknown, choices: readonly unknown[], refusal: string) {
  if (!choices.includes(value)) throw new Error(refusal)
  return value
}

function withinRange(value: unknown, field: string, [lowest, highest]: readonly number[]) {
  // NaN as the fallback makes null fail both comparisons, so it is refused like a number out of
  // range.
  const number = parsePrintNumber(value, Number.NaN, field)
  // The range is checked before rounding: 24.04 is refused as a font size although it would round
  // to 24.
  const isInRange = number >= lowest && number <= highest
  if (!isInRange || (field === 'rowsPerPage' && !Number.isInteger(number)))
    throw new Error(`打印排版参数超出范围：${field}`)
  return roundToTenth(number)
}

function fontOf({ fontFamily }: Record<string, unknown>, defaults: { fontFamily: string }) {
  return normalizePrintFontName(fontFamily === undefined ? defaults.fontFamily : fontFamily)
}

function offsetsOf(
  given: Record<string, unknown>,
  defaults: { offsetXmm: number; offsetYmm: number },
) {
  // Both limits are whole numbers, so rounding after the clamp cannot leave the range.
  const offset = (field: keyof typeof defaults, label: string) =>
    roundToTenth(clamp(parsePrintNumber(given[field], defaults[field], label), -50, 50))
  return { offsetXmm: offset('offsetXmm', '横向偏移'), offsetYmm: offset('offsetYmm', '纵向偏移') }
}

/** How the three papers of a batch are calibrated, per printer and paper. */

import { isRecord, parseJsonList, parseJsonRecord } from '../json.ts'
import { clamp, readNumber } from '../numbers.ts'
import { isPaper, type Paper } from '../print/kinds.ts'
import {
  defaultReportPrintProfile,
  defaultVoucherPrintProfile,
  MAX_PRINT_SCALE,
  MIN_PRINT_SCALE,
  normalizeReportPrintProfile,
  normalizeVoucherPrintProfile,
  type ReportPrintProfile,
  roundToTenth,
  type VoucherPrintProfile,
} from '../print/profiles.ts'
import { reportProfileKey, voucherProfileKey } from '../print/settings.ts'
import { toTrimmedText } from '../text.ts'

/**
 * These names become part of the stored keys through reportKindId. Renaming one makes the parser
 * refuse settings saved under the old name.
 */
export const REPORT_TABS = ['detail', 'import'] as const
export type ReportTab = (typeof REPORT_TABS)[number]
export type PaperTab = ReportTab | 'voucher'

export const REIMBURSEMENT_PRINT_SETTING_KEYS = {
  reportPrinterName: 'reimbursement.print.reportPrinterName',
  voucherPrinterName: 'reimbursement.print.voucherPrinterName',
  showA4Frame: 'reimbursement.print.showA4Frame',
  layoutProfiles: 'reimbursement.print.layoutProfiles',
  // Of former versions: read while there are no profiles, never written.
  reportOffsetX: 'reimbursement.print.reportOffsetX',
  reportOffsetY: 'reimbursement.print.reportOffsetY',
  reportScale: 'reimbursement.print.reportScale',
  reportMargin: 'reimbursement.print.reportMargin',
  reportSideMargin: 'reimbursement.print.reportSideMargin',
  voucherOffsetX: 'reimbursement.print.voucherOffsetX',
  voucherOffsetY: 'reimbursement.print.voucherOffsetY',
} as const

/**
 * Offsets run both ways, from -30 to 30, but margins only from 0 to 40.
 */
export const MAX_OFFSET_MM = 30
export const MAX_MARGIN_MM = 40
const DEFAULT_MARGINS = { marginTopBottomMm: 12, marginSideMm: 20 }

/**
 * The paper is not stored in the profile, because the profile's key names it already.
 */
type StoredReportProfile = ReportPrintProfile & typeof DEFAULT_MARGINS
export type ReimbursementReportProfile = StoredReportProfile & { paper: Paper }

export interface ReimbursementPrintSettings {
  version: 1
  reports: Record<string, StoredReportProfile>
  vouchers: Record<string, VoucherPrintProfile>
  selectedPapers: Record<string, Paper>
}

export function emptyPrintSettings(): ReimbursementPrintSettings {
  return { version: 1, reports: {}, vouchers: {}, selectedPapers: {} }
}

/**
 * The const assertion keeps the exact names, such as "reimbursement-detail", as the type instead
 * of a plain string.
 */
export function reportKindId(tab: ReportTab) {
  return `reimbursement-${tab}` as const
}

/**
 * There is one choice of paper per printer and tab, so the key holds no paper: " 甲 " with detail
 * gives ["甲","reimbursement-detail"]. Trimming keeps blanks around the name from making a second
 * key.
 */
export function selectedPaperKey(printer: string, tab: ReportTab): string {
  return JSON.stringify([printer.trim(), reportKindId(tab)])
}

export function defaultReimbursementReportProfile(
  tab: ReportTab,
  paper: Paper,
): ReimbursementReportProfile {
  return { ...defaultReportPrintProfile(reportKindId(tab)), ...DEFAULT_MARGINS, paper }
}

/**
 * Paper comes from the argument and is set last, so a paper inside the value has no effect.
 * Missing margins take their defaults, but one outside its range throws.
 */
export function normalizeReimbursementReportProfile(
  value: unknown,
  tab: ReportTab,
  paper: Paper,
): ReimbursementReportProfile {
  const given = recordOf(value, '报表打印设置')
  return {
    ...normalizeReportPrintProfile(given, defaultReportPrintProfile(reportKindId(tab))),
    marginTopBottomMm: marginOf(given, 'marginTopBottomMm'),
    marginSideMm: marginOf(given, 'marginSideMm'),
    paper,
  }
}

/** The default one for nothing. The form is printed already, so the size never changes. */
export function normalizeReimbursementVoucherProfile(value?: unknown): VoucherPrintProfile {
  const defaults = defaultVoucherPrintProfile('reimbursement')
  return { ...normalizeVoucherPrintProfile(value, defaults), fontScale: 1 }
}

/**
 * Changes the settings it is given. Both entries are written together, so the selected paper has a
 * profile under the same printer and tab; an earlier profile for that paper is replaced.
 */
export function storeReportProfile(
  settings: ReimbursementPrintSettings,
  printer: string,
  tab: ReportTab,
  { paper, ...profile }: ReimbursementReportProfile,
) {
  settings.reports[reportProfileKey(printer, reportKindId(tab), paper)] = profile
  settings.selectedPapers[selectedPaperKey(printer, tab)] = paper
}

export function assertPaper(value: unknown): asserts value is Paper {
  if (!isPaper(value)) throw new Error('报表纸张设置无效')
}

/**
 * Builds fresh settings and throws at the first invalid entry, so a caller gets either the whole
 * of them or an error, never a part. All three groups must be present, even if empty.
 */
export function parseReimbursementPrintSettings(text: string): ReimbursementPrintSettings {
  const stored = recordOf(parseJsonRecord(text), '报账打印设置')
  if (stored.version !== 1) throw new Error('报账打印设置版本不受支持')
  const settings = emptyPrintSettings()

  for (const [key, value] of Object.entries(recordOf(stored.reports, '报表设置'))) {
    // For ["甲","reimbursement-detail","a4"] the kind is "reimbursement-detail" and the paper "a4".
    // A key of another length yields neither and is refused below.
    const [kind, paper] = partsAfterPrinter(key, 2)
    const tab = tabOfKind(kind)
    if (!tab || !isPaper(paper)) throw new Error('报表设置标识无效')
    // Takes the paper out again, as storeReportProfile does, so that only the key tells it.
    const { paper: _, ...profile } = normalizeReimbursementReportProfile(value, tab, paper)
    settings.reports[key] = profile
  }
  for (const [key, value] of Object.entries(recordOf(stored.vouchers, '凭证设置'))) {
    if (partsAfterPrinter(key, 1)[0] !== 'reimbursement') throw new Error('凭证设置标识无效')
    settings.vouchers[key] = normalizeReimbursementVoucherProfile(value)
  }
  for (const [key, paper] of Object.entries(recordOf(stored.selectedPapers, '报表纸张设置'))) {
    // The key has to name a known tab before its value is checked as a paper; both failures give
    // the same message.
    if (!tabOfKind(partsAfterPrinter(key, 1)[0])) throw new Error('报表纸张设置无效')
    assertPaper(paper)
    settings.selectedPapers[key] = paper
  }
  return settings
}

export function migrateLegacyReimbursementPrintSettings(
  values: Record<string, string | undefined>,
  printers: { reportPrinterName: string; voucherPrinterName: string },
): ReimbursementPrintSettings {
  const keys = REIMBURSEMENT_PRINT_SETTING_KEYS
  // A blank or missing value takes the fallback, text that is no number stops the migration, and a
  // number out of range is moved to the nearest limit: an offset of 45 becomes 30. Parsing stored
  // margins is stricter and refuses such a number.
  function read(key: string, fallback: number, lowest: number, highest: number) {
    const number = toTrimmedText(values[key]) ? readNumber(values[key]) : fallback
    if (number === undefined) throw new Error('旧打印设置包含无效数字，请检查后重新读取设置')
    return clamp(number, lowest, highest)
  }
  const offset = (key: string) => read(key, 0, -MAX_OFFSET_MM, MAX_OFFSET_MM)
  const margin = (key: string, fallback: number) => read(key, fallback, 0, MAX_MARGIN_MM)

  const settings = emptyPrintSettings()
  // The former values did not tell the tabs apart, so both get the same calibration. It is stored
  // for A4, which also becomes the selected paper of each tab.
  for (const tab of REPORT_TABS)
    storeReportProfile(settings, printers.reportPrinterName, tab, {
      ...defaultReimbursementReportProfile(tab, 'a4'),
      offsetXmm: offset(keys.reportOffsetX),
      offsetYmm: offset(keys.reportOffsetY),
      scalePercent: read(keys.reportScale, 100, MIN_PRINT_SCALE, MAX_PRINT_SCALE),
      marginTopBottomMm: margin(keys.reportMargin, DEFAULT_MARGINS.marginTopBottomMm),
      marginSideMm: margin(keys.reportSideMargin, DEFAULT_MARGINS.marginSideMm),
    })
  settings.vouchers[voucherProfileKey(printers.voucherPrinterName, 'reimbursement')] = {
    ...defaultVoucherPrintProfile('reimbursement'),
    offsetXmm: offset(keys.voucherOffsetX),
    offsetYmm: offset(keys.voucherOffsetY),
  }
  return settings
}

/**
 * The label begins the message: 报表设置 gives 报表设置无效.
 */
function recordOf(value: unknown, label: string): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(`${label}无效`)
  return value
}

/**
 * The range is checked before rounding, so 40.04 is refused although it would round to 40. Only
 * undefined counts as missing; null goes through readNumber and is refused.
 */
function marginOf(given: Record<string, unknown>, field: keyof typeof DEFAULT_MARGINS) {
  const mm = given[field] === undefined ? DEFAULT_MARGINS[field] : readNumber(given[field])
  if (mm === undefined || mm < 0 || mm > MAX_MARGIN_MM) throw new Error('报表页边距必须为 0–40 mm')
  return roundToTenth(mm)
}

/** None when the key is not a printer's name followed by `count` parts. */
function partsAfterPrinter(key: string, count: number): unknown[] {
  // The number of parts must fit exactly. With a count of 2, ["甲","reimbursement-detail"] gives an
  // empty list, and the callers then find no kind.
  const [printer, ...parts] = parseJsonList(key)
  return typeof printer === 'string' && parts.length === count ? parts : []
}

/**
 * Compares whole ids, so an unknown kind, or none, gives undefined, which the parser takes as an
 * invalid key.
 */
function tabOfKind(kind: unknown) {
  return REPORT_TABS.find((tab) => reportKindId(tab) === kind)
}

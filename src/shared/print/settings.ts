/*
 * Keeps the print settings of a PC and finds the profile for a printer, kind and paper. A lookup
 * tries the stored profile first, then the calibration of an old record, then the defaults of the
 * kind. Normalizing or changing settings checks every stored key and profile, writes an old
 * calibration out as profiles and sets the version to 1. From then on the old scale and offsets
 * are no longer consulted. The functions return new objects and leave the settings they are given
 * unchanged.
 */
import { isRecord, parseJsonList } from '../json.ts'
import { clamp } from '../numbers.ts'
import {
  isPaper,
  normalizeSalaryPaper,
  PAPERS,
  type Paper,
  REPORT_PRINT_KINDS,
  type ReportPrintKind,
  VOUCHER_PRINT_KINDS,
  type VoucherPrintKind,
} from './kinds.ts'
import {
  defaultReportPrintProfile,
  defaultVoucherPrintProfile,
  MEASURED_REPORT_SCALES,
  normalizeReportPrintProfile,
  normalizeVoucherPrintProfile,
  parsePrintNumber,
  printRecord,
  type ReportPrintProfile,
  type VoucherPrintProfile,
} from './profiles.ts'

/** Printer, kind and (for reports) paper as the JSON text of a list. */
export type PrintProfileKey = string

/** Each PC has its own. The scale and offsets outside the profiles only serve to read old records. */
export interface PrintSettings {
  reportPrinterName: string
  reportOffsetX: number
  reportScale: number
  voucherPrinterName: string
  voucherOffsetX: number
  voucherOffsetY: number
  /**
   * With anything but 1, two voucher offsets of zero are taken as unmeasured when a record is
   * read.
   */
  voucherOffsetPresetVersion: number
  salaryPaper: Paper
  temporaryPayrollPrinterName: string
  temporaryPayrollPaper: Paper
  /** Anything but 1: a record from before the profiles. */
  printProfileVersion: number
  reportProfiles: Record<PrintProfileKey, ReportPrintProfile>
  voucherProfiles: Record<PrintProfileKey, VoucherPrintProfile>
}

type SomeSettings = Partial<PrintSettings>
type ProfileMaps = Pick<PrintSettings, 'printProfileVersion' | 'reportProfiles' | 'voucherProfiles'>

/**
 * Readonly covers only the top level, so the two empty maps are shared by whoever spreads this
 * object. The normalizer puts fresh maps in their place.
 */
export const DEFAULT_PRINT_SETTINGS: Readonly<PrintSettings> = {
  reportPrinterName: '',
  reportOffsetX: 3,
  reportScale: 100,
  voucherPrinterName: '',
  voucherOffsetX: 10,
  voucherOffsetY: 10,
  voucherOffsetPresetVersion: 1,
  salaryPaper: 'small',
  temporaryPayrollPrinterName: '',
  temporaryPayrollPaper: 'a4',
  printProfileVersion: 1,
  reportProfiles: {},
  voucherProfiles: {},
}

export function reportProfileKey(printer: string, kind: ReportPrintKind, paper: Paper) {
  // Trimmed, so that " P " and "P" share the key ["P","salary","a4"]. As JSON, a comma or quote in
  // a printer name cannot blur the parts.
  return JSON.stringify([printer.trim(), kind, paper])
}

export function voucherProfileKey(printer: string, kind: VoucherPrintKind) {
  return JSON.stringify([printer.trim(), kind])
}

export function resolveReportPrintProfile(
  settings: SomeSettings,
  kind: ReportPrintKind,
  paper: Paper,
  printer = settings.reportPrinterName ?? '',
): ReportPrintProfile {
  const defaults = defaultReportPrintProfile(kind)
  const stored = settings.reportProfiles?.[reportProfileKey(printer, kind, paper)]
  // The stored profile is checked again, since settings can get here without having been
  // normalized.
  if (stored !== undefined) return normalizeReportPrintProfile(stored, defaults)
  return isLegacyPrinter(settings, printer, settings.reportPrinterName)
    ? legacyReportPrintProfile(settings, kind)
    : defaults
}

export function resolveVoucherPrintProfile(
  settings: SomeSettings,
  kind: VoucherPrintKind,
  printer = settings.voucherPrinterName ?? '',
): VoucherPrintProfile {
  const defaults = defaultVoucherPrintProfile(kind)
  const stored = settings.voucherProfiles?.[voucherProfileKey(printer, kind)]
  if (stored !== undefined) return normalizeVoucherPrintProfile(stored, defaults)
  // Only the salary voucher was calibrated in old records; the other kinds go straight to their
  // defaults.
  if (kind !== 'salary' || !isLegacyPrinter(settings, printer, settings.voucherPrinterName))
    return defaults
  const offsets = { offsetXmm: settings.voucherOffsetX, offsetYmm: settings.voucherOffsetY }
  // The font scale is not in the old record, so it comes from the defaults, as does an offset that
  // is absent.
  return normalizeVoucherPrintProfile(offsets, defaults)
}

export function withReportPrintProfile<Settings extends SomeSettings>(
  settings: Settings,
  kind: ReportPrintKind,
  paper: Paper,
  profile: Partial<ReportPrintProfile>,
  printer = settings.reportPrinterName ?? '',
): Settings & ProfileMaps {
  // Converts an old record before the change. The result carries version 1, after which the old
  // calibration would not be read any more.
  const maps = normalizePrintProfileMaps(settings)
  const key = reportProfileKey(printer, kind, paper)
  // The new profile replaces the stored one and is not merged with it: fields left out return to
  // the defaults of the kind.
  maps.reportProfiles[key] = normalizeReportPrintProfile(profile, defaultReportPrintProfile(kind))
  // The maps must come last, or the old ones in the settings would overwrite them.
  return { ...settings, ...maps }
}

export function withVoucherPrintProfile<Settings extends SomeSettings>(
  settings: Settings,
  kind: VoucherPrintKind,
  profile: Partial<VoucherPrintProfile>,
  printer = settings.voucherPrinterName ?? '',
): Settings & ProfileMaps {
  const maps = normalizePrintProfileMaps(settings)
  const key = voucherProfileKey(printer, kind)
  maps.voucherProfiles[key] = normalizeVoucherPrintProfile(
    profile,
    defaultVoucherPrintProfile(kind),
  )
  return { ...settings, ...maps }
}

/**
 * Throws when the record, a key or a profile is invalid, but replaces an unreadable scale or
 * printer name with its default. Properties it does not know are carried along.
 */
export function normalizeMonthlyPayrollPrintSettings(
  value: unknown,
  isForSaving = false,
): PrintSettings {
  assertPrintSettingsRecord(value)
  const given: SomeSettings = value
  // A scale that is no number becomes 100; others are rounded and kept within 80 to 100, so 72.4
  // becomes 80.
  const scale = Number(given.reportScale ?? 100)
  const settings: PrintSettings = {
    ...DEFAULT_PRINT_SETTINGS,
    ...given,
    reportPrinterName: textOf(given.reportPrinterName),
    reportOffsetX: Number(given.reportOffsetX ?? 3),
    reportScale: Number.isFinite(scale) ? clamp(Math.round(scale), 80, 100) : 100,
    voucherPrinterName: textOf(given.voucherPrinterName),
    voucherOffsetX: Number(given.voucherOffsetX ?? 10),
    voucherOffsetY: Number(given.voucherOffsetY ?? 10),
    voucherOffsetPresetVersion: 1,
    salaryPaper: normalizeSalaryPaper(given.salaryPaper),
    temporaryPayrollPrinterName: textOf(given.temporaryPayrollPrinterName).trim(),
    temporaryPayrollPaper: given.temporaryPayrollPaper === 'small' ? 'small' : 'a4',
  }
  // Before the preset, two zeros only meant that nobody had measured yet.
  const isUnmeasured = !Number(given.voucherOffsetX) && !Number(given.voucherOffsetY)
  // When saving, two zeros are kept as they were entered.
  if (!isForSaving && given.voucherOffsetPresetVersion !== 1 && isUnmeasured)
    Object.assign(settings, { voucherOffsetX: 10, voucherOffsetY: 10 })
  // Taken from the given record, because the spread defaults have already put a 1 where the
  // version was missing. With that 1 an old record would pass for a new one and lose its
  // calibration.
  const { printProfileVersion } = given
  return { ...settings, ...normalizePrintProfileMaps({ ...settings, printProfileVersion }) }
}

export function assertPrintSettingsRecord(value: unknown): asserts value is object {
  if (!isRecord(value)) throw new Error('打印设置必须为有效对象')
}

/** Checks both maps, and turns the calibration of an old record into profiles. */
function normalizePrintProfileMaps(settings: SomeSettings): ProfileMaps {
  // Built anew, so that the caller's maps are not written to.
  const reportProfiles: ProfileMaps['reportProfiles'] = {}
  for (const [key, profile] of Object.entries(printRecord(settings.reportProfiles, '报表配置'))) {
    assertPrintProfileKey(key, false)
    reportProfiles[key] = normalizeReportPrintProfile(profile)
  }
  const voucherProfiles: ProfileMaps['voucherProfiles'] = {}
  for (const [key, profile] of Object.entries(printRecord(settings.voucherProfiles, '凭证配置'))) {
    assertPrintProfileKey(key, true)
    voucherProfiles[key] = normalizeVoucherPrintProfile(profile)
  }

  // Runs for old records only, and for the printer named in them.
  if (settings.printProfileVersion !== 1) {
    for (const kind of REPORT_PRINT_KINDS)
      for (const paper of PAPERS) {
        const key = reportProfileKey(settings.reportPrinterName ?? '', kind, paper)
        // A profile that is already stored wins over the old calibration. Where there is none, the
        // lookup finds nothing stored either and computes the profile from the old scale and
        // offset.
        reportProfiles[key] ??= resolveReportPrintProfile(settings, kind, paper)
      }
    const key = voucherProfileKey(settings.voucherPrinterName ?? '', 'salary')
    voucherProfiles[key] ??= resolveVoucherPrintProfile(settings, 'salary')
  }
  return { printProfileVersion: 1, reportProfiles, voucherProfiles }
}

function assertPrintProfileKey(key: string, isVoucher: boolean) {
  // A key that is no list of the right length yields no parts, so the printer is undefined and the
  // first check refuses it.
  const [printer, kind, paper] = keyParts(key, isVoucher ? 2 : 3)
  if (typeof printer !== 'string') throw new Error('打印配置索引无效')
  if (isVoucher && !VOUCHER_PRINT_KINDS.some((it) => it === kind))
    throw new Error('打印凭证类型无效')
  if (!isVoucher && !(REPORT_PRINT_KINDS.some((it) => it === kind) && isPaper(paper)))
    throw new Error('打印报表类型或纸张无效')
}

/** None unless the key is a list of that length. */
function keyParts(key: string, length: number): unknown[] {
  const parts = parseJsonList(key)
  return parts.length === length ? parts : []
}

function isLegacyPrinter(settings: SomeSettings, printer: string, storedPrinter = '') {
  // An old calibration was made on one printer and applies to no other. An unnamed printer matches
  // a record that names none.
  return settings.printProfileVersion !== 1 && printer.trim() === storedPrinter.trim()
}

function legacyReportPrintProfile(settings: SomeSettings, kind: ReportPrintKind) {
  const defaults = defaultReportPrintProfile(kind)
  // Kinds without a measured scale never take the old calibration.
  if (!MEASURED_REPORT_SCALES[kind]) return defaults
  // Limited here as well, since a lookup may be given a raw record.
  const scale = clamp(parsePrintNumber(settings.reportScale, 100, '缩放'), 80, 100)
  // The old scale is relative to the measured one: 91 at 90 percent gives 81.9. An absent offset
  // falls back to the default of 3.
  return normalizeReportPrintProfile(
    { scalePercent: (defaults.scalePercent * scale) / 100, offsetXmm: settings.reportOffsetX },
    defaults,
  )
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

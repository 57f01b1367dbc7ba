/*
 * Turns print profiles into CSS custom properties for the printed papers. Lengths get the unit mm,
 * and both kinds of paper fall back on the same fonts.
 */
import { printFontFamilyCss } from '../../../shared/print/fonts.ts'
import { PAPER_HEIGHTS_MM } from '../../../shared/print/layout.ts'
import type { VoucherPrintProfile } from '../../../shared/print/profiles.ts'
import type { ReimbursementReportProfile } from '../../../shared/reimbursement/print-settings.ts'

const DEFAULT_FONTS = 'SimSun, "宋体", serif'

/**
 * The scale becomes a bare factor, 95 percent giving 0.95, and the area height follows from the
 * profile's paper, so `paper` must be a key of `PAPER_HEIGHTS_MM`.
 */
export function reportPrintCssVariables(profile: ReimbursementReportProfile) {
  return {
    '--report-offset-x': mm(profile.offsetXmm),
    '--report-offset-y': mm(profile.offsetYmm),
    '--report-margin': mm(profile.marginTopBottomMm),
    '--report-side-margin': mm(profile.marginSideMm),
    '--report-scale': profile.scalePercent / 100,
    '--report-font': printFontFamilyCss(profile.fontFamily, DEFAULT_FONTS),
    '--report-area-height': mm(PAPER_HEIGHTS_MM[profile.paper]),
  }
}

export function voucherPrintCssVariables(profile: VoucherPrintProfile) {
  return {
    '--voucher-offset-x': mm(profile.offsetXmm),
    '--voucher-offset-y': mm(profile.offsetYmm),
    '--voucher-font': printFontFamilyCss(profile.fontFamily, DEFAULT_FONTS),
  }
}

function mm(length: number) {
  return `${length}mm`
}

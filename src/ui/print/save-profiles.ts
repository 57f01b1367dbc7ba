/** The core merges what these send over the stored settings, and answers the result. */

import type { ReportPrintKind, VoucherPrintKind } from '../../shared/print/kinds.ts'
import {
  defaultReportPrintProfile,
  defaultVoucherPrintProfile,
  normalizeReportPrintProfile,
  normalizeVoucherPrintProfile,
  type ReportPrintProfile,
  type VoucherPrintProfile,
} from '../../shared/print/profiles.ts'
import {
  type PrintSettings,
  reportProfileKey,
  voucherProfileKey,
} from '../../shared/print/settings.ts'
import { salaryApi } from '../bridge.ts'

/**
 * Both savers below end here. Callers should go on with the settings it answers, since the patch
 * holds only what changed.
 */
export function savePrintSettingsPatch(patch: Partial<PrintSettings>): Promise<PrintSettings> {
  return salaryApi.setMonthlyPayrollPrintSettings(patch)
}

/**
 * Saves the layout under a key of printer, kind and paper, so each combination keeps its own, and
 * makes that printer and paper the current ones in the same request. `settings` only supplies the
 * printer when none is given.
 */
export function saveReportPrintProfile(
  settings: PrintSettings,
  kind: ReportPrintKind,
  paper: PrintSettings['salaryPaper'],
  layout: Partial<ReportPrintProfile>,
  printer = settings.reportPrinterName,
): Promise<PrintSettings> {
  // The base is the default of the kind, not the profile stored in `settings`.
  const profile = normalizeReportPrintProfile(layout, defaultReportPrintProfile(kind))
  return savePrintSettingsPatch({
    reportPrinterName: printer,
    salaryPaper: paper,
    reportProfiles: { [reportProfileKey(printer, kind, paper)]: profile },
  })
}

/**
 * Works like the report variant, but the key has no paper: a printer has one layout for each kind
 * of voucher.
 */
export function saveVoucherPrintProfile(
  settings: PrintSettings,
  kind: VoucherPrintKind,
  layout: Partial<VoucherPrintProfile>,
  printer = settings.voucherPrinterName,
): Promise<PrintSettings> {
  const profile = normalizeVoucherPrintProfile(layout, defaultVoucherPrintProfile(kind))
  return savePrintSettingsPatch({
    voucherPrinterName: printer,
    voucherProfiles: { [voucherProfileKey(printer, kind)]: profile },
  })
}

/** A waiting capture together with the payee that the user chooses for it. */

import type { BankMap } from '../../../shared/invoices/rows.ts'
import { issuerOrSellerName } from '../../../shared/travel-mobile/capture-reading.ts'
import type { CaptureImportChoice, PendingCapture } from '../../../shared/travel-mobile/captures.ts'

export type CaptureEntry = PendingCapture & Required<Omit<CaptureImportChoice, 'captureId'>>

/** What was chosen in the `previous` entry survives a reload. */
export function toCaptureEntry(
  capture: PendingCapture,
  banks: BankMap,
  previous?: CaptureEntry,
): CaptureEntry {
  const vendor = issuerOrSellerName(capture)
  const isVendorKnown = !capture.reimburser_name && banks.has(vendor)
  const payeeType = previous?.payeeType ?? (isVendorKnown ? 'vendor' : 'advance')
  const advancePayeeName = previous?.advancePayeeName || capture.reimburser_name || ''
  const known = banks.get(payeeType === 'advance' ? advancePayeeName.trim() : vendor)
  return {
    ...capture,
    payeeType,
    advancePayeeName,
    payeeBank: previous?.payeeBank || known?.bank || '',
    payeeAccount: previous?.payeeAccount || known?.account || '',
  }
}

/** Empty while nobody is named for an advance. */
export function payeeNameOf(entry: CaptureEntry): string {
  if (entry.payeeType === 'vendor') return issuerOrSellerName(entry)
  return entry.advancePayeeName.trim() || entry.reimburser_name || ''
}

export function onCapturePayeeChange(entry: CaptureEntry, banks: BankMap) {
  const name = payeeNameOf(entry)
  if (!name) return
  if (entry.payeeType === 'advance') entry.advancePayeeName = name
  const known = banks.get(name)
  if (known) Object.assign(entry, { payeeBank: known.bank, payeeAccount: known.account })
}

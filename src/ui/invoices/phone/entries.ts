/** A waiting capture together with the payee that the user chooses for it. */

import { normalizeNameKey } from '../../../shared/identity.ts'
import { accountToFill, type BankMap } from '../../../shared/invoices/rows.ts'
import { yuanAmountText } from '../../../shared/reimbursement/amount-texts.ts'
import { printedBankOf } from '../../../shared/travel-mobile/capture-invoice.ts'
import { issuerOrSellerName } from '../../../shared/travel-mobile/capture-reading.ts'
import type { CaptureImportChoice, PendingCapture } from '../../../shared/travel-mobile/captures.ts'

export interface CaptureEntry
  extends PendingCapture,
    Required<Omit<CaptureImportChoice, 'captureId'>> {
  /** The payee whose bank and account stand in the fields; empty while nobody is named. */
  accountHolder: string
  /** The focus is in it: a field that is empty may have been emptied for what is typed next. */
  isBeingFilled?: boolean
}

/** What was chosen in the `previous` entry survives a reload. */
export function toCaptureEntry(
  capture: PendingCapture,
  banks: BankMap,
  previous?: CaptureEntry,
): CaptureEntry {
  const vendor = issuerOrSellerName(capture)
  const isVendorKnown = !capture.reimburser_name && isKnownPayee(banks, vendor)
  const payeeType = previous?.payeeType ?? (isVendorKnown ? 'vendor' : 'advance')
  const advancePayeeName = previous?.advancePayeeName || capture.reimburser_name || ''
  const isDirect = payeeType === 'vendor'
  const accountHolder = isDirect ? vendor : (previous?.accountHolder ?? advancePayeeName)
  const known = accountToFill(banks, accountHolder, !isDirect)
  const given = isDirect
    ? printedBankOf(capture)
    : { bank: previous?.payeeBank, account: previous?.payeeAccount }
  return {
    ...capture,
    payeeType,
    advancePayeeName,
    accountHolder,
    payeeBank: given.bank || known?.payee_bank || '',
    payeeAccount: given.account || known?.payee_account || '',
  }
}

function isKnownPayee(banks: BankMap, name: string): boolean {
  return Boolean(banks.get(normalizeNameKey(name))?.accounts.length)
}

/** For questions: several scans may be of one seller. */
export function describeCapture({ seller_name, total_amount }: CaptureEntry): string {
  return `${seller_name || '未返回销方'} ${yuanAmountText(total_amount)}`
}

/** Empty while nobody is named for an advance. */
export function payeeNameOf(entry: CaptureEntry): string {
  if (entry.payeeType === 'vendor') return issuerOrSellerName(entry)
  return entry.advancePayeeName.trim() || entry.reimburser_name || ''
}

/** One payee's account never stays beside the name of another. */
export function onCapturePayeeChange(entry: CaptureEntry, banks: BankMap) {
  const name = payeeNameOf(entry)
  if (entry.payeeType === 'advance') entry.advancePayeeName = name
  // An account may be typed before the name that it belongs to.
  const keepsTyped = entry.accountHolder ? entry.accountHolder === name : !isKnownPayee(banks, name)
  const typed = keepsTyped ? {} : { payeeBank: '', payeeAccount: '' }
  Object.assign(entry, toCaptureEntry(entry, banks, { ...entry, ...typed, accountHolder: name }))
}

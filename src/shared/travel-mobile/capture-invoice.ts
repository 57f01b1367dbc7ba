/** The invoice that a capture becomes. */

import { normalizeAccount } from '../identity.ts'
import { BANK_CHECK_TAG, describeBankDifference } from '../invoices/bank-defaults.ts'
import { AMOUNT_CHECK_TAG } from '../invoices/rows.ts'
import { INVOICE_OPEN } from '../reimbursement/ledger.ts'
import {
  type AccountSubject,
  type BankAccount,
  defaultSubjectSummary,
} from '../reimbursement/tables.ts'
import { usualAccountOf } from '../reimbursement/usual-account.ts'
import { toTrimmedText } from '../text.ts'
import { issuerOrSellerName, itemListRemark } from './capture-reading.ts'
import type {
  CaptureAttachmentResult,
  CaptureImportChoice,
  CapturePayeeType,
  PendingCapture,
} from './captures.ts'

/**
 * The type decides more than a label: it selects whether typed or printed bank details are stored
 * and which notes are written.
 */
export interface CapturePayee {
  type: CapturePayeeType
  name: string
}

/** What the import has looked up and fetched for the capture. */
export interface CaptureSurroundings {
  /** The payee's rows in the dictionary, oldest first. */
  knownBanks: BankAccount[]
  /** Two colleagues bear the payee's name, so none of the rows is taken unasked. */
  isNamesake: boolean
  /**
   * Without it the invoice gets an empty economic class and a summary made from the subject's
   * name.
   */
  subject?: AccountSubject
  attachments: CaptureAttachmentResult[]
  now: Date
}

/** An advance without anybody who made it is a direct payment. */
export function settleCapturePayee(
  capture: PendingCapture,
  choice: CaptureImportChoice,
): CapturePayee {
  // A name typed at import goes before the one that came with the capture.
  const advancer = toTrimmedText(choice.advancePayeeName) || toTrimmedText(capture.reimburser_name)
  // A blank payee type counts as an advance, so a capture that names an advancer becomes one
  // unless another type was chosen.
  return advancer && (choice.payeeType || 'advance') === 'advance'
    ? { type: 'advance', name: advancer }
    : { type: 'vendor', name: issuerOrSellerName(capture) }
}

export function buildInvoiceFromCapture(
  capture: PendingCapture,
  choice: CaptureImportChoice,
  { knownBanks, isNamesake, subject, attachments, now }: CaptureSurroundings,
) {
  const payee = settleCapturePayee(capture, choice)
  const typed = { bank: choice.payeeBank, account: choice.payeeAccount }
  // An advance is paid to the typed account, a direct payment to the printed one. For a direct
  // payment the typed account is not stored as such; it only helps to pick a dictionary row below.
  const given = payee.type === 'advance' ? typed : printedBankOf(capture)
  // Of a payee's several accounts, the one that the invoice names or that the page has shown.
  const named = normalizeAccount(given.account || typed.account)
  // A row with the named account wins, even among namesakes, because the number tells them apart.
  // Without such a row the usual account is used, but for namesakes nothing is guessed and the
  // fields may stay blank.
  const known =
    knownBanks.find(({ payee_account }) => normalizeAccount(payee_account) === named) ??
    (isNamesake ? undefined : usualAccountOf(knownBanks, payee.type === 'advance'))
  // What was given goes first and the dictionary fills only blanks. Bank and account are filled
  // separately, so a printed account without a bank name keeps its number and takes the bank from
  // the row found.
  const bank = toTrimmedText(given.bank) || toTrimmedText(known?.payee_bank)
  const account = normalizeAccount(given.account) || normalizeAccount(known?.payee_account)
  // Either half missing is enough for the note. Without a payee name there is nobody to name in
  // it, so none is written.
  const lacksBank = payee.name && !(bank && account)
  // Sets both status columns together, so an invoice cannot be verified in one and waiting in the
  // other.
  const isVerified = capture.verify_status === 'verified'
  // The first attachment with a local path becomes the main file; with none the path is empty. The
  // capture as received and all attachment results, failed ones included, are kept as JSON in
  // ocr_raw.
  return {
    ...printedColumns(capture),
    ...subjectDefaultsFor(toTrimmedText(capture.account_subject), subject),
    status: INVOICE_OPEN,
    // One that 从云端恢复 brings back is no younger than it was.
    created_at: capture.created_at,
    file_path: attachments.find(({ localPath }) => localPath)?.localPath ?? '',
    payee_type: payee.type,
    reimburser_name: payee.type === 'advance' ? payee.name : '',
    payee_name: payee.name,
    payee_bank: bank,
    payee_account: account,
    pay_amount: capture.display_amount,
    ocr_raw: JSON.stringify({
      source: 'mobile_sync',
      synced_at: now.toISOString(),
      remote_capture: capture.raw,
      verify_result: capture.verify_result,
      mobile_attachments: attachments,
    }),
    verify_status: isVerified ? 'auto' : 'pending',
    verify_source: JSON.stringify([
      { source: 'mobile_sync', provider: capture.verify_provider, status: capture.verify_status },
    ]),
    amount_source: 'platform',
    amount_kind: 'with_tax',
    import_status: isVerified ? 'PLATFORM_VERIFIED' : 'NEED_PLATFORM_VERIFY',
    notes: [
      ...amountNotes(capture),
      ...payeeNotes(capture, choice, payee),
      ...(lacksBank ? [`[银行账号缺失] 收款人"${payee.name}"缺少开户行或账号。`] : []),
      ...(payee.type === 'vendor' && !isNamesake ? changedAccountNotes(account, knownBanks) : []),
      ...attachmentNotes(attachments),
    ].join('\n'),
  }
}

/** On an invoice issued for somebody else, the printed account is the tax office's. */
export function printedBankOf(capture: PendingCapture) {
  // The blanks returned for such an invoice make the caller fall back on the dictionary for bank
  // and account.
  return capture.proxy_payee_name
    ? { bank: '', account: '' }
    : { bank: capture.seller_bank, account: capture.seller_account }
}

function printedColumns(capture: PendingCapture) {
  // Absent texts become empty here, while the amounts are passed on as they are, so an unknown tax
  // stays null and is not turned into 0.
  return {
    invoice_code: toTrimmedText(capture.invoice_code),
    invoice_no: toTrimmedText(capture.invoice_no),
    invoice_date: toTrimmedText(capture.issue_date),
    invoice_type: toTrimmedText(capture.invoice_type) || '普通发票',
    check_code: toTrimmedText(capture.check_code),
    qr_raw: toTrimmedText(capture.qr_raw),
    amount: capture.amount_without_tax,
    tax_amount: capture.tax_amount,
    total_amount: capture.total_amount,
    seller_name: toTrimmedText(capture.seller_name),
    seller_tax_no: toTrimmedText(capture.seller_tax_no),
    buyer_name: toTrimmedText(capture.buyer_name),
    buyer_tax_no: toTrimmedText(capture.buyer_tax_no),
    remark: itemListRemark(capture.verify_result, toTrimmedText(capture.remark)),
  }
}

function subjectDefaultsFor(name: string, subject?: AccountSubject) {
  // An empty name gives an empty summary. Otherwise the subject's own default goes before the
  // general one.
  return {
    reimbursement_subject: name,
    dept_eco_class: toTrimmedText(subject?.dept_eco_class),
    summary: name && (toTrimmedText(subject?.default_summary) || defaultSubjectSummary(name)),
  }
}

function amountNotes({ total_amount, amount_without_tax, tax_amount }: PendingCapture): string[] {
  // Null and 0 differ here: a net of 100 with tax and total null gets the note, while the same net
  // with a tax of 0 does not.
  const isNetOnly = total_amount === null && amount_without_tax !== null && tax_amount === null
  return isNetOnly
    ? [`${AMOUNT_CHECK_TAG} 云端没有税额和价税合计，支付金额暂按不含税金额，请对照发票改正`]
    : []
}

function payeeNotes(capture: PendingCapture, choice: CaptureImportChoice, payee: CapturePayee) {
  const seller = toTrimmedText(capture.seller_name)
  const parties = `发票销方"${seller || '未知'}"，实际收款人"${payee.name}"。`
  // An advance gets this single note, even if the seller is the payee; the notes below concern
  // direct payments.
  if (payee.type === 'advance') return [`[代付款] ${parties}`]
  const notes = []
  // Written only if an advance was chosen expressly and settleCapturePayee turned it into a direct
  // payment for want of a name. A blank type gives no note.
  if (choice.payeeType === 'advance') notes.push('[代付款] 未填写代付款，按直接支付的收款人入库。')
  if (payee.name !== seller) notes.push(`[代开发票] ${parties}`)
  return notes
}

/** The printed account replaces the dictionary's while nobody watches; only this keeps the old one. */
function changedAccountNotes(account: string, knownBanks: BankAccount[]): string[] {
  const known = knownBanks.map(({ payee_account }) => normalizeAccount(payee_account))
  // An account that matches any known row is no change. That includes one which was itself filled
  // in from the dictionary.
  if (known.includes(account)) return []
  // The rows come oldest first, so the new account is held against the oldest one. With no rows
  // there is nothing to hold it against and undefined is passed.
  const difference = describeBankDifference('账号', account, known[0])
  return difference ? [`${BANK_CHECK_TAG} ${difference}`] : []
}

function attachmentNotes(attachments: CaptureAttachmentResult[]): string[] {
  // Counts what has a local path; failures are listed one by one below. A single saved attachment
  // needs no note, as it is simply the main file.
  const saved = attachments.filter(({ localPath }) => localPath).length
  return [
    ...(saved > 1 ? [`[手机附件] 已同步 ${saved} 个附件，第一张作为发票主文件。`] : []),
    ...attachments
      .filter(({ error }) => error)
      .map(({ fileName, error }) => `[附件同步失败] ${fileName}: ${error}`),
  ]
}

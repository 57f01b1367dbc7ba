/** From a stored capture to an invoice in the register, and the word back to the cloud. */

import { normalizeAccount } from '../../../shared/identity.ts'
import { advanceClaimOf } from '../../../shared/invoices/advance-claims.ts'
import { BANK_CHECK_TAG, putNoteFirst } from '../../../shared/invoices/bank-defaults.ts'
import type { ParsedInvoiceRow } from '../../../shared/invoices/parse.ts'
import {
  type AccountSubject,
  type BankAccount,
  type StoredRow,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import {
  buildInvoiceFromCapture,
  type CapturePayee,
  settleCapturePayee,
} from '../../../shared/travel-mobile/capture-invoice.ts'
import type {
  CaptureAttachmentResult,
  CaptureImportChoice,
  CaptureImportResult,
  PendingCapture,
  PendingImportSummary,
} from '../../../shared/travel-mobile/captures.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { runWhenFree } from '../../app/requests/index.ts'
import { discardCopy } from '../../invoices/index.ts'
import {
  findOtherHolder,
  isNamesake,
  listAccountsOf,
  rememberAccount,
  repos,
} from '../../reimbursement/index.ts'
import { configOfCapture, downloadCaptureAttachments } from './attachments.ts'
import { askCloud, CloudTimeoutError } from './cloud.ts'
import {
  editCapture,
  findImportableCapture,
  listImportableCaptures,
  listPendingCaptures,
  markCaptureImported,
} from './store.ts'

/** Hears of the failed calls that the import goes on without. */
type OnCloudFailure = (error: unknown) => void

/**
 * The tail of the queue of imports. It never rejects, so the next import can simply be chained to
 * it.
 */
let lastImport: Promise<unknown> = Promise.resolve()

export async function importCaptureById(choice: CaptureImportChoice) {
  // No one needs to hear of cloud failures here: there is no further capture to hold back, and a
  // failed acknowledgement is in the result as `ackError`.
  const result = await inTurn(() => importMobileCapture(choice, () => {}))
  if (!result) throw new Error('待入库记录不存在或已处理')
  return { ...result, items: await listPendingCaptures() }
}

/** A capture that fails stays for the next run, as do all that follow a time-out. */
export async function importPendingCaptures(): Promise<PendingImportSummary> {
  const summary: PendingImportSummary = { imported: 0, reused: 0, ackWarnings: 0, failed: [] }
  let hasTimedOut = false
  const noteTimeout = (error: unknown) => {
    // Once true it stays true, whatever other errors follow.
    hasTimedOut ||= error instanceof CloudTimeoutError
  }
  // The list is read once, but each capture is looked up again when its turn comes. One that was
  // imported or ignored meanwhile gives no result and is counted nowhere.
  for (const { id, invoice_no, seller_name } of listImportableCaptures(await getDatabase())) {
    // Checked only between captures: the one during which the time-out was reported is still
    // brought to its end, and those after it keep their state.
    if (hasTimedOut) break
    try {
      const result = await inTurn(() => importMobileCapture({ captureId: id }, noteTimeout))
      // The counts overlap: a capture that met a known invoice and whose acknowledgement failed
      // adds one to `imported`, `reused` and `ackWarnings` alike.
      if (result) summary.imported++
      if (result?.reused) summary.reused++
      if (result?.ackError) summary.ackWarnings++
    } catch (error) {
      summary.failed.push({
        captureId: id,
        invoiceNo: toTrimmedText(invoice_no),
        sellerName: toTrimmedText(seller_name),
        error: messageOf(error),
      })
    }
  }
  return summary
}

/** The page pulls by itself while the user clicks: one import runs at a time. */
function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  const result = lastImport.then(work)
  // The caller still gets the rejection through `result`. Only the tail swallows it, or one failed
  // import would make all later ones fail without running.
  lastImport = result.catch(() => {})
  return result
}

/** Only this holds up a sync or a month close; the cloud may be silent for long. */
function write<Result>(change: (db: Connection) => Result): Promise<Result> {
  return runWhenFree('登记扫码发票', () => transact(change))
}

/** Nothing when the capture waits no longer, or its buyer is another unit. */
async function importMobileCapture(
  choice: CaptureImportChoice,
  onCloudFailure: OnCloudFailure,
): Promise<CaptureImportResult | undefined> {
  // The invoice is committed before the cloud hears of it. If the acknowledgement fails, the
  // invoice therefore stays, and the caller gets a result with a warning instead of an error.
  const registered = await registerWithFiles(choice, onCloudFailure)
  if (!registered) return undefined
  const { capture, invoiceId, reused } = registered
  try {
    await acknowledgeCaptureImport(capture, invoiceId, choice)
    return { invoiceId, ackError: '', reused }
  } catch (error) {
    onCloudFailure(error)
    // `ack_failed` is a final state, so a later pull that delivers the capture again doesn't put
    // it back among those to import.
    await write((db) => editCapture(db, capture.id, { sync_state: 'ack_failed' }))
    return { invoiceId, ackError: messageOf(error), reused }
  }
}

/** The downloads stay only when a new invoice points to them. */
async function registerWithFiles(choice: CaptureImportChoice, onCloudFailure: OnCloudFailure) {
  const db = await getDatabase()
  const capture = findImportableCapture(db, toTrimmedText(choice?.captureId))
  if (!capture) return undefined
  // A capture whose invoice is already registered needs no files. A conflict of invoice codes
  // throws here, before anything is downloaded.
  const isKnown = findRegisteredInvoice(db, capture) !== undefined
  const attachments = isKnown ? [] : await downloadCaptureAttachments(capture, onCloudFailure)
  let registered: ReturnType<typeof register>
  try {
    // The transaction opens only after the download, so that a slow cloud doesn't keep the
    // database busy.
    registered = await write((db) => register(db, capture.id, choice, attachments))
    return registered
  } finally {
    // `registered` is undefined both when `register` threw and when the capture stopped waiting
    // during the download. In these cases, as with a reused invoice, no new invoice refers to the
    // copies.
    if (!registered || registered.reused)
      for (const { localPath } of attachments) if (localPath) discardCopy(localPath)
  }
}

/** Looks at everything again: during the download the capture may have been ignored or typed in. */
function register(
  db: Connection,
  captureId: string,
  choice: CaptureImportChoice,
  attachments: CaptureAttachmentResult[],
) {
  const capture = findImportableCapture(db, captureId)
  if (!capture) return undefined
  const knownId = findRegisteredInvoice(db, capture)
  const invoiceId = knownId ?? insertInvoice(db, capture, choice, attachments)
  // A known invoice keeps its data; at most a note on who advanced the money is added. A new one
  // already had its payee settled while it was built.
  if (knownId !== undefined) noteAdvancer(db, knownId, settleCapturePayee(capture, choice))
  // In the same transaction as the insert: an invoice without the mark would leave the capture
  // waiting, and a mark without the invoice would lose it.
  markCaptureImported(db, captureId, invoiceId)
  return { capture, invoiceId, reused: knownId !== undefined }
}

/** The file names only the seller, who must not be paid again. */
function noteAdvancer(db: Connection, invoiceId: number, payee: CapturePayee) {
  const invoice: ParsedInvoiceRow = repos.invoice.findById(db, invoiceId) ?? {}
  // A payee of another type gives false and leaves the invoice untouched.
  const claim = payee.type === 'advance' && advanceClaimOf(payee.name, invoice)
  if (!claim) return
  // Changes `invoice.notes` in place; the update then writes that column alone.
  putNoteFirst(invoice, claim)
  repos.invoice.update(db, invoiceId, { notes: invoice.notes })
}

function insertInvoice(
  db: Connection,
  capture: PendingCapture,
  choice: CaptureImportChoice,
  attachments: CaptureAttachmentResult[],
): number {
  const payee = settleCapturePayee(capture, choice).name
  const banks = listAccountsOf(db, payee)
  // In SQL `name = NULL` matches no row, so a capture without a subject finds none, not even one
  // with an empty name.
  const subject = db.get<AccountSubject>('SELECT * FROM account_subject WHERE name = ?', [
    capture.account_subject || null,
  ])
  const surroundings = {
    knownBanks: banks,
    isNamesake: isNamesake(db, payee),
    subject,
    attachments,
    now: now(),
  }
  const invoice = buildInvoiceFromCapture(capture, choice, surroundings)
  // Has to come before the insert, since the warning goes into the notes of the row about to be
  // stored.
  const holder = findOtherHolder(db, invoice)
  if (holder) putNoteFirst(invoice, describeOtherHolder(holder))
  const invoiceId = repos.invoice.insert(db, invoice)
  if (invoice.payee_account) rememberAccount(db, { ...invoice, source: 'mobile_sync' }, 'account')
  return invoiceId
}

function describeOtherHolder({ payee_name, payee_account }: BankAccount): string {
  return `${BANK_CHECK_TAG} 账号"${normalizeAccount(payee_account)}"在「银行账号」里的收款人是"${payee_name}"，请核对；如果只是改了名称，请在「银行账号」里改成现在的名称`
}

/** A number is stored once, and typed invoices lack their code: only another code tells two apart. */
function findRegisteredInvoice(db: Connection, capture: PendingCapture): number | undefined {
  const number = toTrimmedText(capture.invoice_no)
  // Null instead of an empty number, so that a capture without one isn't taken for an invoice that
  // also lacks it.
  const known = db.get<StoredRow>('SELECT * FROM invoice WHERE invoice_no = ?', [number || null])
  // Either code may be missing. A stored invoice without a code is reused for a scan with code
  // 0440; a stored 0110 against a scanned 0440 throws instead of linking the two.
  const [knownCode, code] = [known, capture].map((it) => toTrimmedText(it?.invoice_code))
  if (knownCode && code && knownCode !== code)
    throw new Error(
      `发票号码 ${number} 已登记在“${textOf(known?.seller_name || known?.payee_name)}”的发票上，那张的发票代码是 ${knownCode}，扫码的是 ${code}。如果是同一张，请核对应付给谁，再忽略这条扫码记录；如果是另一张，请用“新增发票”登记，在发票号码前加上发票代码，再忽略这条扫码记录`,
    )
  return known?.id
}

async function acknowledgeCaptureImport(
  capture: PendingCapture,
  invoiceId: number,
  choice: CaptureImportChoice,
) {
  // Settled from the same capture and choice as at registration, so the cloud is told the payee
  // that was used there.
  const { type, name } = settleCapturePayee(capture, choice)
  await askCloud(await configOfCapture(capture), {
    path: ['invoice-captures', capture.id, 'ack'],
    json: {
      version: capture.version ?? 1,
      status: 'imported',
      desktop_invoice_id: String(invoiceId),
      desktop_result: { imported_by: 'desktop_mobile_sync', payee_type: type, payee_name: name },
    },
    label: '云端回写失败',
  })
}

/** Why a batch should not be pushed unseen: it may pay twice, the wrong payee, or to an old card. */

import { normalizeAccount, normalizeNameKey } from '../../../shared/identity.ts'
import { claimantsPassedOver } from '../../../shared/invoices/advance-claims.ts'
import { coerceInvoiceDate } from '../../../shared/invoices/invoice-date.ts'
import { payAmountOf } from '../../../shared/invoices/rows.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { distinct } from '../../../shared/lists.ts'
import { formatMoneyZh } from '../../../shared/money.ts'
import type {
  LedgerLine,
  PushDoubt,
  ReimbursementBatchReport,
} from '../../../shared/reimbursement/batches.ts'
import { type BatchPlace, placesUnknownTo } from '../../../shared/reimbursement/ledger.ts'
import { mayHaveArrived } from '../../../shared/reimbursement/pushes.ts'
import { type TableRow, textOf } from '../../../shared/reimbursement/tables.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import { isYoungerThanRestore } from '../../app/restore-marker/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import {
  listBatchDetailRows,
  listOutvotedPlacesOf,
  listPlacesBeforeDeletionOf,
  listRevertedPlacesOf,
  readInvoiceOf,
} from '../ledger/installments.ts'
import { listAccountsOf } from '../payee-accounts.ts'
import { readReimbursementBatchState } from './batch-row.ts'
import { isPushUntraced } from './lists.ts'

interface JourneyChecks {
  /** What is amiss with a line's journey, as a sentence. */
  describeChange(db: Connection, line: LedgerLine): string | undefined
  /** The day on which the journey was registered. */
  registrationDayOf(db: Connection, line: LedgerLine): string
}

const PUSH_IF_ABSENT = '请先到一体化核对，确认没有再推送，避免重复支付。'
const DELETE_IF_PRESENT =
  '那一批推送过或可能推送过，请先到一体化核对，如已有这些记录请先删除；已付款的请单独成批，不要再推送，避免重复支付。'
/** What a payment consists of, as an invoice has it. */
const PAYMENT_PARTS: Record<string, (invoice: TableRow) => string> = {
  收款人: ({ payee_name }) => normalizeNameKey(payee_name),
  开户行: ({ payee_bank }) => normalizeNameKey(payee_bank),
  账号: ({ payee_account }) => normalizeAccount(payee_account),
  金额: (invoice) => formatMoneyZh(payAmountOf(invoice)),
}
let journeys: JourneyChecks | undefined

/** The room that knows lies above and hands them in. */
export function useJourneyChecks(checks: JourneyChecks) {
  journeys = checks
}

/** The gravest first; in an ordinary month there is none. */
export function listPushDoubts(db: Connection, batchNo: string): PushDoubt[] {
  const lines = listBatchDetailRows(db, batchNo)
  const isRepeat = mayHaveArrived(readReimbursementBatchState(db, batchNo) ?? {})
  return [
    ...(isRepeat ? [{ advice: `本批次已经推送过或结果未确认，${PUSH_IF_ABSENT}` }] : []),
    ...revertedPushesOf(db, lines),
    ...otherPushesOf(db, lines),
    ...rivalPaymentsOf(db, lines),
    ...rivalCorrectionsOf(db, lines),
    ...forgottenPushesOf(db, lines, isRepeat),
    ...advanceClaimsOf(db, lines),
    ...distinct([
      ...lines.flatMap((line) => journeys?.describeChange(db, line) ?? []),
      ...lines.flatMap((line) => describeAccountChange(db, line) ?? []),
    ]).map((advice) => ({ advice })),
  ]
}

/** The other PC may have pushed a batch before it heard that this one had reverted it. */
function revertedPushesOf(db: Connection, lines: LedgerLine[]): PushDoubt[] {
  const reverted = payeesByBatch(listRevertedPlacesOf(db, lines))
  return reverted.flatMap(([batchNo, payees]) => {
    // By the other PC's batch, which says nothing of this one. It stays known only if it was pushed.
    const isNumberTaken = listBatchDetailRows(db, batchNo).length > 0
    if (!isNumberTaken && !mayHaveBeenPushed(db, batchNo)) return []
    return naming(payees, `有报账曾在已撤销的批次 ${batchNo} 中，${DELETE_IF_PRESENT}`)
  })
}

/** Of invoices that both PCs had reimbursed, and of those that were deleted and entered again. */
function otherPushesOf(db: Connection, lines: LedgerLine[]): PushDoubt[] {
  const places = [...listOutvotedPlacesOf(db, lines), ...listPlacesBeforeDeletionOf(db, lines)]
  return [...Map.groupBy(places, ({ batchNo }) => batchNo)].flatMap(([batchNo, own]) => {
    if (!mayHaveBeenPushed(db, batchNo)) return []
    // By their numbers, for that batch may also hold records that must stay.
    return naming(
      own.map(invoiceNameOf),
      `有发票也在批次 ${batchNo} 中报过账，${DELETE_IF_PRESENT}`,
    )
  })
}

/** Until the user has decided, this PC's ledger knows nothing of the other one's batches. */
function rivalPaymentsOf(db: Connection, lines: LedgerLine[]): PushDoubt[] {
  const rivals = readRivalVersions(db, 'invoice')
  const places = lines.flatMap((line) => {
    const invoice = readInvoiceOf(db, line)
    const rival = rivals.get(textOf(invoice.sync_uid))
    return rival ? placesUnknownTo(invoice, rival) : []
  })
  return payeesByBatch([...places, ...listRefusedPlacesOf(db, lines)]).map(([batchNo, payees]) =>
    naming(
      payees,
      `有单据在另一台电脑上已由批次 ${batchNo} 报账，请先在「同步数据」里处理冲突（可能列在另一台电脑上），并到一体化核对，避免重复支付。`,
    ),
  )
}

/** Either version may be the corrected one: nothing here tells which of them is the newer. */
function rivalCorrectionsOf(db: Connection, lines: LedgerLine[]): PushDoubt[] {
  const rivals = readRivalVersions(db, 'invoice')
  const corrected = lines.flatMap((line) => {
    const invoice = readInvoiceOf(db, line)
    const rival = rivals.get(textOf(invoice.sync_uid))
    const differences = rival ? comparePayments({ ...invoice, ...payeeOf(line) }, rival) : ''
    return differences ? [{ differences, line }] : []
  })
  return [...Map.groupBy(corrected, ({ differences }) => differences)].map(([differences, own]) =>
    naming(
      own.map(({ line }) => invoiceNameOf(line)),
      `有发票在两台电脑上不一致：${differences}。请核对应按哪一边付。本批不对的，请撤销该批，改正发票，再重新报账。`,
    ),
  )
}

/** What is only filled in here is no correction there. */
function comparePayments(own: TableRow, other: TableRow): string {
  return Object.entries(PAYMENT_PARTS)
    .map(([label, read]) => ({ label, here: read(own), there: read(other) }))
    .filter(({ here, there }) => there && here !== there)
    .map(({ label, here, there }) => `${label}本机是 ${here}，另一台电脑是 ${there}`)
    .join('；')
}

/** As the batch pays it: what remains of an invoice may have got another payee since. */
function payeeOf({ payeeName, payeeBank, payeeAccount }: LedgerLine): TableRow {
  return { payee_name: payeeName, payee_bank: payeeBank, payee_account: payeeAccount }
}

/**
 * In the pushed batches of a package that was refused here. Only their identity tells them from this
 * PC's, which may have the same numbers.
 */
function listRefusedPlacesOf(db: Connection, lines: LedgerLine[]): BatchPlace[] {
  const invoiceNos = lines.flatMap(({ invoiceNo }) => invoiceNo || [])
  return [...readRivalVersions(db, 'reimbursement_batch')].flatMap(([syncUid, batch]) => {
    const isHere = db.get('SELECT 1 FROM reimbursement_batch WHERE sync_uid = ?', [syncUid])
    if (isHere || !mayHaveArrived(batch)) return []
    const report = parseJsonRecord(textOf(batch.report_json)) as
      | ReimbursementBatchReport
      | undefined
    const batchNo = textOf(batch.batch_no)
    return (report?.detailRows ?? [])
      .filter(({ invoiceNo }) => invoiceNos.includes(invoiceNo))
      .map(({ invoiceNo, payeeName }) => ({ batchNo, invoiceNo, payeeName }))
  })
}

/** A restored backup knows neither of later pushes nor of the batches that were made for them. */
function forgottenPushesOf(db: Connection, lines: LedgerLine[], isRepeat: boolean): PushDoubt[] {
  const oldLines = lines.filter((line) => !isYoungerThanRestore(dayOf(db, line)))
  const unknown = [
    !isRepeat && lines.some(({ date }) => isPushUntraced(date)) && '本批次是否推送过',
    oldLines.length && '本批次的报账是否已在别的批次推送过',
  ].filter(Boolean)
  const payees = oldLines.map(({ payeeName }) => payeeName)
  return unknown.length
    ? [naming(payees, `恢复过备份，无法确定${unknown.join('，也无法确定')}，${PUSH_IF_ABSENT}`)]
    : []
}

/** Of the bill, or where it names none, of its entry. */
function dayOf(db: Connection, line: LedgerLine): string {
  if (line.sourceType !== 'invoice') return journeys?.registrationDayOf(db, line) ?? ''
  const { invoice_date, created_at } = readInvoiceOf(db, line)
  return coerceInvoiceDate(invoice_date, now()) ?? textOf(created_at).slice(0, 10)
}

/** A scan may come when the invoice has left 发票登记, where its notes are read, or to the other PC. */
function advanceClaimsOf(db: Connection, lines: LedgerLine[]): PushDoubt[] {
  const rivals = readRivalVersions(db, 'invoice')
  const claims = lines.flatMap((line) => {
    const { payeeName } = line
    const invoice = readInvoiceOf(db, line)
    const rival = rivals.get(textOf(invoice.sync_uid)) ?? {}
    return [invoice, rival]
      .flatMap((version) => claimantsPassedOver(payeeName, version))
      .map((claimant) => ({ claimant, payeeName, name: invoiceNameOf(line) }))
  })
  const groups = Map.groupBy(claims, ({ claimant, payeeName }) => `${claimant}\n${payeeName}`)
  return [...groups.values()].map((own) => {
    const [{ claimant, payeeName }] = own
    return naming(
      own.map(({ name }) => name),
      `“${claimant}”扫码登记了由本人垫付的发票，本批仍付给“${payeeName}”，请核对应付给谁。要付给“${claimant}”，请撤销该批，改正发票的收款人，再重新报账。`,
    )
  })
}

function describeAccountChange(db: Connection, line: LedgerLine): string | undefined {
  const known = listAccountsOf(db, line.payeeName).flatMap(
    ({ payee_account }) => normalizeAccount(payee_account) || [],
  )
  if (!known.length || known.includes(normalizeAccount(line.payeeAccount))) return undefined
  const remedy =
    line.sourceType === 'travel' ? '撤销该批后重新报账' : '撤销该批，改正发票的账号，再重新报账'
  return `“${line.payeeName}”在「银行账号」里是 ${known.join('、')}，本批仍付到 ${line.payeeAccount}。要付到新账号，请${remedy}。`
}

function mayHaveBeenPushed(db: Connection, batchNo: string): boolean {
  const batch = readReimbursementBatchState(db, batchNo)
  return (
    batch !== undefined &&
    (mayHaveArrived(batch) || isPushUntraced(textOf(batch.reimbursement_date)))
  )
}

function payeesByBatch(places: BatchPlace[]) {
  return [...Map.groupBy(places, ({ batchNo }) => batchNo)].map(
    ([batchNo, own]) => [batchNo, own.map(({ payeeName }) => payeeName)] as const,
  )
}

function invoiceNameOf({ payeeName, invoiceNo }: Pick<BatchPlace, 'payeeName' | 'invoiceNo'>) {
  return `${payeeName}的发票 ${invoiceNo}`.trim()
}

/** All of them, as whoever is left out may be paid twice. */
function naming(names: readonly string[], advice: string): PushDoubt {
  return { advice, names: distinct(names) }
}

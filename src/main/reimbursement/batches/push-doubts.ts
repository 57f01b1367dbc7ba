/** Why a batch should not be pushed unseen: it may pay twice, the wrong payee, or to an old card. */

import { normalizeAccount } from '../../../shared/identity.ts'
import { claimantsPassedOver } from '../../../shared/invoices/advance-claims.ts'
import { coerceInvoiceDate } from '../../../shared/invoices/invoice-date.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { distinct } from '../../../shared/lists.ts'
import type { LedgerLine, ReimbursementBatchReport } from '../../../shared/reimbursement/batches.ts'
import { type BatchPlace, placesUnknownTo } from '../../../shared/reimbursement/ledger.ts'
import { mayHaveArrived } from '../../../shared/reimbursement/pushes.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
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

const NAMED = 5
const PUSH_IF_ABSENT = '请先到一体化核对，确认没有再推送，避免重复支付。'
const DELETE_IF_PRESENT =
  '那一批推送过或可能推送过，请先到一体化核对，如已有这些记录请先删除，避免重复支付。'
let journeys: JourneyChecks | undefined

/** The room that knows lies above and hands them in. */
export function useJourneyChecks(checks: JourneyChecks) {
  journeys = checks
}

/** One sentence for each reason, the gravest first; in an ordinary month there is none. */
export function listPushDoubts(db: Connection, batchNo: string): string[] {
  const lines = listBatchDetailRows(db, batchNo)
  const isRepeat = mayHaveArrived(readReimbursementBatchState(db, batchNo) ?? {})
  return [
    ...(isRepeat ? [`本批次已经推送过或结果未确认，${PUSH_IF_ABSENT}`] : []),
    ...revertedPushesOf(db, lines),
    ...otherPushesOf(db, lines),
    ...rivalPaymentsOf(db, lines),
    ...forgottenPushesOf(db, lines, isRepeat),
    ...advanceClaimsOf(db, lines),
    ...lines.flatMap((line) => journeys?.describeChange(db, line) ?? []),
    ...distinct(lines.flatMap((line) => describeAccountChange(db, line) ?? [])),
  ]
}

/** The other PC may have pushed a batch before it heard that this one had reverted it. */
function revertedPushesOf(db: Connection, lines: LedgerLine[]): string[] {
  const reverted = payeesByBatch(listRevertedPlacesOf(db, lines))
  return reverted.flatMap(([batchNo, payees]) => {
    // By the other PC's batch, which says nothing of this one. It stays known only if it was pushed.
    const isNumberTaken = listBatchDetailRows(db, batchNo).length > 0
    if (!isNumberTaken && !mayHaveBeenPushed(db, batchNo)) return []
    return `${payees}的报账曾在已撤销的批次 ${batchNo} 中，${DELETE_IF_PRESENT}`
  })
}

/** Of invoices that both PCs had reimbursed, and of those that were deleted and entered again. */
function otherPushesOf(db: Connection, lines: LedgerLine[]): string[] {
  const places = [
    ...lines.flatMap((line) => listOutvotedPlacesOf(db, line)),
    ...listPlacesBeforeDeletionOf(db, lines),
  ]
  return [...Map.groupBy(places, ({ batchNo }) => batchNo)].flatMap(([batchNo, own]) => {
    if (!mayHaveBeenPushed(db, batchNo)) return []
    // All of them, for that batch may also hold records that must stay.
    const invoices = own
      .map(({ payeeName, invoiceNo }) => `${payeeName}的发票${invoiceNo && ` ${invoiceNo} `}`)
      .join('、')
      .replaceAll(' 、', '、')
    return `${invoices}也在批次 ${batchNo} 中报过账，${DELETE_IF_PRESENT}`
  })
}

/** Until the user has decided, this PC's ledger knows nothing of the other one's batches. */
function rivalPaymentsOf(db: Connection, lines: LedgerLine[]): string[] {
  const rivals = readRivalVersions(db, 'invoice')
  const places = lines.flatMap((line) => {
    const invoice = readInvoiceOf(db, line)
    const rival = rivals.get(textOf(invoice.sync_uid))
    return rival ? placesUnknownTo(invoice, rival) : []
  })
  return payeesByBatch([...places, ...listRefusedPlacesOf(db, lines)]).map(
    ([batchNo, payees]) =>
      `${payees}的单据在另一台电脑上已由批次 ${batchNo} 报账，请先在「同步数据」里处理冲突（可能列在另一台电脑上），并到一体化核对，避免重复支付。`,
  )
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
function forgottenPushesOf(db: Connection, lines: LedgerLine[], isRepeat: boolean): string[] {
  const oldLines = lines.filter((line) => !isYoungerThanRestore(dayOf(db, line)))
  const payees = namesOf(oldLines.map(({ payeeName }) => payeeName))
  const unknown = [
    !isRepeat && lines.some(({ date }) => isPushUntraced(date)) && '本批次是否推送过',
    payees && `${payees}的报账是否已在别的批次推送过`,
  ].filter(Boolean)
  return unknown.length
    ? [`恢复过备份，无法确定${unknown.join('，也无法确定')}，${PUSH_IF_ABSENT}`]
    : []
}

/** Of the bill, or where it names none, of its entry. */
function dayOf(db: Connection, line: LedgerLine): string {
  if (line.sourceType !== 'invoice') return journeys?.registrationDayOf(db, line) ?? ''
  const { invoice_date, created_at } = readInvoiceOf(db, line)
  return coerceInvoiceDate(invoice_date, now()) ?? textOf(created_at).slice(0, 10)
}

/** A scan may come when the invoice has left 发票登记, where its notes are read, or to the other PC. */
function advanceClaimsOf(db: Connection, lines: LedgerLine[]): string[] {
  const rivals = readRivalVersions(db, 'invoice')
  const claims = lines.flatMap((line) => {
    const { payeeName, invoiceNo } = line
    const invoice = readInvoiceOf(db, line)
    const rival = rivals.get(textOf(invoice.sync_uid)) ?? {}
    return [invoice, rival]
      .flatMap((version) => claimantsPassedOver(payeeName, version))
      .map((claimant) => ({ claimant, payeeName, invoiceNo }))
  })
  const groups = Map.groupBy(claims, ({ claimant, payeeName }) => `${claimant}\n${payeeName}`)
  return [...groups.values()].map((own) => {
    const [{ claimant, payeeName }] = own
    const invoices = namesOf(own.map(({ invoiceNo }) => invoiceNo))
    return `“${claimant}”扫码登记发票 ${invoices} 由本人垫付，本批仍付给“${payeeName}”，请核对应付给谁。要付给“${claimant}”，请撤销该批，改正发票的收款人，再重新报账。`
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

/** Each batch with the names of those who stand in it as one text. */
function payeesByBatch(places: BatchPlace[]) {
  return [...Map.groupBy(places, ({ batchNo }) => batchNo)].map(([batchNo, own]) => [
    batchNo,
    namesOf(own.map(({ payeeName }) => payeeName)),
  ])
}

function namesOf(all: string[]): string {
  const names = distinct(all)
  return names.slice(0, NAMED).join('、') + (names.length > NAMED ? '等' : '')
}

/** What belongs to a batch is read from the ledgers: a partly reimbursed invoice names no batch. */

import type { BatchDetailRow, LedgerLine } from '../../../shared/reimbursement/batches.ts'
import {
  amountToCents,
  type BatchPlace,
  INVOICE_OPEN,
  INVOICE_REIMBURSED,
  isInvoiceOpen,
  parseReimbursementEntries,
  placeOf,
  type ReimbursementLedgerEntry,
  snapshotOf,
  summarizeInvoiceLedger,
} from '../../../shared/reimbursement/ledger.ts'
import { type StoredRow, type TableRow, textOf } from '../../../shared/reimbursement/tables.ts'
import type { StoredValues } from '../../../shared/sync/changes.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import {
  cancelReimbursementSourcesOfBatch,
  listCancelledPlacesOfSource,
  listReimbursementSourceItems,
} from './source-items.ts'

const STILL_OPEN = { status: INVOICE_OPEN, reimbursement_date: null, batch_no: null }

export function appendInvoiceReimbursementEntry(
  db: Connection,
  invoiceId: number,
  date: string,
  batchNo: string,
  line: BatchDetailRow,
) {
  const invoice = db.get<StoredRow>('SELECT * FROM invoice WHERE id = ?', [invoiceId])
  if (!invoice || !isInvoiceOpen(invoice)) throw new Error('发票状态已改变，请刷新后重新生成报账表')
  const { entries, remaining } = summarizeInvoiceLedger(invoice)
  const cents = amountToCents(line.amount)
  if (cents <= 0 || cents > remaining)
    throw new Error('本次报账金额超过剩余可报金额，请重新生成报账表')
  if (entries.some((entry) => entry.batchNo === batchNo)) throw new Error('该发票已存在此报账批次')

  entries.push({ batchNo, date, cents, snapshot: snapshotOf(line) })
  updateRow(db, 'invoice', invoiceId, {
    reimbursement_entries: JSON.stringify(entries),
    ...(cents === remaining
      ? { status: INVOICE_REIMBURSED, reimbursement_date: date, batch_no: batchNo }
      : STILL_OPEN),
    reimbursement_subject: line.reimbursementSubject,
    summary: line.summary,
    dept_eco_class: line.deptEcoClass,
  })
}

/** The lines that are not reverted, of one batch or of all: invoices first, then travel. */
export function listBatchDetailRows(db: Connection, batchNo?: string): LedgerLine[] {
  const lines: LedgerLine[] = []
  for (const invoice of listLedgers(db))
    for (const entry of parseReimbursementEntries(invoice)) {
      if (entry.cancelled || (batchNo !== undefined && entry.batchNo !== batchNo)) continue
      lines.push({
        id: invoice.id,
        sourceType: 'invoice',
        sourceId: invoice.id,
        batchNo: entry.batchNo,
        date: textOf(entry.date),
        amount: entry.cents / 100,
        ...entry.snapshot,
      })
    }
  return lines.concat(listReimbursementSourceItems(db, batchNo))
}

/** Without values for a journey. */
export function readInvoiceOf(db: Connection, { sourceType, sourceId }: LedgerLine): TableRow {
  const sql = 'SELECT * FROM invoice WHERE id = ?'
  return (sourceType === 'invoice' && db.get<TableRow>(sql, [sourceId])) || {}
}

/** The reverted batches that held an invoice or a journey of these lines before, on either PC. */
export function listRevertedPlacesOf(db: Connection, lines: LedgerLine[]): BatchPlace[] {
  const rivals = readRivalVersions(db, 'invoice')
  return lines.flatMap((line) => {
    const { sourceType, sourceId } = line
    if (sourceType !== 'invoice') return listCancelledPlacesOfSource(db, sourceType, sourceId)
    return listEntriesOnEitherPc(db, line, rivals)
      .filter(({ cancelled, outvoted }) => cancelled && !outvoted)
      .map(placeOf)
  })
}

/** The batches in which the other PC, or this one, had reimbursed invoices of these lines too. */
export function listOutvotedPlacesOf(db: Connection, lines: LedgerLine[]): BatchPlace[] {
  const rivals = readRivalVersions(db, 'invoice')
  return lines.flatMap((line) =>
    listEntriesOnEitherPc(db, line, rivals)
      .filter(({ outvoted }) => outvoted)
      .map(placeOf),
  )
}

/** The batches that an invoice of these lines no longer knows, as it was deleted and entered again. */
export function listPlacesBeforeDeletionOf(db: Connection, lines: LedgerLine[]): BatchPlace[] {
  const invoices = lines.filter(
    ({ sourceType, invoiceNo }) => sourceType === 'invoice' && invoiceNo,
  )
  const rivals = readRivalVersions(db, 'invoice')
  const knownBatches = new Map(
    invoices.map((line) => [
      line.invoiceNo,
      listEntriesOnEitherPc(db, line, rivals).map(({ batchNo }) => batchNo),
    ]),
  )
  const places = db.all<BatchPlace>(
    `
    SELECT batch_no AS batchNo, line.value ->> 'invoiceNo' AS invoiceNo,
      line.value ->> 'payeeName' AS payeeName
    FROM reimbursement_batch,
      json_each(iif(json_valid(report_json), report_json, '{}'), '$.detailRows') AS line
    WHERE invoiceNo IN (SELECT value FROM json_each(?))`,
    [JSON.stringify([...knownBatches.keys()])],
  )
  return places.filter(({ batchNo, invoiceNo }) => !knownBatches.get(invoiceNo)?.includes(batchNo))
}

/** What the batch has lost of its invoices: their numbers, and the batches that pay them now. */
export function listInvoicesOutvotedFrom(db: Connection, batchNo: string) {
  return listLedgers(db).flatMap(({ id, ...invoice }) => {
    const entries = parseReimbursementEntries(invoice)
    const lost = entries.find((entry) => entry.batchNo === batchNo && entry.outvoted)
    if (!lost) return []
    const { invoiceNo, payeeName } = lost.snapshot
    const paying = entries.filter(({ cancelled }) => !cancelled)
    return { name: invoiceNo || payeeName, payingBatches: paying.map((it) => it.batchNo) }
  })
}

/** Answers how many lines it cancelled. */
export function revertReimbursementBatch(db: Connection, batchNo: string): number {
  if (!batchNo) throw new Error('批次号为空')
  let count = 0
  for (const invoice of listLedgers(db)) {
    const entries = parseReimbursementEntries(invoice)
    const entry = entries.find((entry) => entry.batchNo === batchNo && !entry.cancelled)
    if (!entry) continue
    entry.cancelled = true
    updateRow(db, 'invoice', invoice.id, {
      reimbursement_entries: JSON.stringify(entries),
      ...STILL_OPEN,
    })
    count += 1
  }
  return count + cancelReimbursementSourcesOfBatch(db, batchNo)
}

/** The other PC's batches count before the user has decided between the versions, too. */
function listEntriesOnEitherPc(
  db: Connection,
  line: LedgerLine,
  rivals: ReadonlyMap<string, StoredValues>,
): ReimbursementLedgerEntry[] {
  const invoice = readInvoiceOf(db, line)
  const entries = parseReimbursementEntries(invoice)
  const further = parseReimbursementEntries(rivals.get(textOf(invoice.sync_uid)) ?? {})
  return entries.concat(
    further.filter(({ batchNo }) => !entries.some((entry) => entry.batchNo === batchNo)),
  )
}

function listLedgers(db: Connection): StoredRow[] {
  return db.all(`
    SELECT id, reimbursement_entries
    FROM invoice
    WHERE reimbursement_entries <> '[]'
    ORDER BY id`)
}

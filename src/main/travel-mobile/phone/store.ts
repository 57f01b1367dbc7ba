/** The table of the captures that the cloud has delivered. */

import { formatLocalDateTime } from '../../../shared/dates.ts'
import { readWholeNumber } from '../../../shared/numbers.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  decorateCaptureForDisplay,
  readCloudNumber,
} from '../../../shared/travel-mobile/capture-reading.ts'
import {
  CAPTURE_TEXT_COLUMNS,
  type CaptureRow,
  type CaptureSyncState,
  type MobileInvoiceCapture,
  type PendingCapture,
  type PendingCaptures,
} from '../../../shared/travel-mobile/captures.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../../app/database/index.ts'
import { listOf } from './cloud.ts'

const TABLE = 'mobile_invoice_captures'
/**
 * States that a new delivery doesn't undo. `ack_failed` is among them because the invoice is
 * registered, even though the cloud wasn't told.
 */
const FINAL_STATES: CaptureSyncState[] = ['imported', 'ignored', 'ack_failed']
/**
 * `IS NOT` also lets a null status through; with `<>` the comparison would give null and such
 * captures would never be imported.
 */
const IS_IMPORTABLE = `sync_state = 'pending' AND status IS NOT 'buyer_mismatch'`

export function upsertMobileCapture(db: Connection, capture: MobileInvoiceCapture) {
  const id = toTrimmedText(capture.id)
  if (!id) throw new Error('缺少扫码记录ID')
  const pulledAt = now().toISOString()
  const columns = deliveredColumns(capture, pulledAt)
  const state = capture.status === 'buyer_mismatch' ? 'buyer_mismatch' : 'pending'
  const known = db.get<CaptureRow>(`SELECT sync_state FROM ${TABLE} WHERE id = ?`, [id])
  if (known) {
    const isFinal = FINAL_STATES.includes(known.sync_state)
    // The delivered data is refreshed in any case; only the state is guarded. An ignored capture
    // that is delivered as pending stays ignored, while a `buyer_mismatch` one becomes pending
    // once its buyer fits.
    updateRow(db, TABLE, id, { ...columns, sync_state: isFinal ? known.sync_state : state })
  } else
    insertRow(db, TABLE, {
      ...columns,
      id,
      tenant_id: textOrNull(capture.tenant_id),
      sync_state: state,
      created_at: textOrNull(capture.created_at) || pulledAt,
    })
}

/** Newest first. */
export async function listPendingCaptures(): Promise<PendingCapture[]> {
  // `julianday` compares moments, not text: `2025-03-10T09:00:00` and `2025-03-10 09:00:00` are
  // equal to it but would sort apart as strings. `rowid` settles ties.
  const rows = (await getDatabase()).all<CaptureRow>(`
    SELECT *
    FROM ${TABLE}
    WHERE sync_state IN ('pending', 'buyer_mismatch')
    ORDER BY julianday(created_at) DESC, julianday(synced_at) DESC, rowid DESC`)
  return rows.map(decorateCaptureForDisplay)
}

/** Oldest first. */
export function listImportableCaptures(db: Connection) {
  // Leaves out the `buyer_mismatch` captures that `listPendingCaptures` shows, for they wait for
  // the user and not for the import.
  return db.all<Pick<CaptureRow, 'id' | 'invoice_no' | 'seller_name'>>(`
    SELECT id, invoice_no, seller_name
    FROM ${TABLE}
    WHERE ${IS_IMPORTABLE}
    ORDER BY julianday(created_at), julianday(synced_at), rowid`)
}

/**
 * Undefined also for a capture that exists but is imported, ignored or meant for another buyer.
 * The import relies on this when it looks again after the download.
 */
export function findImportableCapture(db: Connection, id: string): PendingCapture | undefined {
  const row = db.get<CaptureRow>(`SELECT * FROM ${TABLE} WHERE id = ? AND ${IS_IMPORTABLE}`, [id])
  return row && decorateCaptureForDisplay(row)
}

/**
 * Runs on the caller's connection, so the mark belongs to the same transaction as the invoice it
 * points to.
 */
export function markCaptureImported(db: Connection, id: string, invoiceId: number) {
  const imported_at = formatLocalDateTime(now())
  editCapture(db, id, { sync_state: 'imported', local_invoice_id: invoiceId, imported_at })
}

export async function ignoreMobileCapture(id: string): Promise<PendingCaptures> {
  // A final state, so the capture doesn't come back with the next pull.
  await transact((db) => editCapture(db, toTrimmedText(id), { sync_state: 'ignored' }))
  return { items: await listPendingCaptures() }
}

export function editCapture(db: Connection, id: string, changes: Row) {
  // Stands after the changes, so a caller can't set `updated_at` itself.
  updateRow(db, TABLE, id, { ...changes, updated_at: formatLocalDateTime(now()) })
}

function deliveredColumns(capture: MobileInvoiceCapture, pulledAt: string): Row {
  // Blank values are passed over: with an empty `reimburser_name` and `paid_by` filled in, the
  // latter is taken. When none has text the result is '', not null.
  const firstText = (...names: string[]) =>
    names.map((name) => toTrimmedText(capture[name])).find(Boolean) ?? ''
  // The text columns come first, so a column named again below gets the value given there.
  return {
    ...Object.fromEntries(CAPTURE_TEXT_COLUMNS.map((name) => [name, textOrNull(capture[name])])),
    total_amount: readCloudNumber(capture.total_amount),
    amount_without_tax: readCloudNumber(capture.amount_without_tax),
    tax_amount: readCloudNumber(capture.tax_amount),
    verify_result_json: JSON.stringify(capture.verify_result ?? null),
    raw_json: JSON.stringify(capture),
    attachments_json: JSON.stringify(listOf(capture.attachments)),
    reimburser_name: firstText('reimburser_name', 'advance_payee_name', 'paid_by'),
    account_subject: firstText('account_subject', 'accountSubject'),
    version: readWholeNumber(capture.version) ?? 1,
    synced_at: pulledAt,
    updated_at: firstText('updated_at') || pulledAt,
  }
}

function textOrNull(value: unknown): string | null {
  // `==` catches undefined as well, so a field the cloud left out is stored as null. An empty
  // string stays empty, and 0 becomes `0`.
  return value == null ? null : String(value)
}

import { distinct } from '../../../shared/lists.ts'
import { sumMoney } from '../../../shared/money.ts'
import { periodOfKey } from '../../../shared/periods.ts'
import type { ArchivedInvoiceFilter, BatchSummary } from '../../../shared/reimbursement/batches.ts'
import { INVOICE_REIMBURSED } from '../../../shared/reimbursement/ledger.ts'
import { mayHaveArrived } from '../../../shared/reimbursement/pushes.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import type { Connection } from '../../app/database/index.ts'
import { arePushesKnown } from '../../app/restore-marker/index.ts'
import { listBatchDetailRows } from '../ledger/installments.ts'
import { containing, type Filter, selectRows } from '../repositories/table.ts'
import { type PushRecord, withRivalPushes } from './batch-row.ts'

/** The latest first; a reverted batch has no lines, and so is not among them. */
export function listBatches(db: Connection, yearMonth?: string): BatchSummary[] {
  const states = readPushStates(db)
  const lines = listBatchDetailRows(db).filter(
    ({ batchNo, date }) => batchNo && date.startsWith(yearMonth ?? ''),
  )
  const batches = [...Map.groupBy(lines, ({ batchNo }) => batchNo)]
  const months = distinct(batches.map(([, [{ date }]]) => date.slice(0, 7)))
  const untracedMonths = new Set(months.filter(isPushUntraced))
  return batches
    .sort(([a], [b]) => (a < b ? 1 : -1))
    .map(([batchNo, own]) => ({
      ...states.get(batchNo),
      batch_no: batchNo,
      cnt: own.length,
      total_amount: sumMoney(own.map(({ amount }) => amount)),
      date: own[0].date,
      ...(own.every(({ sourceType }) => sourceType !== 'invoice') && { isTravelOnly: true }),
      ...(untracedMonths.has(own[0].date.slice(0, 7)) && { isPushUntraced: true }),
    }))
}

/** Whether a batch of this day may have been pushed without any trace here. */
export function isPushUntraced(date: string): boolean {
  return !arePushesKnown(periodOfKey(date))
}

/** Only fully reimbursed invoices, each under the batch of its last installment. */
export function listArchivedInvoices(
  db: Connection,
  { yearMonth, batchNo, keyword }: ArchivedInvoiceFilter,
): StoredRow[] {
  const filters: Filter[] = [
    ['status = ?', INVOICE_REIMBURSED],
    ['substr(reimbursement_date, 1, 7) = ?', yearMonth],
    ['batch_no = ?', batchNo],
    containing(keyword, ['invoice_no', 'seller_name', 'payee_name']),
  ]
  return selectRows(db, 'invoice', filters, 'reimbursement_date DESC, batch_no DESC, id DESC')
}

function readPushStates(db: Connection): Map<string, Partial<BatchSummary>> {
  const rows = db.all<PushRecord>(`
    SELECT batch_no, sync_uid, import_path, import_status, push_status, push_started_at,
      push_finished_at, push_message, last_error, push_result_json
    FROM reimbursement_batch`)
  return new Map(
    withRivalPushes(db, rows).map((row) => {
      const { push_result_json: _result, sync_uid: _identity, ...state } = row
      return [row.batch_no, { ...state, ...(mayHaveArrived(row) && { mayHaveArrived: true }) }]
    }),
  )
}

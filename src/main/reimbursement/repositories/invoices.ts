/*
 * Finds, stores, changes and deletes invoices on top of the generic table repository, adding the
 * rules that tie an invoice to its installments, its look-alikes and its file. Rows that are read
 * pass through `withReimbursedAmounts`; rows that are written first get the usual spellings and
 * lose the ledger's fields. Insert and update keep `dup_warning_id` naming a similar invoice, and
 * delete looks for a new one where the deleted invoice was named. Delete opens its own
 * transaction, while the other methods work on the connection they are given.
 */
import { softDuplicateQueryOf } from '../../../shared/invoices/soft-duplicates.ts'
import {
  hasActiveInstallment,
  INVOICE_REIMBURSED,
  initialReimbursementEntriesJson,
  lowerPayAmount,
  SET_BY_BATCHES,
  withReimbursedAmounts,
} from '../../../shared/reimbursement/ledger.ts'
import {
  type StoredRow,
  type TableQuery,
  type TableRow,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { resolveCheckedPath } from '../../app/instance/index.ts'
import { moveInvoiceFileToTrash, restoreInvoiceFileFromTrash } from '../files.ts'
import { spellAsInDictionary } from '../payee-accounts.ts'
import {
  findSoftDuplicate,
  normalizeBlanksForInsert,
  SOFT_DUP_KEY_COLUMNS,
} from './invoice-duplicates.ts'
import { containing, createTableRepository, type Filter, selectRows, withoutKeys } from './table.ts'

/** Pages send back the row they read; these are the ledger's and never theirs to write. */
const LEDGER_FIELDS = ['reimbursement_entries', 'reimbursed_amount', 'remaining_amount']
/**
 * Added to the guarded columns once the stored invoice has an active installment. `pay_amount` is
 * the one with a way out, through `lowerPayAmount`.
 */
const FIXED_BY_INSTALLMENTS = [
  'pay_amount',
  'total_amount',
  'invoice_no',
  'invoice_code',
  'seller_tax_no',
  'seller_name',
]

const table = createTableRepository('invoice')

export const invoiceRepository = {
  findAll: (db: Connection) => table.findAll(db).map(withReimbursedAmounts),
  findById(db: Connection, id: number) {
    const invoice = table.findById(db, id)
    return invoice && withReimbursedAmounts(invoice)
  },
  search: searchInvoices,
  insert: insertInvoice,
  update: updateInvoice,
  delete: deleteInvoice,
}

function searchInvoices(db: Connection, { keyword, status, startDate, endDate }: TableQuery) {
  const filters: Filter[] = [
    containing(keyword, ['invoice_no', 'seller_name', 'payee_name', 'remark']),
    ['status = ?', status],
    ['invoice_date >= ?', startDate],
    ['invoice_date <= ?', endDate],
  ]
  return selectRows(db, 'invoice', filters, 'id DESC').map(withReimbursedAmounts)
}

/**
 * A row that arrives as already reimbursed gets entries computed here, never the ones it was sent
 * with. A `dup_warning_id` from the caller wins over the search; null or a missing one starts it.
 */
function insertInvoice(db: Connection, row: TableRow): number {
  const invoice = withoutKeys(withUsualSpellings(db, row), ...LEDGER_FIELDS, 'sync_uid')
  if (invoice.status === INVOICE_REIMBURSED)
    invoice.reimbursement_entries = initialReimbursementEntriesJson(invoice)
  const suspect = invoice.dup_warning_id ?? softDuplicateIdOf(db, invoice)
  return table.insert(db, suspect ? { ...invoice, dup_warning_id: suspect } : invoice)
}

function updateInvoice(db: Connection, id: number, changes: TableRow) {
  const patch = withoutKeys(withUsualSpellings(db, changes), ...LEDGER_FIELDS)
  // An unknown id gives an empty row, so the checks below compare against nothing instead of
  // failing.
  const stored: TableRow = table.findById(db, id) ?? {}
  // Pages may send whole rows back, so a column counts as changed only when its text differs from
  // the stored one, not because it is present.
  const isChanged = (column: string) =>
    column in patch && textOf(patch[column]) !== textOf(stored[column])
  const hasInstallment = hasActiveInstallment(stored)
  // Stays falsy unless an installment exists and the pay amount really changes; `Object.assign`
  // below then adds nothing.
  const lowered =
    hasInstallment && isChanged('pay_amount') && lowerPayAmount(stored, patch.pay_amount)
  const guarded = [...SET_BY_BATCHES, ...(hasInstallment ? FIXED_BY_INSTALLMENTS : [])]
  if (guarded.some((column) => isChanged(column) && !(lowered && column === 'pay_amount')))
    throw new Error('该字段关联报账记录，请先撤销相关批次再修改')
  Object.assign(patch, lowered)
  // Runs on the presence of a key column, changed or not. A `dup_warning_id` in the patch, even
  // null, is left alone. The search needs stored and patched values together, and excludes this id
  // so that the invoice cannot match itself.
  if (SOFT_DUP_KEY_COLUMNS.some((column) => column in patch) && patch.dup_warning_id === undefined)
    patch.dup_warning_id = softDuplicateIdOf(db, { ...stored, ...patch }, id)
  table.update(db, id, patch)
}

/**
 * Without a spelling from the dictionary the payee name stays as the blank handling left it.
 */
function withUsualSpellings(db: Connection, row: TableRow): TableRow {
  const payee = row.payee_name && spellAsInDictionary(db, row.payee_name)
  return { ...normalizeBlanksForInsert(row), ...(payee && { payee_name: payee }) }
}

/** Row and file go together, or both stay. */
async function deleteInvoice(id: number) {
  // Declared outside the transaction so that the `catch` still knows of a moved file when the
  // commit itself fails.
  let trashed: { from: string; to: string } | undefined
  try {
    await transact((db) => {
      const invoice = table.findById(db, id)
      if (!invoice) return
      if (hasActiveInstallment(invoice)) throw new Error('该发票已有报账记录，请先撤销相关批次')
      // Deleted directly, because `table.delete` would open a transaction of its own.
      db.run('DELETE FROM invoice WHERE id = ?', [id])
      renewSuspicions(db, id)
      // The move comes last since a rollback cannot undo it; an error in the steps above leaves
      // the file where it was.
      const to = moveInvoiceFileToTrash(invoice.file_path)
      if (to) trashed = { from: resolveCheckedPath(invoice.file_path), to }
    })
  } catch (failure) {
    if (trashed) putFileBack(trashed, failure)
    throw failure
  }
}

/** The next invoice may get the deleted one's number, so no mark may go on naming it. */
function renewSuspicions(db: Connection, deletedId: number) {
  // Must run after the row is gone, or the search could find the deleted invoice again. With no
  // other match the mark becomes null.
  const marked = db.all<StoredRow>('SELECT * FROM invoice WHERE dup_warning_id = ?', [deletedId])
  for (const invoice of marked)
    table.update(db, invoice.id, { dup_warning_id: softDuplicateIdOf(db, invoice, invoice.id) })
}

/**
 * When the file is back, the caller rethrows the first failure. When this fails too, both errors
 * travel together, and the message says where the file now lies.
 */
function putFileBack({ from, to }: { from: string; to: string }, failure: unknown) {
  try {
    restoreInvoiceFileFromTrash(to, from)
  } catch (restoreFailure) {
    throw new AggregateError(
      [failure, restoreFailure],
      `删除发票失败：${messageOf(failure)}；附件恢复失败：${messageOf(restoreFailure)}。附件保留在：${to}`,
    )
  }
}

function softDuplicateIdOf(db: Connection, invoice: TableRow, excludeId?: number): number | null {
  return findSoftDuplicate(db, softDuplicateQueryOf(invoice, excludeId))?.id ?? null
}

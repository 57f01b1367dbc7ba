/*
 * Stores the rows of a workbook in one of the importable tables. The sheet is read into records
 * first; then, in one transaction, each record passes through its table's rule, removes a
 * colliding row if the strategy is overwrite, and is inserted. An error at any record therefore
 * leaves nothing stored. The subject push and the forgetting of the chosen file wait until the
 * transaction has succeeded.
 */
import { parseNumberLoose, roundMoney } from '../../../shared/money.ts'
import {
  hasActiveInstallment,
  INVOICE_REIMBURSED,
  initialReimbursementEntriesJson,
} from '../../../shared/reimbursement/ledger.ts'
import {
  budgetUnitShortOf,
  yearMonthFromSettleDate,
} from '../../../shared/reimbursement/payment-vouchers.ts'
import {
  type DuplicateStrategy,
  type ImportRecord,
  type ImportTable,
  parseCommonFlag,
  resolveImportMapping,
  type TableImportCounts,
  type TableImportRequest,
} from '../../../shared/reimbursement/table-import.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'
import { type Connection, quoteIdentifier, transact, updateRow } from '../../app/database/index.ts'
import { withClaimedAccount } from '../payee-accounts.ts'
import { normalizeBlanksForInsert } from '../repositories/invoice-duplicates.ts'
import { scheduleAccountSubjectCloudPush } from '../subject-push.ts'
import { forgetChosenImportFile } from './chosen-file.ts'
import { readImportRecords } from './sheet.ts'

/** The column by which a row of the sheet collides with a stored one. */
const UNIQUE_COLUMNS: Partial<Record<ImportTable, string>> = {
  invoice: 'invoice_no',
  bank_account: 'payee_account',
  account_subject: 'name',
}

/** What a table makes of a record before it is stored. */
const TABLE_RULES: Partial<
  Record<ImportTable, (record: ImportRecord, db: Connection) => ImportRecord>
> = {
  payment_voucher: withVoucherPeriod,
  // The flag is set even on a record without such a cell, so the insert names the column every
  // time.
  account_subject: (subject) => ({ ...subject, is_common: parseCommonFlag(subject.is_common) }),
  integration: chargeBalance,
  invoice: withInitialLedger,
  bank_account: (account, db) => withClaimedAccount(db, account),
}

/** All rows of the workbook's first sheet, or none. */
export async function importTable(request: TableImportRequest): Promise<TableImportCounts> {
  const { filePath, tableName, mapping, duplicateStrategy } = request
  const records = await readImportRecords(filePath, resolveImportMapping(tableName, mapping))
  const table = tableName as ImportTable
  // Records are stored one after another, and each sees what the earlier ones did. Under
  // overwrite, two rows with the same subject name count as 2 inserted, although the second has
  // deleted the first.
  const insertedCount = await transact((db) =>
    records.reduce((count, record) => count + storeRecord(db, table, record, duplicateStrategy), 0),
  )
  if (table === 'account_subject' && insertedCount) scheduleAccountSubjectCloudPush()
  // Reached only after success: when an import fails, the user can try the same file again without
  // choosing it anew.
  forgetChosenImportFile(filePath)
  return { insertedCount, skippedCount: records.length - insertedCount }
}

/** Answers 1, or 0 for a record that was skipped. */
function storeRecord(
  db: Connection,
  table: ImportTable,
  cells: ImportRecord,
  strategy: DuplicateStrategy,
): number {
  // The rule comes before the deletion, which has to look for the values as they will be stored.
  const record = TABLE_RULES[table]?.(cells, db) ?? cells
  if (strategy === 'overwrite') deleteCollidingRow(db, table, record)
  const columns = Object.keys(record)
  // A conflict under skip changes 0 rows, and that is the answer. DO NOTHING covers uniqueness
  // only; other constraint errors, and a duplicate under append, throw and roll back the whole
  // import.
  return db.run(
    `
    INSERT INTO ${quoteIdentifier(table)} (${columns.map(quoteIdentifier).join(', ')})
    VALUES (${columns.map(() => '?').join(', ')})
    ${strategy === 'skip' ? 'ON CONFLICT DO NOTHING' : ''}`,
    Object.values(record),
  ).changes
}

/** Not INSERT OR REPLACE: it deletes without a trace, and the other PC would never hear of it. */
function deleteCollidingRow(db: Connection, table: ImportTable, record: ImportRecord) {
  if (table === 'invoice') assertInvoiceOverwriteAllowed(db, record)
  const column = UNIQUE_COLUMNS[table]
  // Tables without a unique column delete nothing, so overwrite works like append for them.
  if (column)
    db.run(`DELETE FROM ${quoteIdentifier(table)} WHERE ${quoteIdentifier(column)} = ?`, [
      record[column],
    ])
}

function assertInvoiceOverwriteAllowed(db: Connection, invoice: ImportRecord) {
  // Looks further than the deletion, which goes by invoice_no alone: a stored invoice with the
  // same file or QR text also blocks the overwrite.
  const sameInvoices = db.all<TableRow>(
    `
    SELECT reimbursement_entries
    FROM invoice
    WHERE invoice_no = ? OR file_hash = ? OR qr_raw = ?`,
    [invoice.invoice_no, invoice.file_hash, invoice.qr_raw],
  )
  if (sameInvoices.some(hasActiveInstallment))
    throw new Error('发票已有报账记录，不能覆盖导入；请跳过重复发票或先撤销相关批次')
}

function withVoucherPeriod(voucher: ImportRecord): ImportRecord {
  // Each derived column is added only when something could be derived; otherwise the record keeps
  // what the sheet gave. A settle date of 2025-03-01 gives 202503.
  const yearMonth = yearMonthFromSettleDate(voucher.settle_date)
  const unitShort = budgetUnitShortOf(voucher.budget_unit)
  return {
    ...voucher,
    ...(yearMonth && { year_month: yearMonth }),
    ...(unitShort && { budget_unit_short: unitShort }),
  }
}

/** Books the payment against the first balance of its economic class. */
function chargeBalance(payment: ImportRecord, db: Connection): ImportRecord {
  const balance = db.get<{ id: number; reimbursed: unknown }>(
    `
    SELECT id, reimbursed_this_time AS reimbursed
    FROM balance
    WHERE dept_eco_class = ?
    ORDER BY id`,
    [payment.dept_eco_class],
  )
  if (!balance) return payment
  // The balance is read anew for each payment, so payments of one import add up: 0.1 and then 0.2
  // leave 0.3, rounded at every step.
  const reimbursed = parseNumberLoose(balance.reimbursed) + parseNumberLoose(payment.pay_amount)
  updateRow(db, 'balance', balance.id, { reimbursed_this_time: roundMoney(reimbursed) })
  return { ...payment, balance_id: balance.id }
}

function withInitialLedger(cells: ImportRecord): ImportRecord {
  const invoice = normalizeBlanksForInsert(cells)
  // Only an invoice that arrives as reimbursed starts with ledger entries, made from its own
  // cells. They are what later keeps it from being overwritten.
  if (invoice.status !== INVOICE_REIMBURSED) return invoice
  return { ...invoice, reimbursement_entries: initialReimbursementEntriesJson(invoice as TableRow) }
}

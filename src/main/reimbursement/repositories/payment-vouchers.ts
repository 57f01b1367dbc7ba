/*
 * Limits what may be written to a payment voucher and computes two of its columns from others.
 * Insert and update both pass through `writablePartOf` and then `withDerivedColumns`, so the month
 * and the short unit follow their sources. Reading and deleting are the generic repository's.
 */
import {
  budgetUnitShortOf,
  PAYMENT_VOUCHER_WRITABLE_COLUMNS,
  yearMonthFromSettleDate,
} from '../../../shared/reimbursement/payment-vouchers.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'
import { createTableRepository, type TableRepository, withoutKeys } from './table.ts'

const table = createTableRepository('payment_voucher')

export const paymentVoucherRepository: TableRepository = {
  ...table,
  insert(db, row) {
    const voucher = writablePartOf(row)
    // Checked before the null defaults are added, for with them the row would never be empty.
    if (!Object.keys(voucher).length) throw new Error('没有可写入字段')
    return table.insert(
      db,
      withDerivedColumns({ settle_date: null, budget_unit: null, ...voucher }),
    )
  },
  update: (db, id, patch) => table.update(db, id, withDerivedColumns(writablePartOf(patch))),
}

/**
 * `id` is dropped silently, while one refused column rejects the whole row.
 */
function writablePartOf(row: TableRow): TableRow {
  const voucher = withoutKeys(row, 'id')
  const refused = Object.keys(voucher).filter(
    (key) => !PAYMENT_VOUCHER_WRITABLE_COLUMNS.includes(key),
  )
  if (refused.length) throw new Error(`支付凭证字段不允许写入：${refused.join(', ')}`)
  return voucher
}

/**
 * Tests for the key, not the value: a patch without `settle_date` keeps the stored month, and one
 * that sets it to null derives the month anew.
 */
function withDerivedColumns(voucher: TableRow): TableRow {
  return {
    ...voucher,
    ...('settle_date' in voucher && { year_month: yearMonthFromSettleDate(voucher.settle_date) }),
    ...('budget_unit' in voucher && { budget_unit_short: budgetUnitShortOf(voucher.budget_unit) }),
  }
}

/*
 * Collects the repositories of the reimbursement tables under the names by which callers pick
 * them. Plain tables use the generic repository as it is; invoices and payment vouchers bring
 * their own modules. Bank accounts and direct payments are built here, from the generic methods
 * plus a search of their own.
 */
import { withAsciiBrackets } from '../../../shared/text.ts'
import { withClaimedAccount } from '../payee-accounts.ts'
import { invoiceRepository } from './invoices.ts'
import { paymentVoucherRepository } from './payment-vouchers.ts'
import {
  containing,
  createTableRepository,
  type Filter,
  selectRows,
  type TableRepository,
} from './table.ts'

/**
 * Full-width brackets in the stored name become ASCII ones for the comparison. The keyword gets
 * the same treatment, so either spelling finds the other.
 */
const NAME_WITH_ASCII_BRACKETS = `replace(replace(payee_name, '（', '('), '）', ')')`

/**
 * `satisfies` checks each value but keeps the exact keys and the more specific types, which an
 * annotation would widen.
 */
export const repos = {
  invoice: invoiceRepository,
  bankAccount: createBankAccountRepository(),
  accountSubject: createTableRepository('account_subject', 'is_common DESC, sort_order, name'),
  paymentVoucher: paymentVoucherRepository,
  voucherDetail: createTableRepository('voucher_detail'),
  comparison: createTableRepository('comparison'),
  integration: createTableRepository('integration'),
  balance: createTableRepository('balance'),
  integratedDirectPaymentEntry: createDirectPaymentRepository(
    'integrated_direct_payment_entry',
    'last_synced_at DESC',
    [
      'indicator_doc_no',
      'project_name',
      'budget_unit_name',
      'fund_nature',
      'functional_subject',
      'dept_economic_subject',
      'gov_economic_subject',
      'indicator_description',
    ],
  ),
  integratedDirectPaymentNotice: createDirectPaymentRepository(
    'integrated_direct_payment_notice',
    'voucher_date DESC, last_synced_at DESC',
    [
      'notice_no',
      'payment_voucher_no',
      'summary',
      'budget_unit_name',
      'budget_project',
      'payee_account',
      'payee_bank',
      'payee_name',
      'purpose',
    ],
  ),
  schoolRef: createTableRepository('school_ref'),
} satisfies Record<string, TableRepository>

/** The search serves a list of proposals, so it is short. */
function createBankAccountRepository(): TableRepository {
  const table = createTableRepository('bank_account', 'payee_name, id')
  return {
    ...table,
    // Insert and update both go through `withClaimedAccount` on the same connection, so what it
    // does belongs to the caller's transaction.
    insert: (db, row) => table.insert(db, withClaimedAccount(db, row)),
    update: (db, id, patch) => table.update(db, id, withClaimedAccount(db, patch)),
    // Without a keyword the condition drops out and the first 50 accounts by name are returned;
    // with one, at most 20 matches.
    search: (db, { keyword }) =>
      selectRows(
        db,
        'bank_account',
        [[`${NAME_WITH_ASCII_BRACKETS} LIKE ?`, keyword && `%${withAsciiBrackets(keyword)}%`]],
        'payee_name, id',
        keyword ? 20 : 50,
      ),
  }
}

/**
 * `latestFirst` goes into the SQL text unchanged, so it must be a constant of the code and not
 * input.
 */
function createDirectPaymentRepository(
  table: string,
  latestFirst: string,
  searchedColumns: string[],
): TableRepository {
  // `IS` answers 1 or 0 even for a null status, where `=` would answer null. Active rows therefore
  // come first, and `id` settles ties.
  const order = `sync_status IS 'active' DESC, ${latestFirst}, id DESC`
  return {
    ...createTableRepository(table, order),
    // Status and keyword must both hold, but the keyword may stand in any one of the searched
    // columns. An empty one of the two sets no limit.
    search(db, { syncStatus, keyword }) {
      const filters: Filter[] = [
        ['sync_status = ?', syncStatus],
        containing(keyword, searchedColumns),
      ]
      return selectRows(db, table, filters, order)
    },
  }
}

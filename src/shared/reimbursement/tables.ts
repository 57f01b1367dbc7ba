export type TableValue = string | number | null
/** A row of a reimbursement table, or a part of one, by column name. */
export type TableRow = Record<string, TableValue | undefined>
export type StoredRow = TableRow & { id: number }

export interface TableQuery {
  keyword?: string
  /** Of invoices. */
  status?: string
  startDate?: string
  endDate?: string
  /** Of the portal's direct-payment rows. */
  syncStatus?: string
}

export type BankAccount = {
  id: number
  payee_name: string | null
  payee_bank: string | null
  payee_account: string | null
}

/** What an invoice tells of its payee. */
export interface PayeeAccount {
  payee_name?: string | null
  payee_bank?: string | null
  payee_account?: string | null
  /** `advance` when he is paid for what he has laid out. */
  payee_type?: string | null
  /** Where it comes from, unless somebody typed it. */
  source?: string
}

/** What somebody has just typed or checked: the account with its bank, or the bank alone. */
export type ConfirmedPart = 'account' | 'bank'

export type AccountSubject = {
  id: number
  name: string | null
  sort_order: number | null
  dept_eco_class: string | null
  default_summary: string | null
  is_common: number | null
}

/** The two tables that users keep on a page of their own, and can export. */
export type DictionaryTable = 'bank_account' | 'account_subject'

export interface DictionaryExport {
  filePath: string
  count: number
}

export function defaultSubjectSummary(name: string): string {
  return `支付${name.trim()}`
}

export function textOf(value: unknown): string {
  return String(value ?? '')
}

/*
 * Decides which columns of which tables an import may fill, and checks a mapping from sheet
 * headers to columns against that list. A preview is checked against the columns of all tables
 * together, an actual import against those of its own table. Both go through the same filter,
 * which drops headers without a column and throws on a column that is not listed. Reading the
 * sheet and storing rows are left to the callers.
 */
import { PAYMENT_VOUCHER_WRITABLE_COLUMNS } from './payment-vouchers.ts'

/** From a header of the sheet to a column; a header with an empty column is not imported. */
export type ImportMapping = Record<string, string>

/** What becomes of a row that is stored already; with `append` it fails the whole import. */
export type DuplicateStrategy = 'skip' | 'overwrite' | 'append'

/**
 * Table name and mapping are plain text here; resolveImportMapping is what checks them against the
 * lists below.
 */
export interface TableImportRequest {
  filePath: string
  tableName: string
  mapping: ImportMapping
  duplicateStrategy: DuplicateStrategy
}

export interface TableImportCounts {
  insertedCount: number
  skippedCount: number
}

export type ImportRecord = Record<string, string | number | boolean | null>

/**
 * Follows the keys of the list, so a table added there is part of this type at once.
 */
export type ImportTable = keyof typeof TABLE_IMPORT_COLUMNS

/** The columns that an import may fill. */
export const TABLE_IMPORT_COLUMNS = {
  payment_voucher: PAYMENT_VOUCHER_WRITABLE_COLUMNS,
  voucher_detail: [
    'budget_unit',
    'voucher_type',
    'voucher_no',
    'subject_code',
    'subject_name',
    'debit',
    'credit',
    'summary',
    'attachment_count',
    'voucher_month',
  ],
  invoice: [
    'invoice_code',
    'invoice_no',
    'invoice_date',
    'check_code',
    'amount',
    'tax_amount',
    'total_amount',
    'total_amount_cn',
    'seller_name',
    'seller_tax_no',
    'buyer_name',
    'buyer_tax_no',
    'invoice_type',
    'status',
    'remark',
    'file_path',
    'payee_name',
    'pay_amount',
    'payee_account',
    'payee_bank',
    'subject_id',
    'archived',
    'created_at',
    'budget_project',
    'gov_eco_class',
    'dept_eco_class',
    'indicator_source',
    'school',
    'school_short',
    'school_code',
    'budget_unit',
    'reimbursement_date',
    'reimbursement_subject',
    'summary',
    'qr_raw',
    'verify_status',
    'verify_source',
    'mismatch_fields',
    'confidence',
    'drawer',
    'batch_no',
    'file_hash',
    'dup_warning_id',
    'notes',
    'ocr_raw',
    'ocr_level',
    'amount_source',
    'amount_kind',
    'payee_match_status',
    'import_status',
  ],
  integration: [
    'pay_amount',
    'summary',
    'budget_unit',
    'budget_project',
    'gov_eco_class',
    'dept_eco_class',
    'payee_name',
    'payee_account',
    'payee_bank',
    'indicator_source',
    'balance_id',
    'archived',
    'created_at',
  ],
  balance: [
    'unit_name',
    'dept_eco_class',
    'indicator_source',
    'plan_available',
    'reimbursed_this_time',
    'remaining',
    'is_public_fund',
  ],
  bank_account: ['payee_name', 'payee_account', 'payee_bank', 'created_at', 'source'],
  account_subject: [
    'name',
    'sort_order',
    'is_common',
    'budget_project',
    'gov_eco_class',
    'dept_eco_class',
    'indicator_source',
    'default_summary',
  ],
  school_ref: ['unit_code', 'unit_name', 'budget_unit', 'school_short', 'school_code', 'stage'],
} satisfies Record<string, readonly string[]>

/**
 * Names shared by several tables occur more than once, which does no harm as the list is only
 * searched.
 */
const ALL_IMPORTABLE_COLUMNS = Object.values(TABLE_IMPORT_COLUMNS).flat()

/** A preview knows no table yet, so it takes the columns of any. */
export function validatePreviewMapping(mapping: ImportMapping): Map<string, string> {
  // Passing here does not mean that a table accepts the mapping: "debit" with "seller_name" is
  // fine for a preview, but no single table has both. An empty mapping passes as well.
  return allowedMapping(mapping, ALL_IMPORTABLE_COLUMNS)
}

export function resolveImportMapping(table: string, mapping: ImportMapping): Map<string, string> {
  // Headers without a column are gone by now, so a mapping made only of those has size 0 and is
  // refused.
  const columns = allowedMapping(mapping, importColumnsForTable(table))
  if (!columns.size) throw new Error('请至少映射一个允许导入的字段')
  return columns
}

/**
 * Any number but zero counts as yes: "2" gives 1, "0" gives 0. Blank text becomes 0 and other
 * words such as 否 become NaN, so both give 0.
 */
export function parseCommonFlag(value: unknown): 0 | 1 {
  const text = String(value ?? '')
    .trim()
    .toLowerCase()
  return ['true', 'yes', 'y', '是', '常用'].includes(text) || Number(text) ? 1 : 0
}

function importColumnsForTable(table: string): readonly string[] {
  // Looks at the object's own keys only. A plain lookup would also find inherited names such as
  // "toString", which are no tables.
  if (!Object.hasOwn(TABLE_IMPORT_COLUMNS, table)) throw new Error(`不支持导入到数据表：${table}`)
  return TABLE_IMPORT_COLUMNS[table as ImportTable]
}

function allowedMapping(mapping: ImportMapping, allowed: readonly string[]): Map<string, string> {
  // A missing mapping counts as an empty one. Unmapped headers must go first, or their empty
  // column would be refused by the check below.
  const entries = Object.entries(mapping ?? {}).filter(([, column]) => column)
  for (const [, column] of entries)
    if (!allowed.includes(column)) throw new Error(`字段不允许导入：${column}`)
  return new Map(entries)
}

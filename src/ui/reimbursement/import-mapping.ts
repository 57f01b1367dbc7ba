/*
 * Supplies the import wizard with table labels, the columns on offer and a first mapping from
 * Excel headers to columns. The headers become editable rows, and the rows then become the mapping
 * object, keyed by header.
 */
import { distinct } from '../../shared/lists.ts'
import { DERIVED_VOUCHER_COLUMNS } from '../../shared/reimbursement/payment-vouchers.ts'
import {
  type ImportMapping,
  type ImportTable,
  TABLE_IMPORT_COLUMNS,
} from '../../shared/reimbursement/table-import.ts'

export interface MappingRow {
  excelHeader: string
  /** Empty: the header is not imported. */
  dbField?: string
}

/**
 * Typed by `ImportTable`, so a new table does not compile until it has a label here.
 */
export const TARGET_TABLES: Record<ImportTable, string> = {
  payment_voucher: '支付凭证',
  voucher_detail: '凭证明细',
  invoice: '发票登记',
  integration: '一体化',
  balance: '余额表',
  bank_account: '银行账号',
  account_subject: '记账科目',
  school_ref: '学校对照表',
}

/** For two tables the wizard offers fewer columns than the core would take. */
export const OFFERED_COLUMNS: Record<ImportTable, readonly string[]> = {
  ...TABLE_IMPORT_COLUMNS,
  payment_voucher: TABLE_IMPORT_COLUMNS.payment_voucher.filter(
    (column) => !DERIVED_VOUCHER_COLUMNS.includes(column),
  ),
  invoice: [
    'payee_name',
    'pay_amount',
    'payee_account',
    'payee_bank',
    'subject_id',
    'archived',
    'created_at',
  ],
}

/** The headers for which a column is proposed, whatever the table. */
const HEADER_AUTO_MAPPING: Record<string, string[]> = {
  year_month: ['年月'],
  budget_unit: ['预算单位'],
  voucher_no: ['凭证编号', '凭证号'],
  fund_source: ['资金来源'],
  fund_nature: ['资金性质'],
  func_subject: ['功能科目', '功能分类'],
  dept_eco_class: ['部门经济分类', '部门经济分类编码'],
  gov_eco_class: ['政府经济分类', '政府经济分类编码'],
  project_name: ['项目名称'],
  pay_amount: ['金额', '支付金额'],
  settle_date: ['清算日期'],
  pay_method: ['支付方式'],
  settle_method: ['结算方式'],
  payee_name: ['收款人', '收款人名称', '收款单位'],
  payee_account: ['收款人账号', '收款账号', '银行账号', '账号'],
  payee_bank: ['开户行', '收款银行', '收款人开户行', '开户银行'],
  summary: ['摘要'],
  indicator_source: ['指标来源'],
  debit: ['借方金额'],
  credit: ['贷方金额'],
  subject_name: ['会计科目'],
  name: ['科目名称', '记账科目'],
  sort_order: ['序号', '排序号'],
  is_common: ['常用', '常用科目', '是否常用'],
  budget_project: ['预算项目'],
  default_summary: ['默认摘要'],
  source: ['来源'],
}

/** A header that stands twice gets one row: the mapping goes by the text. */
export function proposeMapping(headers: string[]): MappingRow[] {
  // Their order counts: a header listed under two columns would go to the earlier one.
  const columns = Object.keys(HEADER_AUTO_MAPPING)
  // Only the whole text matches: “凭证号” gives `voucher_no`, while “凭证号码” gives no column and starts
  // out as not imported.
  return distinct(headers).map((excelHeader) => ({
    excelHeader,
    dbField: columns.find((column) => HEADER_AUTO_MAPPING[column].includes(excelHeader)),
  }))
}

/**
 * Rows without a column drop out: “年月” with `year_month` and “备注” with none give `{ 年月:
 * 'year_month' }`. Two headers may name the same column, and both are kept.
 */
export function mappingOf(rows: MappingRow[]): ImportMapping {
  return Object.fromEntries(
    rows.flatMap(({ excelHeader, dbField }) => (dbField ? [[excelHeader, dbField]] : [])),
  )
}

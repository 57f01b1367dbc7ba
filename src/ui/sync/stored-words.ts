/** Stored tables, columns and values as the pages that edit them show them. */

import { parseJsonRecord } from '../../shared/json.ts'
import { roundMoney } from '../../shared/money.ts'
import { PUSH_STATUS_NAMES } from '../../shared/portal/push-items.ts'
import { reimbursementColumnLabel } from '../../shared/reimbursement/column-labels.ts'
import type { StoredValues } from '../../shared/sync/changes.ts'
import { isCountField } from '../../shared/worksheets/worksheets.ts'
import { localTime } from '../kit/index.ts'

/** What is worked on at both PCs; a worksheet has a Chinese name of its own. */
const TABLE_LABELS = new Map(
  Object.entries({
    travel_application_edit: '差旅登记',
    app_settings: '系统设置',
    monthly_payroll_runs: '工资报账记录',
    temporary_payroll_periods: '校聘工资',
    temporary_payroll_records: '校聘工资明细',
    temporary_payroll_outputs: '校聘报账记录',
    pivot_configs: '透视表',
    invoice: '发票',
    reimbursement_batch: '报账批次',
    mobile_invoice_captures: '扫码发票',
    bank_account: '银行账号',
    account_subject: '记账科目',
  }),
)
/**
 * Holds two kinds of names: columns of the tables, then the members of settings records that
 * membersOf takes out of their cell.
 */
const COLUMN_LABELS = new Map(
  Object.entries({
    updated_at: '修改时间',
    md_created_at: '创建时间',
    md_updated_at: '修改时间',
    year: '年度',
    month: '月份',
    key: '设置项',
    value: '内容',
    unit_name: '单位',
    unit_full_name: '单位',
    salary_total: '应发工资',
    gross_pay: '应发合计',
    actual_pay: '实发合计',
    net_pay: '实发合计',
    archived_at: '月结时间',
    is_current: '当前版本',
    is_outdated: '已过期',
    outdated: '旧版本',
    outdated_at: '过期时间',
    outdated_reason: '过期原因',
    generated_at: '生成时间',
    output_file_name: '文件名',
    salary_push_status: '工资推送',
    salary_pushed_at: '工资推送时间',
    salary_review_status: '工资送审',
    salary_reviewed_at: '工资送审时间',
    insurance_push_status: '保险推送',
    insurance_pushed_at: '保险推送时间',
    voucher_push_status: '凭证推送',
    voucher_pushed_at: '凭证推送时间',

    unitImportCode: '预算单位编码',
    unitFullName: '单位全称',
    functionCode: '支出功能分类编码',
    schoolLevel: '支出功能分类名称',
    retiredFunctionCode: '退休功能分类编码',
    retiredFunctionName: '退休功能分类名称',
    budgetActiveCode: '在职预算项目编码',
    budgetRetiredCode: '退休预算项目编码',
    socialPayeeName: '五险账户名称',
    socialPayeeBank: '五险开户行',
    socialPayeeAccount: '五险账号',
    taxPayeeSameAsSocial: '个税账户与五险一致',
    taxPayeeName: '个税账户名称',
    taxPayeeBank: '个税开户行',
    taxPayeeAccount: '个税账号',
    housingPayeeName: '公积金账户名称',
    housingPayeeBank: '公积金开户行',
    housingPayeeAccount: '公积金账号',
    hasTemporaryStaff: '本单位有校聘人员',
    largeMedicalMonthlyRate: '大额医疗每人每月',
    schoolHireUnitName: '校聘凭证单位',
    schoolHireBudgetProjectCode: '校聘预算项目编码',
    taxField: '个税写入字段',
    dataSourceMode: '工资数据取自',
    remoteTownshipAllowance: '边远乡镇补贴标准',
  }),
)
/** What only the program reads: that it differs is all there is to tell. */
const INTERNAL_LABELS = new Map(
  Object.entries({
    report_snapshot: '报表内容',
    report_json: '报表内容',
    report_fingerprint: '报表校验码',
    salary_tables_fingerprint: '工资数据校验码',
    push_file_results: '各文件的推送结果',
    voucher_json: '凭证内容',
  }),
)
const REVIEW_WORDS = { 'not-reviewed': '未送审', success: '已送审', failed: '送审失败' }
const LEDGER_WORDS = {
  draft: '草稿',
  reconciling: '核对中',
  passed: '核对通过',
  archived: '已月结',
}
/**
 * Found by column, then by stored value. A value without an entry falls through to the general
 * rules of valueText.
 */
const STATUS_WORDS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  salary_push_status: PUSH_STATUS_NAMES,
  insurance_push_status: PUSH_STATUS_NAMES,
  voucher_push_status: PUSH_STATUS_NAMES,
  salary_review_status: REVIEW_WORDS,
  status: LEDGER_WORDS,
}
/** Outside the worksheets, whose columns are named in Chinese. */
const AMOUNT_COLUMNS = /(amount|fee|pay|total|allowance|standard|monthlyRate)$/i

/**
 * An unlisted name comes back unchanged, which suits worksheets.
 */
export function tableLabel(table: string): string {
  return TABLE_LABELS.get(table) ?? table
}

/** A settings tab's values lie in one cell, and so does a school-hired voucher's push: taken out here. */
export function membersOf(table: string, values: StoredValues): [name: string, value: unknown][] {
  if (table === 'temporary_payroll_outputs' && values.voucher_json) {
    // Text that yields no record gives an undefined status instead of an error.
    const { pushStatus } = parseJsonRecord(String(values.voucher_json)) ?? {}
    // The voucher's 'pending' becomes 'not-pushed', and valueText then looks it up among the words
    // for push states.
    const voucher_push_status = pushStatus === 'pending' ? 'not-pushed' : pushStatus
    // values is spread last, so a stored column voucher_push_status would win over the status
    // taken from the voucher.
    return Object.entries({ voucher_push_status, ...values })
  }
  // Only these two keys are opened up; other settings keep their key and value columns.
  const isTab = table === 'app_settings' && ['unit', 'monthly-payroll'].includes(String(values.key))
  const settings = isTab && parseJsonRecord(String(values.value))
  // The members replace key and value: a unit record holding just unitFullName yields unitFullName
  // and updated_at. The time of the row is set last and so wins over a member of the same name. If
  // the text gives no record, the plain columns are returned.
  return Object.entries(settings ? { ...settings, updated_at: values.updated_at } : values)
}

/**
 * Takes a label made only of Latin letters, digits and underscores for a bare column name. So 年度
 * counts as a label, while a name like foo_id that comes back as itself does not.
 */
export function hasLabel(table: string, column: string): boolean {
  return !isStoredKey(columnLabel(table, column))
}

/**
 * Undefined for columns whose values can be shown to the user.
 */
export function internalLabel(column: string): string | undefined {
  return INTERNAL_LABELS.get(column)
}

export function columnLabel(table: string, column: string): string {
  // Only an invoice keeps its goods there.
  if (column === 'remark' && table !== 'invoice') return '备注'
  // The words above take precedence; the reimbursement labels are asked only for columns missing
  // there.
  return COLUMN_LABELS.get(column) ?? reimbursementColumnLabel(column)
}

/** An amount with more than two decimals keeps them: they may be all that differs. */
export function valueText(column: string, value: unknown): string {
  // The order of these tests decides the result, from special columns down to plain text. null
  // passes this one as it is falsy; it ends as 否 in a flag column and otherwise mostly as empty
  // text.
  if (value && typeof value === 'object') return JSON.stringify(value)
  const status = STATUS_WORDS[column]?.[String(value)]
  // The type check drops what a lookup inherits from Object, such as the function found under
  // 'constructor'.
  if (typeof status === 'string') return status
  // Flags may be stored as numbers, so the column name decides: 1 reads 是, while 0 and null read
  // 否. The $ keeps outdated_at and outdated_reason out of this.
  if (typeof value === 'boolean' || /^(is_|outdated$)/.test(column)) return value ? '是' : '否'
  if (value && column.endsWith('_at')) return localTime(String(value))
  if (column === 'dataSourceMode') return value === 'integrated' ? '本地工资数据' : '工资表 Excel'
  // A Latin name is an amount by its ending, as in salary_total or largeMedicalMonthlyRate. A
  // Chinese worksheet column is one unless it is a count.
  const isAmount = isStoredKey(column) ? AMOUNT_COLUMNS.test(column) : !isCountField(column)
  // Only numbers qualify: 90 becomes 90.00, 90.125 stays as it is, and the text '90' is not
  // reformatted.
  const isInCents = typeof value === 'number' && value === roundMoney(value)
  return isAmount && isInCents ? value.toFixed(2) : String(value ?? '')
}

/**
 * Without Unicode letters in \w, a single Chinese character makes this false, and so does an empty
 * name.
 */
function isStoredKey(name: string): boolean {
  return /^\w+$/.test(name)
}

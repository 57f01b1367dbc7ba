/** Stored tables, columns and values as the pages that edit them show them. */

import { parseJsonRecord } from '../../shared/json.ts'
import { roundMoney } from '../../shared/money.ts'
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
    pivot_configs: '透视表',
    invoice: '发票',
    reimbursement_batch: '报账批次',
    mobile_invoice_captures: '扫码发票',
    bank_account: '银行账号',
    account_subject: '记账科目',
  }),
)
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
    is_outdated: '已过期',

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
/** Outside the worksheets, whose columns are named in Chinese. */
const AMOUNT_COLUMNS = /(amount|fee|pay|total|allowance|standard|monthlyRate)$/i

export function tableLabel(table: string): string {
  return TABLE_LABELS.get(table) ?? table
}

/** All that one settings tab saves lies in one cell; its members are compared one by one. */
export function membersOf(table: string, values: StoredValues): [name: string, value: unknown][] {
  const isTab = table === 'app_settings' && ['unit', 'monthly-payroll'].includes(String(values.key))
  const settings = isTab && parseJsonRecord(String(values.value))
  return Object.entries(settings ? { ...settings, updated_at: values.updated_at } : values)
}

export function hasLabel(column: string): boolean {
  return !isStoredKey(columnLabel(column))
}

export function columnLabel(column: string): string {
  return COLUMN_LABELS.get(column) ?? reimbursementColumnLabel(column)
}

/** An amount with more than two decimals keeps them: they may be all that differs. */
export function valueText(column: string, value: unknown): string {
  if (value && typeof value === 'object') return JSON.stringify(value)
  if (typeof value === 'boolean' || column.startsWith('is_')) return value ? '是' : '否'
  if (value && column.endsWith('_at')) return localTime(String(value))
  if (column === 'dataSourceMode') return value === 'integrated' ? '本地工资数据' : '工资表 Excel'
  const isAmount = isStoredKey(column) ? AMOUNT_COLUMNS.test(column) : !isCountField(column)
  const isInCents = typeof value === 'number' && value === roundMoney(value)
  return isAmount && isInCents ? value.toFixed(2) : String(value ?? '')
}

function isStoredKey(name: string): boolean {
  return /^\w+$/.test(name)
}

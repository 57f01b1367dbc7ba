/*
 * Gives the heading under which a reimbursement column is shown, preferring the wording listed
 * here and leaving any other column to the invoice labels.
 */
import { invoiceFieldLabel } from '../invoices/labels.ts'

/**
 * A Map finds only the listed names, whereas a plain object would also answer to inherited ones
 * such as "constructor".
 */
const LABELS = new Map(
  Object.entries({
    payee_type: '收款类型',
    reimburser_name: '垫付人',
    payee_bank: '开户行',
    payee_account: '账号',
    pay_amount: '支付金额',
    reimbursement_subject: '记账科目',
    remark: '发票内容',
    notes: '备注',
    summary: '摘要',
    default_summary: '默认摘要',
    dept_eco_class: '部门经济分类',
    gov_eco_class: '政府经济分类',
    budget_project: '预算项目',
    indicator_source: '指标来源',
    budget_unit: '预算单位',
    school: '学校',
    status: '状态',
    reimbursement_date: '报销日期',
    reimbursement_entries: '分次报销记录',
    batch_no: '批次号',
    name: '名称',
    sort_order: '排序号',
    is_common: '常用科目',
    source: '来源',
    created_at: '创建时间',
  }),
)

/** For the columns of invoices, bank accounts and subjects; any other is shown as it is. */
export function reimbursementColumnLabel(column: string): string {
  return LABELS.get(column) ?? invoiceFieldLabel(column)
}

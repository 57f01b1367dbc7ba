/*
 * Defines one voucher line and turns it into a row of the portal's import. The column list fixes
 * the order of the cells, and voucherLineToRow looks up each column by name, so the two must use
 * the same words.
 */
import type { ReportCell, ReportRow } from './report.ts'

/**
 * A line normally carries either a debit or a credit; the absent side is exported as 0.
 */
export interface VoucherLine {
  voucherNo: string
  subjectCode: string
  subjectName: string
  debit?: number
  credit?: number
  summary: string
  attachmentCount: number
  partyCode?: string | number
  partyName?: string
  budgetCode?: string
  budgetName?: string
  functionCode?: string
  functionName?: string
  fundCode?: string
  fundName?: string
  hasDifference?: boolean
  econCode?: string
  econName?: string
}

/** From column L on, each of these has one column for its code and one for its name. */
const CODED_ITEMS = [
  '往来',
  '预算项目',
  '部门',
  '支出功能分类',
  '收入功能分类（账务）',
  '基建项目',
  'PPP项目',
  '资金性质',
  '往来时间',
  '投资对象',
  '物品各类',
  '开户银行',
  '费用用途',
  '差异项',
  '资金往来对象类别',
  '收款账户',
  '收款人名称',
  '项目类别',
  '单位核算自建项目',
  '部门支出经济分类（账务）',
] as const

/**
 * Eleven plain columns and twenty pairs make 51.
 */
export const VOUCHER_IMPORT_COLUMNS: readonly string[] = [
  '凭证日期',
  '凭证类型',
  '凭证号',
  '会计科目编码',
  '会计科目名称',
  '借方金额',
  '贷方金额',
  '摘要',
  '附件数',
  '结算号',
  '辅助摘要',
  ...CODED_ITEMS.flatMap((item) => [`${item}编码`, `${item}名称`]),
]

/** The 51 cells of one line of the portal's voucher import. */
export function voucherLineToRow(line: VoucherLine, voucherDate: string): ReportRow {
  // A key that matches no column name is silently left out of the row, so a renamed column must be
  // renamed here too.
  const cells: Record<string, ReportCell | undefined> = {
    凭证日期: voucherDate,
    凭证类型: '记账',
    凭证号: line.voucherNo,
    会计科目编码: line.subjectCode,
    会计科目名称: line.subjectName,
    借方金额: line.debit ?? 0,
    贷方金额: line.credit ?? 0,
    摘要: line.summary,
    附件数: line.attachmentCount,
    辅助摘要: line.summary,
    往来编码: line.partyCode,
    往来名称: line.partyName,
    预算项目编码: line.budgetCode,
    预算项目名称: line.budgetName,
    支出功能分类编码: line.functionCode,
    支出功能分类名称: line.functionName,
    资金性质编码: line.fundCode,
    资金性质名称: line.fundName,
    ...(line.hasDifference && { 差异项编码: '0', 差异项名称: '无差异' }),
    '部门支出经济分类（账务）编码': line.econCode,
    '部门支出经济分类（账务）名称': line.econName,
  }
  // Columns without a value become empty text, while an amount of 0 is kept.
  return VOUCHER_IMPORT_COLUMNS.map((column) => cells[column] ?? '')
}

/*
 * Prepares the printed reimbursement vouchers, one for insurance, housing fund and tax and one for
 * salaries. The amounts come ready from the figures, and the code here lays them out with a
 * purpose text that breaks each total down line by line. Both texts pass through the same helper,
 * which drops zero lines and closes with the total.
 */
import { amountInWords } from '../../amount-in-words.ts'
import { roundMoney } from '../../money.ts'
import { type InsuranceCategory, sumSocialItemCategory } from './insurance-items.ts'
import type { ReportRow, ReportSheet } from './report.ts'
import { activeAmount, insuranceTaxOf, type VoucherSheetInput } from './voucher-figures.ts'

type PurposeLine = [label: string, amount: number]

interface ReimbursementVoucher {
  item: string
  amount: number
  /**
   * Absent for a voucher that has no withholding at all, which leaves its cells blank. A
   * withholding of 0 is shown as 0, in figures and in words.
   */
  withheld?: number
  paid: number
  purpose: string
}

/**
 * Cells are matched to these headers by position alone, so voucherRow must list its values in the
 * same order.
 */
const COLUMNS = [
  '项目',
  '报账单位',
  '报销金额',
  '未报销金额',
  '实际付款金额',
  '支付令',
  '同城转账',
  '支付方式',
  '用途',
  '大写金额',
  '年',
  '月',
  '日',
  '未报销大写',
]

const DECLARED_LINES: [label: string, category: InsuranceCategory][] = [
  ['职业年金（单位）', '职业年金单位'],
  ['职业年金（个人）', '职业年金个人'],
  ['养老保险费（单位）', '养老保险单位'],
  ['养老保险费（个人）', '养老保险个人'],
  ['医疗保险（个人）', '医保个人'],
  ['医疗保险（单位）', '医保单位'],
  ['生育保险', '生育保险'],
  ['失业保险（单位）', '失业保险单位'],
  ['失业保险（个人）', '失业保险个人'],
  ['工伤保险', '工伤保险'],
]

/** The sheet 报销凭证: each row is printed onto one of the unit's voucher forms. */
export function buildReimbursementVoucherSheet(figures: VoucherSheetInput): ReportSheet {
  const insurance = {
    item: '五险一金',
    amount: figures.insuranceVoucherTotal,
    paid: figures.insuranceVoucherTotal,
    purpose: insuranceVoucherPurposeText(figures),
  }
  const salary = {
    item: 'C1工资遗补房补',
    amount: figures.totalPayable,
    withheld: figures.salaryVoucherInsurance,
    paid: figures.actualPay,
    purpose: salaryVoucherPurposeText(figures),
  }
  // Without a declaration there is no insurance voucher, and the salary voucher moves up to the
  // first row.
  const vouchers = figures.socialSecurity ? [insurance, salary] : [salary]
  return {
    name: '报销凭证',
    columns: [...COLUMNS],
    rows: vouchers.map((voucher) => voucherRow(voucher, figures)),
  }
}

/** 1200 and 1234.50: decimals only where there are cents, and no grouping. */
export function formatVoucherAmount(amount: number): string {
  // Rounding comes before the test for whole numbers, so 1199.999 prints as 1200 and not as
  // 1200.00.
  const rounded = roundMoney(amount)
  return Number.isInteger(rounded) ? String(rounded) : rounded.toFixed(2)
}

function voucherRow(
  { item, amount, withheld, paid, purpose }: ReimbursementVoucher,
  { unit, today }: VoucherSheetInput,
): ReportRow {
  return [
    item,
    unit.unitFullName,
    amount,
    withheld ?? '',
    paid,
    unit.unitImportCode.trim(),
    '',
    '转账支票',
    purpose,
    amountInWords(amount),
    today.getFullYear(),
    today.getMonth() + 1,
    today.getDate(),
    withheld === undefined ? '' : amountInWords(withheld),
  ]
}

function insuranceVoucherPurposeText(figures: VoucherSheetInput): string {
  const housingFund = activeAmount(figures, '住房公积金')
  // The housing fund appears twice with one amount, just as the voucher total counts it twice.
  return purposeText(figures.insuranceVoucherTotal, [
    ...DECLARED_LINES.map(
      ([label, category]): PurposeLine => [
        label,
        sumSocialItemCategory(figures.socialSecurity, category),
      ],
    ),
    ['公积金（个人）', housingFund],
    ['公积金（单位）', housingFund],
    ['个税', insuranceTaxOf(figures)],
  ])
}

function salaryVoucherPurposeText(figures: VoucherSheetInput): string {
  const active = (name: string) => activeAmount(figures, name)
  // Basic pay stands here less the withholding, which follows on lines of its own, so nothing is
  // counted twice. With basic pay 6000, withholding 2150 and 保险补缴 100 in it, the lines read 3850,
  // 2050 and 100, together 6000 again.
  return purposeText(figures.totalPayable, [
    ['退休房补', figures.retiredHousing],
    ['遗属补助', figures.survivorTotal],
    ['基本工资', figures.basicActual],
    ['基础性绩效', active('基础性绩效')],
    ['农村教师补贴', active('乡镇补贴')],
    ['边远补贴', active('边远乡镇补贴')],
    ['交通补贴', active('交通补贴')],
    ['教龄津贴', active('教龄津贴')],
    ['住房补贴', active('住房补贴')],
    ['五险一金、个税', roundMoney(figures.salaryVoucherInsurance - active('保险补缴'))],
    ['保险补缴', active('保险补缴')],
  ])
}

function purposeText(total: number, lines: PurposeLine[]) {
  // Negative lines stay, and the total is printed even when it is 0. It is passed in rather than
  // added up from the lines.
  return [...lines.filter(([, amount]) => amount), ['合计', total] satisfies PurposeLine]
    .map(([label, amount]) => label + formatVoucherAmount(amount))
    .join('\n')
}

/** The automatic review holds the source files, the salary tables and the sheets against each other. */

import { formatMoneyZh, parseNumberLoose, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  listWorkbookFaults,
  whoseRowDoesNotAddUp,
  whyActualPayDiffers,
} from '../month/pay-causes.ts'
import { declaredTotal } from './month-figures.ts'
import {
  findReportSheet,
  type PayrollReconciliation,
  type ReviewCheck,
  type ReviewCheckKey,
  type ReviewIssue,
  type ReviewStatus,
} from './report.ts'
import { checkBackpayTaxTotal, checkPersonBackpay } from './review-backpay.ts'
import {
  amountMismatch,
  type CheckOutcome,
  causedBy,
  type Finding,
  type ReviewInput,
  skipped,
} from './review-findings.ts'

/**
 * The first three members label the check and its issues; the function does the work and needs
 * nothing but the input.
 */
type Check = [ReviewCheckKey, name: string, category: string, (input: ReviewInput) => CheckOutcome]

/**
 * The order here is the order of the checks in the result, and of the issues too until failed
 * checks are moved to the front.
 */
const CHECKS: Check[] = [
  ['active-person-backpay', '按人核对在职补发补扣', '补发补扣', checkPersonBackpay],
  ['active-actual-pay-total', '在职实发总额核对', '实发合计', checkActiveActualPay],
  ['salary-voucher-actual-pay', '工资报销凭证实付核对', '报销凭证', checkSalaryVoucher],
  ['backpay-tax-total', '补发工资个税核对', '个税', checkBackpayTaxTotal],
  ['insurance-voucher-total', '保险凭证金额核对', '报销凭证', checkInsuranceVoucher],
  ['voucher-print-consistency', '报销凭证自洽核对', '报销凭证', checkVouchersAddUp],
  ['payroll-summary-footer', '工资汇总页脚核对', '工资汇总', checkSummaryFooter],
]

const SUMMARY_SHEET_NAMES = ['工资汇总', '工资发放汇总', '工退遗汇总']
/**
 * Pairs each label in the footer's text with the member of the voucher that must hold the same
 * amount.
 */
const FOOTER_AMOUNTS = [
  ['本月应发', 'amount'],
  ['代扣未发', 'withheld'],
  ['实发', 'paid'],
] as const

/**
 * Runs the checks one after another, labels their findings as issues, and derives the overall
 * status from the issues. `time` only stamps the result.
 */
export function runPayrollAutoReview(input: ReviewInput, time: Date): PayrollReconciliation {
  const checks: ReviewCheck[] = []
  const issues: ReviewIssue[] = []
  for (const [key, name, category, check] of CHECKS) {
    const { checkedCount, summary, findings } = check(input)
    // A check that looked at nothing and found nothing has not run, rather than passed. One with
    // findings gets its status from them even if its count is 0.
    const status = findings.length || checkedCount ? statusOf(findings) : 'not_run'
    checks.push({ key, name, checkedCount, summary, issueCount: findings.length, status })
    for (const finding of findings)
      issues.push({ checkKey: key, checkName: name, category, ...finding })
  }
  // What has stopped the month stands before mere reminders of other checks.
  const failed = checks.filter((check) => check.status === 'failed').map(({ key }) => key)
  // Ranks by check, not by severity, so the warnings of a failed check move up with its errors.
  // The sort is stable and keeps the order within both halves.
  const rank = ({ checkKey }: ReviewIssue) => (failed.includes(checkKey) ? 0 : 1)
  issues.sort((one, other) => rank(one) - rank(other))
  const status = statusOf(issues)
  // Faults of the workbook are looked for only after a failure, and go in front of the first
  // issue's message. Without any, the issues stay as they are.
  const faults = status === 'failed' && input.salary ? listWorkbookFaults(input.salary) : []
  const errors = issues.filter(({ severity }) => severity === 'error').length
  // Checks that ended in a warning or didn't run are not counted as passed.
  const passed = checks.filter((check) => check.status === 'passed').length
  const summary = formatReviewSummary(status, passed, errors, issues.length - errors)
  return {
    status,
    generatedAt: time.toISOString(),
    summary,
    checks,
    issues: causedBy(faults.join('。'), issues),
  }
}

function formatReviewSummary(
  status: ReviewStatus,
  passed: number,
  errors: number,
  warnings: number,
) {
  return {
    passed: `自动复核通过：${passed} 项关卡已通过`,
    warning: `自动复核通过，有 ${warnings} 项提醒`,
    failed: `自动复核未通过：发现 ${errors} 项错误、${warnings} 项提醒`,
  }[status]
}

/**
 * One error is enough to fail, and anything else in the list makes it a warning. An empty list
 * passes, so the caller must first rule out a check that didn't run.
 */
function statusOf(issues: readonly Pick<ReviewIssue, 'severity'>[]): ReviewStatus {
  if (issues.some(({ severity }) => severity === 'error')) return 'failed'
  return issues.length ? 'warning' : 'passed'
}

/**
 * Needs the workbook, as the total there is the reference for the one in the local table.
 */
function checkActiveActualPay(input: ReviewInput): CheckOutcome {
  const { salary, tables } = input
  if (!salary) return skipped('一体化模式无工资表源，跳过工资表在职实发总额核对')
  const findings = amountMismatch('在职实发合计', {
    sourceValue: salary.active.实发工资合计,
    databaseValue: tables.active.实发合计,
  })
  return {
    checkedCount: 1,
    summary: '已核对工资表在职实发合计与本地在职工资表实发合计',
    findings: causedBy(whyPayDiffers(input), findings),
  }
}

/**
 * Gives no cause when there is no workbook, and `causedBy` then leaves the findings unchanged.
 */
function whyPayDiffers({ salary, activePeople, resolveIdCard }: ReviewInput) {
  return salary && whyActualPayDiffers(salary, activePeople, resolveIdCard)
}

/**
 * Holds the paid amount of voucher C1 against two sums: one from the local tables alone, and one
 * that takes active staff and survivors from the workbook but retirees from the table.
 */
function checkSalaryVoucher(input: ReviewInput): CheckOutcome {
  const voucher = findVoucher(input, 'C1')
  if (!voucher) return skipped('未生成工资报销凭证行，跳过工资凭证实付核对')
  const { salary } = input
  const { active, retired, other } = input.tables
  // Without a workbook the second `sourceValue` is undefined. That leaves a single amount, so
  // `amountMismatch` has nothing to compare and reports nothing.
  const findings = [
    ...amountMismatch('C1工资遗补房补-实际付款金额', {
      databaseValue: sumMoney([active.实发合计, retired.实发合计, other.实发合计]),
      reportValue: voucher.paid,
    }),
    ...amountMismatch('C1工资遗补房补-工资表源', {
      sourceValue:
        salary &&
        sumMoney([salary.active.实发工资合计, salary.survivor.合计 ?? 0, retired.实发合计]),
      reportValue: voucher.paid,
    }),
  ]
  return {
    checkedCount: 1,
    summary: '已核对报销凭证 C1 实际付款金额与工资数据汇总',
    findings: causedBy(whyPayDiffers(input), findings),
  }
}

function checkInsuranceVoucher(input: ReviewInput): CheckOutcome {
  const { socialSecurity, tax, tables } = input
  if (!socialSecurity) return skipped('未提供社保文件，跳过保险凭证金额核对')
  const voucher = findVoucher(input, '五险一金')
  if (!voucher) return skipped('未生成五险一金报销凭证行，跳过保险凭证金额核对')
  // The active staff's 公积金 counts twice: 5000 of social security, 300 of tax and 1000 of 公积金 make
  // 7300. A missing tax file counts as 0.
  const due = [declaredTotal(socialSecurity), tax?.totalTax ?? 0, 2 * tables.active.公积金]
  return {
    checkedCount: socialSecurity.rowCount,
    summary: `已核对 ${socialSecurity.rowCount} 条社保记录与五险一金凭证金额`,
    findings: amountMismatch('五险一金-实际付款金额', {
      sourceValue: sumMoney(due),
      reportValue: voucher.paid,
    }),
  }
}

/**
 * Checks each voucher against itself: amount less withheld must be what is paid, as 1000 - 200 =
 * 800, and the lines of its purpose must add up to their total.
 */
function checkVouchersAddUp(input: ReviewInput): CheckOutcome {
  const vouchers = readVouchers(input)
  if (!vouchers.length) return skipped('未生成报销凭证，跳过报销凭证自洽核对')
  const findings = vouchers.flatMap(({ item, amount, withheld, paid, purpose }) => {
    const label = item || '报销凭证'
    const lines = purpose.split('\n').map(toTrimmedText).filter(Boolean)
    // The line starting with 合计 is kept out of the sum. Lines ending in 100 and 50 thus need a
    // total of 150; without a total line this comparison is skipped.
    const total = lines.find((line) => line.startsWith('合计'))
    return [
      ...amountMismatch(`${label}-报销金额减未报销金额`, {
        sourceValue: sumMoney([amount, -withheld]),
        reportValue: paid,
      }),
      ...amountMismatch(`${label}-用途明细合计`, {
        sourceValue: sumMoney(lines.filter((line) => line !== total).map(trailingNumber)),
        reportValue: total === undefined ? undefined : trailingNumber(total),
      }),
    ]
  })
  const summary = `已核对 ${vouchers.length} 行报销凭证的金额勾稽与用途明细合计`
  return {
    checkedCount: vouchers.length,
    summary,
    findings: causedBy(whoseItemIsUnbooked(input), [...findings, ...findUnbalancedEntries(input)]),
  }
}

/**
 * Looks at the workbook's people if there is a workbook, otherwise at those of the local table.
 */
function whoseItemIsUnbooked({ salary, activePeople }: ReviewInput) {
  return whoseRowDoesNotAddUp(salary?.activePeople ?? activePeople)
}

/** An amount that is withheld but has no account to go to passes every other check. */
function findUnbalancedEntries(input: ReviewInput): Finding[] {
  // Groups the entries by voucher number and compares their sums. A missing sheet has no rows and
  // so yields nothing.
  const { columns = [], rows = [] } = findReportSheet(input, '凭证') ?? {}
  const vouchers = Map.groupBy(rows, (row) => row[columns.indexOf('凭证号')])
  return [...vouchers].flatMap(([number, lines]): Finding[] => {
    const [debit, credit] = ['借方金额', '贷方金额'].map((column) =>
      sumMoney(lines.map((line) => parseNumberLoose(line[columns.indexOf(column)]))),
    )
    // Debits of 1000 and 200 against a credit of 1150 leave 50; a negative difference means that
    // the credit side is larger.
    const difference = sumMoney([debit, -credit])
    if (!difference) return []
    return [
      {
        severity: 'error',
        message: `第 ${number} 号记账凭证借贷不平：借方 ${formatMoneyZh(debit)}，贷方 ${formatMoneyZh(credit)}，差额 ${formatMoneyZh(difference)}`,
        fieldName: `第 ${number} 号记账凭证借贷合计`,
        difference,
        suggestion: '请核对凭证中没有对应科目的款项（如「支出一/二/三」），清零后再重新生成报表。',
      },
    ]
  })
}

/**
 * Finds the footer as the first text in the first column that mentions 本月应发, reads its amounts
 * back, and compares them with voucher C1.
 */
function checkSummaryFooter(input: ReviewInput): CheckOutcome {
  const footer = input.sheets
    .find(({ name }) => SUMMARY_SHEET_NAMES.includes(name))
    ?.rows.map(([first]) => toTrimmedText(first))
    .find((text) => text.includes('本月应发'))
  const voucher = findVoucher(input, 'C1')
  if (!footer || !voucher) return skipped('未生成工资汇总或工资报销凭证行，跳过页脚核对')
  const compared = FOOTER_AMOUNTS.flatMap(([label, member]) => {
    // The number must follow the label and a full-width colon directly, as in 实发：800.50. Only
    // digits and dots are captured, so the footer has to be written without thousands separators.
    const written = footer.match(new RegExp(`${label}：(-?[\\d.]+)`))?.[1]
    // A label that the footer doesn't show is neither compared nor counted.
    if (!written) return []
    return { label, sourceValue: voucher[member], reportValue: parseNumberLoose(written) }
  })
  return {
    checkedCount: compared.length,
    summary: '已核对工资汇总页脚与工资报销凭证 C1 的应发、代扣、实发',
    findings: causedBy(
      whoseItemIsUnbooked(input),
      compared.flatMap(({ label, ...amounts }) =>
        amountMismatch(`${label}（页脚与报销凭证C1）`, amounts),
      ),
    ),
  }
}

/**
 * Returns the first voucher whose item contains the word, so the order of the rows matters if
 * several do.
 */
function findVoucher(input: ReviewInput, word: string) {
  return readVouchers(input).find(({ item }) => item.includes(word))
}

/**
 * Finds the cells by column title, so columns may be added or moved without harm, but a renamed
 * title would no longer be found.
 */
function readVouchers(input: ReviewInput) {
  const { columns = [], rows = [] } = findReportSheet(input, '报销凭证') ?? {}
  return rows.map((row) => {
    const cell = (column: string) => row[columns.indexOf(column)]
    return {
      item: toTrimmedText(cell('项目')),
      amount: parseNumberLoose(cell('报销金额')),
      withheld: parseNumberLoose(cell('未报销金额')),
      paid: parseNumberLoose(cell('实际付款金额')),
      purpose: toTrimmedText(cell('用途')),
    }
  })
}

/**
 * Reads only a number at the very end of the line: "A 12.50" gives 12.5, and a line with text
 * after its number gives 0. A dash directly before the digits counts as a minus.
 */
function trailingNumber(line: string) {
  return Number(line.match(/-?\d+(\.\d+)?$/)?.[0] ?? 0)
}

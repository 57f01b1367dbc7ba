/** A month's subject balance table (科目余额表) against the vouchers, itself and the rules. */

import { formatMoneyZh as money } from '../../money.ts'
import {
  CENT,
  differ,
  firstAmount,
  firstCode,
  firstText,
  type PortalRow,
  totalOf,
} from '../fields.ts'
import type { BalanceField, VoucherCheckRule } from '../rules/check-rules.ts'
import { type AccountingCheckIssue, issue, joinPresent, ruleIssue } from './issues.ts'
import type { CheckedVoucherDetail as Line } from './vouchers.ts'

export type LedgerBalanceRow = ReturnType<typeof normalizeBalanceRow>

const FIELD_TEXTS: Record<BalanceField, string> = {
  debit: '本期借方发生',
  credit: '本期贷方发生',
  sumDebit: '借方累计发生',
  sumCredit: '贷方累计发生',
}

/**
 * The checks match on code, while displayCode only goes into messages.
 */
export function normalizeBalanceRow(row: PortalRow) {
  return {
    code: firstCode(row, 'code', 'bookBalanceId'),
    displayCode: firstText(row, 'code', 'bookBalanceId'),
    name: firstText(row, 'name'),
    begin: firstAmount(row, 'remainStartBalance', 'startMoneyStr', 'beginMoneyStr', 'yearMoneyStr'),
    debit: firstAmount(row, 'debit', 'debite', 'debitMoneyStr', 'debMoneyStr'),
    credit: firstAmount(row, 'credit', 'creditMoneyStr', 'creMoneyStr'),
    sumDebit: firstAmount(row, 'sumDebit', 'sumDebite', 'sumDebitMoneyStr', 'debitSumMoneyStr'),
    sumCredit: firstAmount(row, 'sumCredit', 'sumCreditMoneyStr', 'creditSumMoneyStr'),
    endDirection: firstText(row, 'endDirection'),
    end: firstAmount(row, 'endMoneyStr', 'endBalance', 'endMoney'),
  }
}

export function checkBalanceRows(
  rows: readonly LedgerBalanceRow[],
  lines: { ofMonth: Line[]; sinceJanuary: Line[] },
  rules: readonly VoucherCheckRule[],
): AccountingCheckIssue[] {
  // Codes that don't begin with a digit skip the three checks by subject but still reach the
  // equation rules. This also keeps out an empty code, under which bookedUnder would gather every
  // line.
  const subjects = rows.filter(({ code }) => /^\d/.test(code))
  return [
    ...subjects.flatMap((row) => [
      ...checkMonthAmounts(row, lines.ofMonth),
      ...checkCumulativeAmounts(row, lines.sinceJanuary),
      ...checkClosingBalance(row),
    ]),
    ...checkBalanceEquationRules(rows, rules),
  ]
}

function checkMonthAmounts(row: LedgerBalanceRow, lines: Line[]) {
  const { debit, credit } = bookedUnder(row, lines)
  // Either side may be off by up to a cent; beyond that, one message gives both sides. 1,000.11 in
  // the table against 1,000.10 booked passes, 1,000.12 does not.
  if (!differ(row.debit, debit, CENT) && !differ(row.credit, credit, CENT)) return []
  const message = `${labelOf(row)}：余额表本期借方 ${money(row.debit)}、贷方 ${money(row.credit)}；凭证汇总借方 ${money(debit)}、贷方 ${money(credit)}。`
  const advice = '请核对该月凭证是否遗漏、作废、未记账，或余额表月份条件是否一致。'
  return [issue('error', '余额表本期发生', message, advice)]
}

function checkCumulativeAmounts(row: LedgerBalanceRow, lines: Line[]) {
  // With both sums at zero there is nothing to compare. A zero month, by contrast, is reported
  // when vouchers have amounts.
  if (!row.sumDebit && !row.sumCredit) return []
  const { debit, credit } = bookedUnder(row, lines)
  if (!differ(row.sumDebit, debit, CENT) && !differ(row.sumCredit, credit, CENT)) return []
  const message = `${labelOf(row)}：余额表累计借方 ${money(row.sumDebit)}、累计贷方 ${money(row.sumCredit)}；凭证累计借方 ${money(debit)}、累计贷方 ${money(credit)}。`
  const advice = '请核对 1 月至本月凭证汇总与余额表累计发生是否一致。'
  return [issue('error', '余额表累计发生', message, advice)]
}

function checkClosingBalance(row: LedgerBalanceRow) {
  // The direction turns only the month's movement, not the opening balance. With 贷, an opening
  // 2,000 and a debit of 1,000.10 give 2,000 - 1,000.10 = 999.90; with another direction they
  // would give 3,000.10. Without a direction the result is dropped by the next line.
  const computed = row.begin + (row.endDirection === '贷' ? -1 : 1) * (row.debit - row.credit)
  if (!row.endDirection || !differ(computed, row.end, CENT)) return []
  const message = `${labelOf(row)}：按期初和本期发生计算期末应为 ${money(computed)}，余额表为 ${money(row.end)}。`
  return [issue('error', '余额表期末余额', message, '请核对余额表方向、期初余额和本期发生额。')]
}

function checkBalanceEquationRules(
  rows: readonly LedgerBalanceRow[],
  rules: readonly VoucherCheckRule[],
) {
  return rules.flatMap((rule) =>
    rule.enabled && rule.type === 'balance-equation' ? checkEquation(rule, rows) : [],
  )
}

function checkEquation(
  rule: VoucherCheckRule<'balance-equation'>,
  rows: readonly LedgerBalanceRow[],
) {
  // Without targets the total would be 0, and any source with an amount would be reported.
  if (!rule.sourceCode || !rule.targetSubjects.length) return []
  function lookUp(code: string, name: string, field: BalanceField) {
    const row = rows.find((candidate) => candidate.code === code)
    const label = row ? labelOf(row) : joinPresent([code, name])
    // A subject missing from the table counts as 0 under the rule's own name for it. The absent
    // row is passed on so that the message can say 未找到 instead of 0.00.
    return { row, label, fieldText: FIELD_TEXTS[field], amount: row?.[field] ?? 0 }
  }
  const sources = rule.sourceFields.map((field) => lookUp(rule.sourceCode, rule.sourceName, field))
  const targets = rule.targetSubjects.map(({ code, name, field }) => lookUp(code, name, field))
  const total = totalOf(targets, ({ amount }) => amount)
  const amounts = [total, ...[...sources, ...targets].map(({ amount }) => amount)]
  const hasActivity = amounts.some((amount) => differ(amount, 0, CENT))
  // Each source field has to meet the total by itself; they aren't added up. A credit of 800 on
  // 4609 with its only target missing gives 800 against 0 and is reported. An empty list of
  // sources ends here too, so sources[0] below exists.
  if (!hasActivity || !sources.some(({ amount }) => differ(amount, total, CENT))) return []

  const sourceTexts = sources.map(({ fieldText, amount }) => `${fieldText} ${money(amount)}`)
  const targetTexts = targets.map(
    ({ row, label, fieldText, amount }) =>
      `${label} ${fieldText} ${row ? money(amount) : '未找到'}`,
  )
  const message = `${sources[0].label} ${sourceTexts.join('、')}；目标合计 ${money(total)}（${targetTexts.join(' + ')}）。`
  return [ruleIssue(rule, message, rule.suggestion || '请核对余额表相关科目的本期发生额勾稽关系。')]
}

/** A subject's sums include those of the subjects below it. */
function bookedUnder({ code }: LedgerBalanceRow, lines: Line[]) {
  // Matching by prefix lets 5001 take in lines on 500101 and 500102, so a line counts for its own
  // subject and again for each parent subject in the table.
  const own = lines.filter(({ subjectCode }) => subjectCode.startsWith(code))
  return { debit: totalOf(own, (line) => line.debit), credit: totalOf(own, (line) => line.credit) }
}

function labelOf({ displayCode, name }: LedgerBalanceRow) {
  return joinPresent([displayCode, name])
}

import { formatMoneyZh } from '../../money.ts'
import { codeForm, withoutBlanks } from '../../text.ts'
import { differ, HALF_CENT, totalOf } from '../fields.ts'
import type { RequiredSubject, VoucherCheckRule } from '../rules/check-rules.ts'
import { type AccountingCheckIssue, issue, joinPresent, ruleIssue } from './issues.ts'
import { type CheckedVoucher, type CheckedVoucherDetail as Line, lineLabel } from './vouchers.ts'

export const RETIRED_FUNCTION_CODE = '2210202'
const NO_EXPENSE_ADVICE = '请核对是否应有 720 类预算支出分录及部门支出经济分类。'

export interface FunctionCodes {
  /** Empty leaves ordinary lines unchecked. */
  functionCode: string
  retiredFunctionCode: string
}

export function checkVoucher(
  voucher: CheckedVoucher,
  rules: readonly VoucherCheckRule[],
  codes: FunctionCodes,
): AccountingCheckIssue[] {
  return [
    ...checkTotals(voucher),
    ...checkAttachments(voucher),
    ...rules.filter(({ enabled }) => enabled).flatMap((rule) => applyRule(rule, voucher)),
    ...voucher.details.flatMap((line) => checkFunctionCode(line, codes)),
  ]
}

export function beginsWithAny(line: Line, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => line.subjectCode.startsWith(prefix))
}

function checkTotals({ details }: CheckedVoucher) {
  const debit = totalOf(details, (line) => line.debit)
  const credit = totalOf(details, (line) => line.credit)
  if (!differ(debit, credit, HALF_CENT)) return []
  const message = `借方合计 ${formatMoneyZh(debit)}，贷方合计 ${formatMoneyZh(credit)}，差额 ${formatMoneyZh(debit - credit)}`
  return [issue('error', '借贷平衡', message, '请核对借贷金额。')]
}

function checkAttachments({ type, no, accessoryNum }: CheckedVoucher) {
  if (accessoryNum > 0 || withoutBlanks(type || no).includes('转账')) return []
  const advice = '转账凭证允许无附件；其他凭证请核对是否漏传附件。'
  return [issue('warn', '附件张数', '附件张数为 0。', advice)]
}

function applyRule(rule: VoucherCheckRule, voucher: CheckedVoucher): AccountingCheckIssue[] {
  if (rule.type === 'balance-equation') return []
  if (rule.type === 'fixed-asset-capital') return checkFixedAssets(rule, voucher.details)
  if (!mentionsAny(voucher, rule.keywords)) return []
  const occasion = `摘要包含“${rule.keywords.join(' / ')}”`
  return rule.type === 'keyword-eco'
    ? checkEcoCode(rule, voucher.details, occasion)
    : checkSubjectSet(rule, voucher.details, occasion)
}

function mentionsAny({ summary, details }: CheckedVoucher, keywords: string[]) {
  const text = withoutBlanks(summary + details.map((l) => l.summary + l.subjectName).join(''))
  // The text has lost its blanks, so a keyword that kept one could never be found.
  return keywords.some((keyword) => text.includes(withoutBlanks(keyword)))
}

function checkEcoCode(rule: VoucherCheckRule<'keyword-eco'>, lines: Line[], occasion: string) {
  if (!rule.expectedEcoCode) return []
  const expenses = lines.filter(isBudgetExpense)
  if (!expenses.length)
    return [ruleIssue(rule, `${occasion}，但未找到对应预算支出分录。`, NO_EXPENSE_ADVICE)]
  const expected = named(rule.expectedEcoCode, rule.expectedEcoName)
  return expenses
    .filter((line) => line.expEcoCode !== rule.expectedEcoCode)
    .map((line) =>
      ruleIssue(
        rule,
        `${lineLabel(line)}部门支出经济分类为 ${named(line.expEcoCode, line.expEcoName)}，应为 ${expected}。`,
        rule.suggestion || `应修改为${expected}。`,
      ),
    )
}

function checkSubjectSet(
  rule: VoucherCheckRule<'keyword-subject-set'>,
  lines: Line[],
  occasion: string,
) {
  const otherThan = (code: string, kind: string, ofKind: Line[]) =>
    ofKind
      .filter((line) => code && !hasSubject(line, code))
      .map((line) =>
        ruleIssue(
          rule,
          `${occasion}，${kind}分录应为 ${code}，当前为 ${named(line.subjectCode, line.subjectName)}。`,
          `应修改为${code}。`,
        ),
      )
  const missing = rule.requiredSubjects
    .filter((subject) => !lines.some((line) => books(line, subject)))
    .map(({ code, name }) => named(code, name))
  const lack = `${occasion}，凭证应包含指定科目，当前缺少：${missing.join('、')}。`
  const advice = rule.suggestion || '请按规则库中的科目组合调整。'
  return [
    ...(missing.length ? [ruleIssue(rule, lack, advice)] : []),
    ...otherThan(rule.expectedBudgetExpenseSubjectCode, '预算支出', lines.filter(isBudgetExpense)),
    ...otherThan(rule.expectedBudgetRevenueSubjectCode, '预算收入', lines.filter(isBudgetRevenue)),
  ]
}

function checkFixedAssets(rule: VoucherCheckRule<'fixed-asset-capital'>, lines: Line[]) {
  const assets = lines.filter((line) => beginsWithAny(line, rule.fixedAssetPrefixes))
  if (!assets.length || !rule.allowedEcoCodes.length) return []
  const prefixes = rule.budgetExpensePrefixes.length ? rule.budgetExpensePrefixes : ['720']
  const expenses = lines.filter((line) => isBudgetExpense(line) && beginsWithAny(line, prefixes))
  if (!expenses.length) {
    const message = `凭证包含固定资产类科目（${assets.map(lineLabel).join('、')}），但未找到对应预算支出分录。`
    return [ruleIssue(rule, message, NO_EXPENSE_ADVICE)]
  }

  // A voucher may pay other things too: an expense of just the assets' amount is theirs.
  const assetTotal = totalOf(assets, (line) => line.debit)
  const sameAmount = expenses.filter((line) => !differ(line.debit, assetTotal, HALF_CENT))
  return (sameAmount.length ? sameAmount : expenses)
    .filter((line) => !rule.allowedEcoCodes.includes(line.expEcoCode))
    .map((line) =>
      ruleIssue(
        rule,
        `凭证包含固定资产类科目，对应预算支出 ${lineLabel(line)} 的部门支出经济分类为 ${named(line.expEcoCode, line.expEcoName)}，不是 310 类资本性支出。`,
        rule.suggestion || '应修改为310类资本性支出。',
      ),
    )
}

function checkFunctionCode(line: Line, { functionCode, retiredFunctionCode }: FunctionCodes) {
  const text = withoutBlanks(line.summary + line.assistantSummary + line.budgetProjectName)
  const isRetiredRent = text.includes('退休') && /房补|提租/.test(text)
  const target = codeForm(
    isRetiredRent ? retiredFunctionCode || RETIRED_FUNCTION_CODE : functionCode,
  )
  if (!line.expFuncCode || !target || line.expFuncCode === target) return []
  const booked = `支出功能分类为 ${named(line.expFuncCode, line.expFuncName)}`
  const [message, advice] = isRetiredRent
    ? [
        `识别为退休房补分录，${booked}，应为 ${target}。`,
        '退休提租补贴必须使用 2210202，不按系统设置中的普通支出功能分类校验。',
      ]
    : [`${booked}，系统设置为 ${target}。`, '请核对凭证支出功能分类是否选错。']
  return [issue('warn', '支出功能分类', lineLabel(line) + message, advice)]
}

function isBudgetExpense({ debit, subjectCode, budgetDebitCode }: Line) {
  return debit > 0 && (subjectCode.startsWith('720') || budgetDebitCode.startsWith('720'))
}

function isBudgetRevenue({ credit, subjectCode, budgetCreditCode }: Line) {
  return credit > 0 && (subjectCode.startsWith('660') || budgetCreditCode.startsWith('660'))
}

function hasSubject(line: Line, code: string) {
  return [line.subjectCode, line.budgetDebitCode, line.budgetCreditCode].includes(code)
}

function books(line: Line, { code, direction }: RequiredSubject) {
  return hasSubject(line, code) && (direction === 'any' || line[direction] > 0)
}

function named(code: string, name: string) {
  return joinPresent([code || '空', name])
}

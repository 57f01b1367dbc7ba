/** What the buttons of the two rule lists do. */

import { nextTick } from 'vue'
import { fixedAssetRule } from '../../../shared/portal/rules/built-in-check-rules.ts'
import type { VoucherCheckRule } from '../../../shared/portal/rules/check-rules.ts'
import type {
  AutoVoucherGenerateRule,
  RuleAction,
  RuleCondition,
} from '../../../shared/portal/rules/generation-rules.ts'

const BLANK = { enabled: true, level: 'warn', suggestion: '' } as const

/** By the button that adds it. */
export const NEW_CHECK_RULES: Record<string, () => VoucherCheckRule> = {
  新增经济分类规则: () => ({
    ...BLANK,
    id: newRuleId('R-ECO'),
    type: 'keyword-eco',
    name: '关键词经济分类',
    keywords: [],
    expectedEcoCode: '',
    expectedEcoName: '',
  }),
  新增科目组合规则: () => ({
    ...BLANK,
    id: newRuleId('R-SUBJECT'),
    type: 'keyword-subject-set',
    name: '关键词科目组合',
    keywords: [],
    requiredSubjects: [],
    expectedBudgetExpenseSubjectCode: '',
    expectedBudgetRevenueSubjectCode: '',
  }),
  新增固定资产规则: () => fixedAssetRule(newRuleId('R-FIXED')),
  新增余额表勾稽规则: () => ({
    ...BLANK,
    id: newRuleId('R-BALANCE'),
    type: 'balance-equation',
    name: '余额表科目勾稽',
    level: 'error',
    sourceCode: '',
    sourceName: '',
    sourceFields: ['credit'],
    targetSubjects: [],
  }),
}

export const NEW_GENERATION_RULES: Record<string, (priority: number) => AutoVoucherGenerateRule> = {
  新增纳入规则: (priority) =>
    userRule('R-INCLUDE', '新的纳入规则', priority, 'include', {
      field: 'gov_exp_eco_code',
      operator: 'equals',
      value: '50502',
    }),
  新增改分类规则: (priority) =>
    userRule('R-ECO', '新的改分类规则', priority, 'setExpenseEco', {
      field: 'payee_name',
      operator: 'containsAny',
      value: [],
    }),
}

export function blankAction(type: RuleAction['type']): RuleAction {
  return type === 'setExpenseEco' ? { type, code: '', name: '', id: '' } : { type }
}

/** From now on a system rule stays as stored, and no longer follows the built-in one. */
export function markChanged(rule: AutoVoucherGenerateRule) {
  rule.userModified = true
  rule.updatedAt = new Date().toISOString()
}

/** The end of a list is mostly out of sight, and the button would seem to do nothing. */
export async function appendRule<Rule>(rules: Rule[], rule: Rule, cards: Element | null) {
  rules.push(rule)
  await nextTick()
  cards?.lastElementChild?.scrollIntoView({ block: 'nearest' })
}

/** Answers the copy, which stands right after the rule. */
export function copyRule<Rule extends { name: string }>(rules: Rule[], index: number): Rule {
  const rule = rules[index]
  const copy = JSON.parse(JSON.stringify(rule))
  rules.splice(index + 1, 0, { ...copy, id: newRuleId('R-COPY'), name: `${rule.name} 副本` })
  return rules[index + 1]
}

export function moveRule(rules: unknown[], index: number, by: -1 | 1) {
  rules.splice(index + by, 0, ...rules.splice(index, 1))
}

const keys = new WeakMap<object, symbol>()

/** Keeps a card with its rule. The id will not do: an imported file may repeat one. */
export function keyOf(rule: object): symbol {
  if (!keys.has(rule)) keys.set(rule, Symbol())
  return keys.get(rule) as symbol
}

function userRule(
  prefix: string,
  name: string,
  priority: number,
  action: RuleAction['type'],
  condition: RuleCondition,
): AutoVoucherGenerateRule {
  return {
    id: newRuleId(prefix),
    name,
    enabled: true,
    priority,
    origin: 'user',
    systemVersion: '',
    userModified: true,
    updatedAt: new Date().toISOString(),
    conditions: [condition],
    actions: [blankAction(action)],
  }
}

function newRuleId(prefix: string): string {
  return `${prefix}-${Date.now()}-${Math.floor(Math.random() * 1000)}`
}

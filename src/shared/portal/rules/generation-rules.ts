/** The rules by which 自动生成凭证 takes bills in and classifies them. */

import { isRecord } from '../../json.ts'
import { codeForm, withSingleBlanks } from '../../text.ts'
import { readEntries, textList } from './lists.ts'

const BUILT_IN_VERSION = '2026.06.22.1'
export const DEFAULT_SUMMARY_TEMPLATE = '支付{{expenseEcoNameWithoutCode}}'

/**
 * A condition whose field is not a key here is dropped when rules are read, so removing a key
 * silently widens the stored rules that used it.
 */
export const CONDITION_FIELDS = {
  gov_exp_eco_code: '政府经济分类编码',
  gov_exp_eco_name: '政府经济分类名称',
  expense_eco_code: '部门经济分类编码',
  expense_eco_name: '部门经济分类名称',
  bill_type: '单据类型',
  payee_name: '收款人名称',
  summary: '摘要',
}
/**
 * An operator that is not a key here is read as `equals`; the condition itself stays.
 */
export const CONDITION_OPERATORS = {
  equals: '等于',
  contains: '包含',
  containsAny: '包含任一',
  notContains: '不包含',
}

export interface RuleCondition {
  field: keyof typeof CONDITION_FIELDS
  operator: keyof typeof CONDITION_OPERATORS
  value: string | string[]
}

/** A department economic classification; `id` is the portal's own and may be empty. */
export interface ExpenseEco {
  code: string
  name: string
  id: string
}

export type RuleAction = { type: 'include' | 'exclude' } | ({ type: 'setExpenseEco' } & ExpenseEco)

export interface AutoVoucherGenerateRule {
  id: string
  name: string
  enabled: boolean
  priority: number
  origin: 'system' | 'user'
  systemVersion: string
  /** Until then a system rule follows the built-in one. */
  userModified: boolean
  updatedAt: string
  /** All must hold; a rule without any matches every bill. */
  conditions: RuleCondition[]
  actions: RuleAction[]
}

export interface AutoVoucherGenerateRuleLibrary {
  kind: 'auto-voucher-generate-rules'
  schemaVersion: number
  libraryVersion: string
  name: string
  generation: ReturnType<typeof normalizeAutoVoucherGrouping>
  /** By ascending priority. */
  rules: AutoVoucherGenerateRule[]
  updatedAt: string
}

/**
 * These entries pass through `readRules` like stored ones, which fills in what they leave out:
 * enabled, origin `system` and the built-in version. The `id` ties a stored copy to its entry, so
 * after a changed id the stored copy would stay on as a separate rule beside the new one.
 */
const SYSTEM_RULES = [
  {
    id: 'R-EXCLUDE-PAY-REFUND',
    name: '排除支付退款',
    priority: 5,
    conditions: [{ field: 'bill_type', operator: 'contains', value: '支付退款' }],
    actions: [{ type: 'exclude' }],
  },
  {
    id: 'R-INCLUDE-GOV-50502',
    name: '只处理政府经济分类50502商品和服务支出',
    priority: 10,
    conditions: [{ field: 'gov_exp_eco_code', operator: 'equals', value: '50502' }],
    actions: [{ type: 'include' }],
  },
  {
    id: 'R-SECURITY-30209',
    name: '保安安保改物业管理费',
    priority: 20,
    conditions: [{ field: 'payee_name', operator: 'containsAny', value: ['保安', '安保'] }],
    actions: [{ type: 'setExpenseEco', code: '30209', name: '物业管理费', id: '24' }],
  },
]

/** Makes a library of anything; the system rules are always in it. */
export function normalizeAutoVoucherGenerateRules(
  value: unknown,
  now: Date,
): AutoVoucherGenerateRuleLibrary {
  const stored = isRecord(value) ? value : {}
  // System rules come first out of the merge and the sort below is stable, so at equal priority a
  // system rule precedes a listed one.
  const rules = mergeSystemAutoVoucherRules(readRules(stored.rules, now), now)
  return {
    kind: 'auto-voucher-generate-rules',
    schemaVersion: 1,
    libraryVersion: BUILT_IN_VERSION,
    name: withSingleBlanks(stored.name) || '自动生成凭证规则库',
    generation: normalizeAutoVoucherGrouping(stored.generation),
    rules: rules.sort((a, b) => a.priority - b.priority),
    updatedAt: withSingleBlanks(stored.updatedAt) || now.toISOString(),
  }
}

function readRules(list: unknown, now: Date) {
  return readEntries(list, (rule, position) => normalizeAutoVoucherRule(rule, position, now))
}

/**
 * Only a non-object is refused; any other entry is completed with defaults. An origin other than
 * `user` counts as `system`, even for an id that no system rule has.
 */
function normalizeAutoVoucherRule(
  rule: unknown,
  position: number,
  now: Date,
): AutoVoucherGenerateRule | undefined {
  if (!isRecord(rule)) return undefined
  const isUsers = rule.origin === 'user'
  // A missing priority becomes NaN and gives way to the place in the list: the third entry, at
  // position 2, gets 30. Entries that were refused still count towards the position. The text '7'
  // becomes 7, while null and an empty text become 0, which is finite and stays.
  const priority = Number(rule.priority)
  return {
    id: withSingleBlanks(rule.id) || `R-AUTO-${now.getTime()}-${position}`,
    name: withSingleBlanks(rule.name) || '未命名规则',
    enabled: rule.enabled !== false,
    priority: Number.isFinite(priority) ? priority : (position + 1) * 10,
    origin: isUsers ? 'user' : 'system',
    systemVersion: withSingleBlanks(rule.systemVersion) || (isUsers ? '' : BUILT_IN_VERSION),
    userModified: isUsers || rule.userModified === true,
    updatedAt: withSingleBlanks(rule.updatedAt),
    conditions: normalizeRuleConditions(rule.conditions),
    actions: normalizeRuleActions(rule.actions),
  }
}

/**
 * Builds one rule for each system rule, whether listed or not, then appends the listed rules with
 * other ids. Those are not checked against each other, so repeated ids among them all remain.
 */
function mergeSystemAutoVoucherRules(listed: AutoVoucherGenerateRule[], now: Date) {
  const systemRules = readRules(SYSTEM_RULES, now).map((builtIn) => {
    // When an id is listed several times the last one counts; the final filter drops the others. A
    // rule not listed at all stands in for itself.
    const own = listed.findLast(({ id }) => id === builtIn.id) ?? builtIn
    if (own.userModified) return own
    // Here 0 counts as not set and yields to the built-in priority. A user's changed rule has
    // already been returned and keeps its 0.
    const priority = own.priority || builtIn.priority
    const updatedAt = own.updatedAt || now.toISOString()
    // From an unchanged stored rule only the switch, the priority and the time survive. Name,
    // conditions, actions and version come from the built-in rule, which is how edits to
    // `SYSTEM_RULES` reach existing libraries.
    return { ...builtIn, enabled: own.enabled, priority, updatedAt }
  })
  return [...systemRules, ...listed.filter(({ id }) => !SYSTEM_RULES.some((s) => s.id === id))]
}

function normalizeAutoVoucherGrouping(value: unknown) {
  const template = isRecord(value) ? withSingleBlanks(value.summaryTemplate) : ''
  return {
    groupBy: 'expenseEcoCode' as const,
    summaryTemplate: template || DEFAULT_SUMMARY_TEMPLATE,
    attachmentCount: 'selectedRowCount' as const,
  }
}

function normalizeRuleConditions(list: unknown): RuleCondition[] {
  return readEntries(list, (condition) => {
    if (!isRecord(condition) || !isKeyOf(CONDITION_FIELDS, condition.field)) return undefined
    const { field, operator, value: stored } = condition
    const value = Array.isArray(stored) ? textList(stored) : withSingleBlanks(stored)
    // One check covers both the empty text and the list left without items. Since all conditions
    // must hold, each one dropped makes its rule match more bills, up to every bill when none is
    // left.
    if (!value.length) return undefined
    return { field, operator: isKeyOf(CONDITION_OPERATORS, operator) ? operator : 'equals', value }
  })
}

/**
 * Builds each action anew, so stray properties are lost. A `setExpenseEco` needs both code and
 * name, but may lack the portal's id.
 */
function normalizeRuleActions(list: unknown): RuleAction[] {
  return readEntries<RuleAction>(list, (action) => {
    if (!isRecord(action)) return undefined
    const { type } = action
    if (type === 'include' || type === 'exclude') return { type }
    const [code, name] = [codeForm(action.code), withSingleBlanks(action.name)]
    if (type !== 'setExpenseEco' || !code || !name) return undefined
    return { type, code, name, id: withSingleBlanks(action.id) }
  })
}

function isKeyOf<Table extends object>(table: Table, key: unknown): key is keyof Table {
  // `Object.hasOwn` keeps out inherited names such as `toString`, which the `in` operator would
  // accept.
  return typeof key === 'string' && Object.hasOwn(table, key)
}

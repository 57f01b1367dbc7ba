import { distinct } from '../../lists.ts'
import { codeForm, withoutBlanks } from '../../text.ts'
import { firstText, type PortalRow } from '../fields.ts'
import type {
  AutoVoucherGenerateRule,
  ExpenseEco,
  RuleCondition,
} from '../rules/generation-rules.ts'
import { billField } from './bills.ts'

/** The bills of one department economic classification. */
export interface VoucherGroup {
  expenseEco: ExpenseEco
  /** Copies, as the rules have left them. */
  bills: PortalRow[]
  ruleIds: string[]
}

/** In the order of their first bills. A bill without a classification code is left out. */
export function buildGroups(
  bills: readonly PortalRow[],
  rules: readonly AutoVoucherGenerateRule[],
): VoucherGroup[] {
  const groups = new Map<string, VoucherGroup>()
  for (const { bill, ruleIds, isTakenIn } of bills.map((row) => applyRules(row, rules))) {
    const expenseEco = expenseEcoOf(bill)
    if (!isTakenIn || !expenseEco.code) continue
    const group = groups.get(expenseEco.code) ?? { expenseEco, bills: [], ruleIds: [] }
    group.expenseEco.id ||= expenseEco.id
    group.bills.push(bill)
    group.ruleIds = distinct([...group.ruleIds, ...ruleIds])
    groups.set(expenseEco.code, group)
  }
  return [...groups.values()]
}

/** A later rule sees what an earlier one has set; an exclusion wins whatever the order. */
function applyRules(row: PortalRow, rules: readonly AutoVoucherGenerateRule[]) {
  const bill = { ...row }
  const ruleIds: string[] = []
  const verdicts = new Set<string>()
  for (const { id, enabled, conditions, actions } of rules) {
    if (!enabled || !conditions.every((condition) => holds(condition, bill))) continue
    ruleIds.push(id)
    for (const action of actions)
      if (action.type === 'setExpenseEco') Object.assign(bill, reclassified(bill, action))
      else verdicts.add(action.type)
  }
  return { bill, ruleIds, isTakenIn: verdicts.has('include') && !verdicts.has('exclude') }
}

function holds({ field, operator, value }: RuleCondition, bill: PortalRow): boolean {
  const actual = withoutBlanks(billField(bill, field))
  const expected = [value].flat().map(withoutBlanks)
  switch (operator) {
    case 'equals':
      return field.endsWith('_code')
        ? codeForm(actual) === codeForm(expected[0])
        : actual === expected[0]
    case 'contains':
      return actual.includes(expected[0])
    case 'notContains':
      return !actual.includes(expected[0])
    case 'containsAny':
      return expected.some((text) => actual.includes(text))
  }
}

/** Without an id of the rule's, the bill keeps its own only if that still names the same code. */
function reclassified(bill: PortalRow, { code, name, id }: ExpenseEco): PortalRow {
  const keepsCode = expenseEcoOf(bill).code === code
  return {
    exp_eco_code: code,
    exp_eco_defCode: code,
    dep_bgt_eco_code: code,
    exp_eco_name: name,
    dep_bgt_eco_name: name,
    exp_eco_id: id || (keepsCode ? bill.exp_eco_id : undefined),
    __autoExpenseEcoCode: code,
    __autoExpenseEcoName: name,
    __autoExpenseEcoId: id,
  }
}

function expenseEcoOf(bill: PortalRow): ExpenseEco {
  return {
    code: codeForm(billField(bill, 'expense_eco_code')),
    name: billField(bill, 'expense_eco_name'),
    id: firstText(bill, '__autoExpenseEcoId', 'exp_eco_id'),
  }
}

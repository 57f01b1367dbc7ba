/** What we change in the vouchers that the portal generates. All else goes back as it came. */

import { isRecord } from '../../json.ts'
import { firstAmount, firstCode, firstText, type PortalRow } from '../fields.ts'
import type { ExpenseEco } from '../rules/generation-rules.ts'

/** The kinds of subject in a voucher's order: costs, income, budget expenses, budget income. */
const LINE_ORDER = [
  { kind: '5', usualAmount: debitOf },
  { kind: '4', usualAmount: creditOf },
  { kind: '7', usualAmount: debitOf },
  { kind: '6', usualAmount: creditOf },
]

/** Fills in what the bills left open from the first budget expense line of their code. */
export function completeExpenseEco(own: ExpenseEco, vouchers: readonly PortalRow[]): ExpenseEco {
  const expenses = vouchers.flatMap(linesOf).filter(isBudgetExpense)
  const line = expenses.find((expense) => !hasOtherCode(expense, own.code)) ?? {}
  return {
    code: own.code,
    name: own.name || firstText(line, 'exp_eco_name', 'exp_eco_code_name'),
    id: own.id || firstText(line, 'exp_eco_id'),
  }
}

export function renderSummary(template: string, { code, name }: ExpenseEco): string {
  const rawName = name || code
  const values = {
    expenseEcoNameWithoutCode: rawName.replace(/^\s*[0-9a-z]+\s*/i, '') || rawName,
    expenseEcoName: name,
    expenseEcoCode: code,
  }
  return template.replace(
    /\{\{\s*(expenseEco(?:NameWithoutCode|Name|Code))\s*\}\}/g,
    (_, key: keyof typeof values) => values[key],
  )
}

export function applyVoucherMutations(
  vouchers: readonly PortalRow[],
  group: { expenseEco: ExpenseEco; summary: string; attachmentCount: number },
): PortalRow[] {
  const { code, name, id } = group.expenseEco
  const summaries = { summary: group.summary, assistant_summary: group.summary }
  const classification = (line: PortalRow) => ({
    exp_eco_code: code,
    exp_eco_defCode: code,
    exp_eco_name: name,
    // The id of another classification would book the line under that one.
    exp_eco_id: id || (hasOtherCode(line, code) ? undefined : line.exp_eco_id),
  })
  return vouchers.map((voucher) => ({
    ...voucher,
    ...summaries,
    accessory_num: group.attachmentCount,
    details: linesOf(voucher)
      .sort(
        (a, b) =>
          rankOf(a) - rankOf(b) || firstAmount(a, 'detail_id') - firstAmount(b, 'detail_id'),
      )
      .map((line, position) => ({
        ...line,
        tr_index: position,
        detail_id: position + 1,
        ...summaries,
        ...(isBudgetExpense(line) && classification(line)),
      })),
  }))
}

function linesOf({ details }: PortalRow): PortalRow[] {
  return Array.isArray(details) ? details.filter(isRecord) : []
}

/** Within its kind, a line on the usual side comes first. */
function rankOf(line: PortalRow): number {
  const position = LINE_ORDER.findIndex(
    ({ kind }) =>
      firstText(line, 'subject_type') === kind || firstText(line, 'as_code').startsWith(kind),
  )
  if (position < 0) return 2 * LINE_ORDER.length
  return 2 * position + (LINE_ORDER[position].usualAmount(line) > 0 ? 0 : 1)
}

function isBudgetExpense(line: PortalRow): boolean {
  return (
    firstText(line, 'exp_eco_code', 'exp_eco_name') !== '' ||
    firstText(line, 'as_code').startsWith('720') ||
    firstText(line, 'subject_type') === '7' ||
    (line.money_type === 'debite' && debitOf(line) > 0)
  )
}

function hasOtherCode(line: PortalRow, code: string): boolean {
  return ![code, ''].includes(firstCode(line, 'exp_eco_code', 'exp_eco_defCode'))
}

function debitOf(line: PortalRow): number {
  return firstAmount(line, 'deb_money', 'debit', 'realAmt')
}

function creditOf(line: PortalRow): number {
  return firstAmount(line, 'cre_money', 'credit')
}

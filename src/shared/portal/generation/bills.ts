/** The direct-payment bills that wait for a voucher, as rows of the portal's grid. */

import { firstText, type PortalRow } from '../fields.ts'
import type { RuleCondition } from '../rules/generation-rules.ts'

const BILL_KEYS = ['bill_id', 'bill_no', 'pay_cert_no', 'pay_voucher_no', 'pay_note_id']

const TYPE_KEYS = ['bill', 'business', 'pay', 'voucher', 'doc'].flatMap((kind) => [
  `${kind}_type_name`,
  `${kind}TypeName`,
  `${kind}_type`,
  `${kind}Type`,
])

/** The keys that begin with `__auto` hold what a rule has set. */
const FIELD_KEYS: Record<RuleCondition['field'], string[]> = {
  gov_exp_eco_code: ['gov_exp_eco_code', 'gov_bgt_eco_code', 'gov_exp_eco_defCode'],
  gov_exp_eco_name: ['gov_exp_eco_name', 'gov_bgt_eco_name', 'gov_exp_eco_code_name'],
  expense_eco_code: ['__autoExpenseEcoCode', 'exp_eco_code', 'dep_bgt_eco_code', 'exp_eco_defCode'],
  expense_eco_name: [
    '__autoExpenseEcoName',
    'exp_eco_name',
    'dep_bgt_eco_name',
    'exp_eco_code_name',
  ],
  bill_type: TYPE_KEYS,
  payee_name: ['hold_s1', 'payee_acct_name', 'payee_name', 'payee_acct_name_name'],
  summary: ['summary', 'use_des', 'remark'],
}

export function billField(bill: PortalRow, field: RuleCondition['field']): string {
  return firstText(bill, ...FIELD_KEYS[field])
}

/** Each bill once, and none of a grid's other rows, such as its totals. */
export function billsAmong(rows: readonly PortalRow[]): PortalRow[] {
  const byKey = new Map<string, PortalRow>()
  for (const row of rows.filter(rowKeyOf)) {
    const key =
      firstText(row, 'bill_id', 'bill_no', 'pay_cert_no', 'pay_note_id') || JSON.stringify(row)
    if (!byKey.has(key)) byKey.set(key, row)
  }
  return [...byKey.values()]
}

/** Finds a bill again after the grid has reloaded; empty for a row that is no bill. */
export function rowKeyOf(row: PortalRow): string {
  return firstText(row, ...BILL_KEYS)
}

/** As a clerk finds it in the list. */
export function nameOfBill(bill: PortalRow): string {
  const number = firstText(bill, 'bill_no', 'pay_cert_no', 'pay_voucher_no')
  return [number, billField(bill, 'payee_name')].filter(Boolean).join(' ') || rowKeyOf(bill)
}

/** A person while being edited. */

import { roundCents, sameCents } from '../../shared/money.ts'
import { isMonthKey } from '../../shared/periods.ts'
import {
  amountOf,
  copyLedgerRow,
  isLedgerAmount,
  setAmount,
  TEMPORARY_AMOUNT_FIELDS,
  type TemporaryAmountField,
  zeroFilledLedgerRow,
} from '../../shared/temp-payroll/fields.ts'
import {
  computeTemporaryPayrollTotals,
  type TemporaryRowContent,
} from '../../shared/temp-payroll/row.ts'

export interface PersonDraft {
  /** An empty amount counts 0. */
  person: TemporaryRowContent
  isNew: boolean
  period: string
  atOpening: TemporaryRowContent
  /** The user has typed or cleared 扣五险后个税前金额. */
  isNetPayTouched: boolean
}

export function beginDraft(row: TemporaryRowContent, period: string, isNew: boolean): PersonDraft {
  const person = copyLedgerRow(row)
  // An empty box is quicker to type into than one that holds 0.00.
  for (const field of TEMPORARY_AMOUNT_FIELDS)
    setAmount(person, field, amountOf(row, field) || null)
  return { person, isNew, period, atOpening: copyLedgerRow(person), isNetPayTouched: false }
}

export function hasChanges({ person, atOpening }: PersonDraft): boolean {
  return textOf(person) !== textOf(atOpening)
}

/** While 基本工资 and 其他工资 are the only earnings, the amount after insurance is their sum. */
export function changeEditorAmount(
  person: TemporaryRowContent,
  field: TemporaryAmountField,
  amount: number | null,
) {
  setAmount(person, field, amount)
  const isFollowed = field.key === 'basicSalary' || field.key === 'otherSalary'
  if (!isFollowed || !person.netHousingIncluded || hasFurtherEarnings(person)) return
  const { basicSalary, otherSalary } = person.earnings
  person.preTaxNetPay = roundCents((basicSalary ?? 0) + (otherSalary ?? 0))
}

/**
 * The net pay would come from an amount that the user never saw part from the earnings: it kept still
 * while they changed, or follows them although it stood for less.
 */
export function isNetPayLeftBehind({ person, atOpening, isNetPayTouched }: PersonDraft): boolean {
  if (isNetPayTouched || person.preTaxNetPay === null) return false
  const [before, after] = [atOpening, person].map((row) => {
    const { grossPay, personalInsuranceTotal } = computeTemporaryPayrollTotals(row)
    return grossPay - (row.preTaxNetPay ?? grossPay - personalInsuranceTotal)
  })
  return !sameCents(before, after)
}

export function findDraftFault({ person, period }: PersonDraft): string | undefined {
  if (!person.name.trim()) return '请填写姓名。'
  const wrong = TEMPORARY_AMOUNT_FIELDS.find(
    (field) => !isLedgerAmount(amountOf(person, field) ?? 0),
  )
  if (wrong) return `${wrong.label}请填写有效的非负金额，未核实的金额可以留空。`
  if (!isLedgerAmount(person.preTaxNetPay ?? 0))
    return '扣五险后个税前金额请填写有效的非负金额，未核实可以留空。'
  return isMonthKey(period) ? undefined : '请选择工资所属月份'
}

function hasFurtherEarnings({ earnings }: TemporaryRowContent) {
  return [earnings.allowance, earnings.performance, earnings.overtime, earnings.backPay].some(
    Boolean,
  )
}

function textOf(person: TemporaryRowContent) {
  return JSON.stringify(zeroFilledLedgerRow(person))
}

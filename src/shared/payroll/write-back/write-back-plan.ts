/** What must change in a salary table so that it agrees with the salary workbook. */

import { parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import { requireWorksheetColumn } from '../../worksheets/worksheets.ts'
import type { SalaryWorkbookPerson } from '../sources/sources.ts'
import {
  dedupeIdentityReviews,
  type IdentityOptions,
  resolvePeopleByIdentity,
} from '../tables/identity-review.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  hasField,
  indexPeopleByName,
  isSummableAmountField,
  type PersonRows,
  type SalaryRow,
  type SalaryTable,
  sumOfRows,
} from '../tables/salary-people.ts'
import type { AmountsByIdCard, SalaryWriteBackChange, SalaryWriteBackPlan } from './write-back.ts'

/** The fields that a table shares with the workbook, which calls them by the same names. */
export const ACTIVE_SALARY_COMPARE_FIELDS = [
  '姓名',
  '岗位工资',
  '薪级工资',
  '岗位津贴',
  '生活补贴',
  '其他一',
  '教（工）龄补贴',
  '住房补贴',
  '交通费',
  '养老保险缴费',
  '职业年金缴费',
  '医疗保险',
  '失业保险',
  '公积金',
] as const

/**
 * These are totals rather than single items, so the plan for such a table sets 应发工资小计 and 实发合计
 * directly, and computePlannedUpdates has to respect them.
 */
export const OTHER_SALARY_COMPARE_FIELDS = ['姓名', '应发工资小计', '实发合计'] as const

/**
 * Describes how one table field is planned: what the workbook says it should be, and where a new
 * amount goes.
 */
interface FieldRule {
  fieldName: string
  /**
   * Must return a rounded amount, because planByRules compares it with the table's sum by strict
   * equality.
   */
  amountOf(person: SalaryWorkbookPerson): number
  /** The batch for a person who has the amount in none yet. */
  batchHint?: string
  /** Where the amount comes from, if not from the item of the same name. */
  reason?: string
}

/**
 * A refusal carries no updates, only the reason that ends up in the manual list.
 */
type BatchChoice =
  | ({ ok: true } & Pick<SalaryWriteBackChange, 'batchCode' | 'reason' | 'updates'>)
  | { ok: false; reason: string }

/** 补扣工资 is planned without the tax, which the write-back adds. */
const BACKPAY_RULES: FieldRule[] = [
  {
    fieldName: '补发工资',
    // The two items are not netted. With 500 in one and -200 in the other, 补发工资 gets 500 and 补扣工资
    // gets 200.
    amountOf: (person) => splitBackpayIncreaseDeduction(person).increase,
    batchHint: '001',
    reason: '两个补发项目正数汇总',
  },
  {
    fieldName: '补扣工资',
    amountOf: (person) => splitBackpayIncreaseDeduction(person).deduction,
    batchHint: '001',
    reason: '两个补发项目负数与个税汇总',
  },
]

/**
 * The batches named here are only the fallback, used when the table itself shows no usual batch
 * for the field.
 */
export function compareActiveSalaryTable(
  people: readonly SalaryWorkbookPerson[],
  active: SalaryTable,
  options: IdentityOptions = {},
): SalaryWriteBackPlan {
  return planSalaryFieldWriteBack(people, active, ACTIVE_SALARY_COMPARE_FIELDS, options, (field) =>
    field === '交通费' ? '002' : '001',
  )
}

export function planActiveBackpayWriteBack(
  people: readonly SalaryWorkbookPerson[],
  active: SalaryTable,
  options: IdentityOptions = {},
): SalaryWriteBackPlan {
  // Missing columns are reported before any planning. The general planner would instead drop a
  // field that the table lacks.
  for (const field of ['证件号码', '姓名', '补发工资', '补扣工资'])
    requireWorksheetColumn(active.worksheet, field)
  const local = groupCurrentRowsByPerson(active.rows)
  return planByRules(people, active.worksheet.name, local, BACKPAY_RULES, options)
}

/**
 * No fallback batch is given, so an amount that no row carries yet needs a usual batch in the
 * table or a person with a single row; otherwise it goes to manual work.
 */
export function compareOtherSalaryTable(
  survivors: readonly SalaryWorkbookPerson[],
  other: SalaryTable,
  options: IdentityOptions = {},
): SalaryWriteBackPlan {
  return planSalaryFieldWriteBack(survivors, other, OTHER_SALARY_COMPARE_FIELDS, options)
}

function planSalaryFieldWriteBack(
  people: readonly SalaryWorkbookPerson[],
  table: SalaryTable,
  fieldNames: readonly string[],
  options: IdentityOptions = {},
  batchHintOf?: (fieldName: string) => string,
): SalaryWriteBackPlan {
  const { name: worksheetName, fields } = table.worksheet
  if (!hasField(table, '证件号码')) throw new Error(`${worksheetName} 缺少证件号码字段`)
  const local = groupCurrentRowsByPerson(table.rows)
  // Only current rows take part in finding the usual batch, so superseded rows have no say in it.
  const currentRows = local.flatMap(({ rows }) => rows)
  // A field that the table lacks or that cannot be summed gets no rule and is left out without an
  // error.
  const rules = fieldNames
    .filter((name) => fields.some((field) => field.name === name && isSummableAmountField(field)))
    .map(
      (fieldName): FieldRule => ({
        fieldName,
        // The usual batch is an empty string when there is none, which is why the fallback follows
        // with || and not with ??.
        amountOf: ({ values }) => roundMoney(parseNumberLoose(values[fieldName])),
        batchHint: usualBatchOf(currentRows, fieldName) || batchHintOf?.(fieldName),
      }),
    )
  return planByRules(people, worksheetName, local, rules, options)
}

/**
 * Changes and manual items are simply joined, so the plans should cover different fields. Reviews
 * are deduplicated because the same people pass through each plan.
 */
export function mergeWriteBackPreviews(...plans: SalaryWriteBackPlan[]): SalaryWriteBackPlan {
  return {
    changes: plans.flatMap(({ changes }) => changes),
    manual: plans.flatMap(({ manual }) => manual),
    identityReviews: dedupeIdentityReviews(plans.flatMap(({ identityReviews }) => identityReviews)),
  }
}

/** Which of a person's rows takes the amount. */
function chooseBatchRowForValue(
  rows: readonly SalaryRow[],
  fieldName: string,
  value: number,
  batchHint?: string,
): BatchChoice {
  // The whole amount goes into one row and the person's other rows are left alone. That is enough
  // for the sum to come out right, since a row is chosen only when the others hold 0 in this
  // field.
  const choose = (row: SalaryRow, reason: string): BatchChoice => ({
    ok: true,
    batchCode: batchCodeOfRow(row),
    reason,
    updates: [{ id: row.id, value }],
  })
  // Has to come before the search for a batch: clearing needs no choice, even if several batches
  // carry amounts. The empty batchCode says that no single batch is meant.
  if (value === 0) {
    const updates = rows.map(({ id }) => ({ id, value }))
    return { ok: true, batchCode: '', reason: '工资表为 0，清空该字段现有批次金额', updates }
  }
  // An existing amount decides before any hint. With 50 in 001 and a hint of 002, a new value of
  // 80 replaces the 50 in 001.
  const carrying = rowsCarrying(rows, fieldName)
  if (carrying.length === 1) return choose(carrying[0], '沿用该字段已有承载批次')
  if (carrying.length)
    return { ok: false, reason: '该字段在多个批次都有金额，无法自动判断拆分方式' }
  const hinted = rows.find((row) => batchCodeOfRow(row) === batchHint)
  if (hinted) return choose(hinted, '按该字段在一体化中的常用批次写入')
  // A single row takes the amount even if its batch is not the hinted one, as there is nowhere
  // else to put it.
  if (rows.length === 1) return choose(rows[0], '该人员只有一个批次行')
  const reason = batchHint
    ? `推断该字段常用批次为 ${batchHint}，但该人员没有对应批次行`
    : '该字段当前为 0，且无法推断应写入 001 还是 002'
  return { ok: false, reason }
}

/** The workbook's two back-pay items as what is paid and what is deducted, both positive. */
export function splitBackpayIncreaseDeduction({ values }: SalaryWorkbookPerson) {
  // Each item is sorted by its own sign before summing: 300 and 200 give an increase of 500, while
  // -300 and 200 give a deduction of 300 and an increase of 200.
  const amounts = [values.基本补发, values.绩效补发].map(parseNumberLoose)
  return {
    increase: sumMoney(amounts.filter((amount) => amount > 0)),
    deduction: Math.abs(sumMoney(amounts.filter((amount) => amount < 0))),
  }
}

/** Has an entry for every person, so it also tells the write-back who the workbook's people are. */
export function workbookDeductionTotalsByIdCard(
  people: readonly SalaryWorkbookPerson[],
): AmountsByIdCard {
  // If two people share an ID number, the later entry replaces the earlier one.
  return Object.fromEntries(
    people.map((person) => [person.idCard, splitBackpayIncreaseDeduction(person).deduction]),
  )
}

/**
 * Shared by all plans: match the people, compare each rule's amount with the table, then file the
 * difference as a change or as manual work.
 */
function planByRules(
  people: readonly SalaryWorkbookPerson[],
  worksheetName: string,
  local: readonly PersonRows[],
  rules: readonly FieldRule[],
  options: IdentityOptions,
): SalaryWriteBackPlan {
  // All people are resolved in one call so that rivals for the same table person can be noticed.
  // The result is read by position and must stay in the order of people.
  const matches = resolvePeopleByIdentity(worksheetName, people, indexPeopleByName(local), options)
  const plan: SalaryWriteBackPlan = { changes: [], manual: [], identityReviews: [] }
  for (const [position, source] of people.entries()) {
    const { person, review } = matches[position]
    if (review) plan.identityReviews.push(review)
    // Without a match nothing is planned for this person; at most the review above tells of them.
    if (!person) continue
    for (const { fieldName, amountOf, batchHint, reason } of rules) {
      // The table's side is the sum over all batches, so 100 and 50 agree with a workbook amount
      // of 150 and need no change.
      const [sourceValue, targetValue] = [amountOf(source), sumOfRows(person.rows, fieldName)]
      if (sourceValue === targetValue) continue
      // The number is the workbook's, even when an alias led to a table person with another one.
      // What ties a change to the table is the row ids in its updates.
      const [idCard, name] = [source.idCard, source.name || person.name]
      const item = { worksheetName, idCard, name, fieldName, sourceValue, targetValue }
      const choice = chooseBatchRowForValue(person.rows, fieldName, sourceValue, batchHint)
      if (choice.ok) {
        const { batchCode, updates } = choice
        // A rule's own reason replaces that of the batch choice here, while a manual item shows
        // both, because the user must know why no row was chosen.
        plan.changes.push({ ...item, batchCode, reason: reason ?? choice.reason, updates })
      } else
        plan.manual.push({ ...item, reason: [reason, choice.reason].filter(Boolean).join('，') })
    }
  }
  return plan
}

/** The batch that carries the field for most people; empty when there is no such one. */
function usualBatchOf(rows: readonly SalaryRow[], fieldName: string): string {
  // Three rows in 001 against one in 002 give 001; two against two give an empty string. If only
  // one batch carries the field, the second entry is undefined and the first wins.
  const [first, second] = [...Map.groupBy(rowsCarrying(rows, fieldName), batchCodeOfRow)]
    .map(([batchCode, { length }]) => ({ batchCode, length }))
    .sort((a, b) => b.length - a.length)
  return first && first.length !== second?.length ? first.batchCode : ''
}

/**
 * Negative amounts count as carried too; only 0 does not.
 */
function rowsCarrying(rows: readonly SalaryRow[], fieldName: string) {
  return rows.filter((row) => parseNumberLoose(row[fieldName]) !== 0)
}

/** The new values of every row that tax, plan and totals change. Preview and write both use them. */

import { normalizeIdCardKey } from '../../identity.ts'
import { formatMoneyZh, parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  ACTIVE_SALARY_EARNING_COLUMNS,
  ACTIVE_SALARY_INSURANCE_COLUMNS,
  computeSalaryTotals,
} from '../../worksheets/salary.ts'
import { requireWorksheetColumn, type WorksheetDefinition } from '../../worksheets/worksheets.ts'
import { type IdentityAliases, resolveIdCard } from '../tables/identity-review.ts'
import {
  type InsuranceArrearsEntry,
  insuranceSplitTotal,
  splitBackpayTaxAndInsurance,
  sumConfirmedInsuranceForPerson,
} from '../tables/insurance-arrears.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  hasField,
  type PersonRows,
  pickMainBatchRow,
  type SalaryRow,
  type SalaryTable,
} from '../tables/salary-people.ts'
import type {
  AmountsByIdCard,
  SalaryWriteBackChange,
  SalaryWriteBackOptions,
  SalaryWriteBackPreviewRow,
  SalaryWriteBackTotals,
} from './write-back.ts'

type Amounts = Record<string, number>

/**
 * One entry per table row, so a person paid in two batches can have two.
 */
export interface SalaryRowUpdate {
  worksheetName: string
  before: SalaryRow
  /** Only the fields whose amount changes. */
  values: Amounts
  /** What stood in 补扣工资 and gives way to the tax. */
  replacedDeduction?: number
}

/**
 * Amounts are keyed by the workbook's ID numbers, which underTableNumbers translates before use.
 */
export interface ActiveWriteBackInput extends SalaryWriteBackOptions {
  taxes?: AmountsByIdCard
  /** The back deductions of all the workbook's active people. */
  deductions?: AmountsByIdCard
  /** What leads from the numbers of those people to the table's. */
  aliases?: IdentityAliases
  arrears: readonly InsuranceArrearsEntry[]
  /**
   * May contain changes for other worksheets; those are skipped when the planned amounts are
   * collected.
   */
  changes?: readonly SalaryWriteBackChange[]
}

/**
 * Checked before any calculation, so a table without one of these columns fails at once and not
 * halfway through.
 */
const REQUIRED_ACTIVE_FIELDS = [
  '证件号码',
  '补扣工资',
  '当月个人所得税',
  '应发工资',
  '代扣工资',
  '代扣合计',
  '实发合计',
  ...ACTIVE_SALARY_EARNING_COLUMNS,
  ...ACTIVE_SALARY_INSURANCE_COLUMNS,
]

/**
 * Recalculates all current rows of the active table. Planned amounts are laid over each row first,
 * then 补扣工资 is rebuilt from arrears, tax and deductions, and last the totals are derived. The
 * order matters, because each step reads what the earlier ones set.
 */
export function computeActiveUpdates(
  active: SalaryTable,
  input: ActiveWriteBackInput,
): { updates: SalaryRowUpdate[]; totals: SalaryWriteBackTotals } {
  for (const field of REQUIRED_ACTIVE_FIELDS) requireWorksheetColumn(active.worksheet, field)
  const people = groupCurrentRowsByPerson(active.rows)
  const planned = plannedAmountsByRow(active, input.changes ?? [])
  // Only current rows are recalculated below, so a planned amount for an older row would otherwise
  // be lost without a word.
  assertOnlyCurrentRowsPlanned(planned, people)
  const [taxes, deductions] = underTableNumbers(people, input)
  // Once taxes are given or are to be cleared, 当月个人所得税 is set to 0 in all current rows, which
  // leaves 补扣工资 as the one place for the tax.
  const clearsOtherTaxField = taxes.size > 0 || input.clearTaxWhenMissing
  const totalsOf = totalsCalculator(active.worksheet)

  const recomputed = people.flatMap(({ idCard, rows }) => {
    const mainRow = pickMainBatchRow(rows)
    // Undefined means that 补扣工资 keeps its planned or present amount; 0 means that it is cut down
    // to the arrears.
    const withheld = amountToWithhold(taxes.get(idCard), deductions.get(idCard), input)
    return rows.map((row) => {
      // A copy, so that the fields added below do not get into the planned amounts.
      const values: Amounts = { ...planned.get(row.id) }
      const arrears = insuranceSplitTotal(
        sumConfirmedInsuranceForPerson(input.arrears, idCard, batchCodeOfRow(row)),
      )
      // Measures the part of 补扣工资 beyond the arrears before the field is overwritten below;
      // afterwards it could no longer be told.
      const { tax: held } = splitBackpayTaxAndInsurance(
        parseNumberLoose(values.补扣工资 ?? row.补扣工资),
        arrears,
      )
      // Tax and deductions belong to the person and go into the main row alone, while arrears stay
      // with their batch. With 120 in arrears and 300 in tax, the main row gets 420, and a second
      // row without arrears gets 0.
      if (withheld !== undefined)
        values.补扣工资 = roundMoney(arrears + (row === mainRow ? withheld : 0))
      if (clearsOtherTaxField) values.当月个人所得税 = 0
      // The workbook's own deductions come back with the tax.
      const replacedDeduction = input.recomputeBackpayInTaxCol ? 0 : held
      // Totals are assigned last and replace planned values of the same name, so they agree with
      // the final items.
      return { row, values: Object.assign(values, totalsOf(row, values)), replacedDeduction }
    })
  })
  // The updates leave out rows without a change, whereas the totals are summed over all
  // recalculated rows; summing the updates instead would miss the unchanged people.
  return {
    updates: recomputed.flatMap(({ row, values, replacedDeduction }) =>
      updateOf('在职工资', row, values).map((update) => ({ ...update, replacedDeduction })),
    ),
    totals: {
      ...taxCoverageOf(people, [...taxes.keys()]),
      payableTotal: sumMoney(recomputed.map(({ values }) => values.应发工资)),
      actualPayTotal: sumMoney(recomputed.map(({ values }) => values.实发合计)),
    },
  }
}

/** For 退休工资 and 其他工资, where a total that the plan sets itself stands. */
export function computePlannedUpdates(
  table: SalaryTable,
  changes: readonly SalaryWriteBackChange[],
): SalaryRowUpdate[] {
  const planned = plannedAmountsByRow(table, changes)
  const totalsOf = totalsCalculator(table.worksheet)
  return table.rows.flatMap((row) => {
    const values = planned.get(row.id)
    // Rows without a planned amount are left as they are, and their totals are not recalculated
    // either.
    if (!values) return []
    const totals = totalsOf(row, values)
    // A planned subtotal need not equal the sum of the items, so actual pay is derived from it:
    // 5000 less 300 of 代扣工资 gives 4700.
    if ('应发工资小计' in values && '实发合计' in totals)
      totals.实发合计 = roundMoney(
        values.应发工资小计 - parseNumberLoose(values.代扣工资 ?? row.代扣工资),
      )
    // Planned values are spread last and win over calculated totals, the reverse of the active
    // table.
    return updateOf(table.worksheet.name, row, { ...totals, ...values })
  })
}

/**
 * Produces one preview row per changed field, so one update can appear several times.
 */
export function previewRowsOf(updates: readonly SalaryRowUpdate[]): SalaryWriteBackPreviewRow[] {
  return updates.flatMap(({ worksheetName, before, values, replacedDeduction }) =>
    Object.entries(values).map(([field, newValue]) => {
      const oldValue = parseNumberLoose(before[field])
      const isActive = worksheetName === '在职工资'
      const change = newValue === 0 ? '清零（含其他工资批次）' : '工资、个税或合计重算'
      // Names the amount that gives way only when there is one; a replacedDeduction of 0 or
      // undefined falls back to the general reason.
      const activeReason =
        field === '补扣工资' && replacedDeduction
          ? `改为个税，原有的 ${formatMoneyZh(replacedDeduction)} 元不会扣除`
          : change
      return {
        name: toTrimmedText(before.姓名),
        idCard: normalizeIdCardKey(before.证件号码),
        batchCode: batchCodeOfRow(before),
        fieldName: isActive ? field : `${worksheetName} · ${field}`,
        oldValue,
        newValue,
        difference: roundMoney(newValue - oldValue),
        reason: isActive ? activeReason : '工资来源与合计重算',
      }
    }),
  )
}

/**
 * Here rowCount counts people, not table rows. If 10 numbers have a tax and 8 of them are in the
 * table, taxApplied is 8 and taxMissing is 2.
 */
function taxCoverageOf(people: readonly { idCard: string }[], taxIdCards: string[]) {
  const idCards = new Set(people.map(({ idCard }) => idCard))
  const taxApplied = taxIdCards.filter((idCard) => idCards.has(idCard)).length
  return { rowCount: people.length, taxApplied, taxMissing: taxIdCards.length - taxApplied }
}

/** Gives the totals that a row of this worksheet has with the changed amounts. */
export function totalsCalculator(worksheet: WorksheetDefinition) {
  // Collected once per worksheet, since the returned function runs for many rows.
  const fields = new Set(worksheet.fields.map(({ name }) => name))
  return (row: SalaryRow, changed: Amounts = {}): Amounts => {
    // A changed amount goes before the stored one, and a field that the worksheet lacks counts as
    // 0.
    const totals = computeSalaryTotals(worksheet.name, (field) =>
      fields.has(field) ? parseNumberLoose(changed[field] ?? row[field] ?? 0) : 0,
    )
    // Totals without a column in this worksheet are removed, so that no update tries to set them.
    for (const field in totals) if (!fields.has(field)) delete totals[field]
    return totals
  }
}

/** What goes into 补扣工资 beside the arrears; nothing when the field is to stay as it is. */
function amountToWithhold(
  tax: number | undefined,
  deduction: number | undefined,
  options: SalaryWriteBackOptions,
) {
  // In this mode the result is a number in each case: a deduction of 50 without a tax gives 50,
  // and neither of them gives 0.
  if (options.recomputeBackpayInTaxCol) return roundMoney(deduction ?? 0) + (tax ?? 0)
  // A tax of 0 is a real value and is kept by ??. Only a missing one leaves the field alone or, if
  // asked for, clears it.
  return tax ?? (options.clearTaxWhenMissing ? 0 : undefined)
}

/** Tax and deductions come under the workbook's numbers, which may differ from the table's. */
function underTableNumbers(
  people: readonly PersonRows[],
  { taxes = {}, deductions = {}, aliases }: ActiveWriteBackInput,
) {
  const idCards = new Set(people.map(({ idCard }) => idCard))
  return [taxes, deductions].map((amounts) => {
    const carried = new Map<string, number>()
    for (const [idCard, amount] of Object.entries(amounts)) {
      // Only numbers of workbook people are resolved. Any other number is used as it stands, so an
      // alias for somebody absent from the workbook cannot move a tax to another person.
      const target = idCard in deductions ? resolveIdCard(idCard, idCards, aliases) : idCard
      // Two numbers that lead to the same table person are added up, so neither amount overwrites
      // the other.
      carried.set(target, (carried.get(target) ?? 0) + amount)
    }
    return carried
  })
}

/**
 * Gathers the changes per row id and checks them against the table as it is now, because the plan
 * may have been made from an earlier state.
 */
function plannedAmountsByRow(table: SalaryTable, changes: readonly SalaryWriteBackChange[]) {
  const rowIds = new Set(table.rows.map(({ id }) => id))
  const planned = new Map<number, Amounts>()
  for (const { worksheetName, fieldName, updates } of changes) {
    if (worksheetName !== table.worksheet.name) continue
    if (!hasField(table, fieldName)) throw new Error('确认计划字段不存在，请重新预览')
    for (const { id, value } of updates) {
      if (!Number.isFinite(value)) throw new Error('确认计划金额无效，请重新预览')
      if (!rowIds.has(id)) throw new Error('确认计划工资行不存在，请重新预览')
      // Keeps what is already planned for the row in other fields; a second value for the same
      // field replaces the first.
      planned.set(id, { ...planned.get(id), [fieldName]: value })
    }
  }
  return planned
}

function assertOnlyCurrentRowsPlanned(planned: Map<number, Amounts>, people: PersonRows[]) {
  // The ids here come from the current rows alone, so this check is stricter than the one in
  // plannedAmountsByRow, which accepts any row of the table.
  const currentIds = new Set(people.flatMap(({ rows }) => rows.map(({ id }) => id)))
  if ([...planned.keys()].some((id) => !currentIds.has(id)))
    throw new Error('确认计划包含非当前有效工资行，请重新预览')
}

/** None when the row has these amounts already. */
export function updateOf(
  worksheetName: string,
  before: SalaryRow,
  values: Amounts,
): SalaryRowUpdate[] {
  // With 3000 stored in 岗位工资 and 0 in 交通费, the values 3100 and 0 leave only 岗位工资 in the update.
  // Stored values are parsed first, so a number kept as text can count as equal.
  const changed: Amounts = {}
  for (const field in values)
    if (values[field] !== parseNumberLoose(before[field])) changed[field] = values[field]
  return Object.keys(changed).length ? [{ worksheetName, before, values: changed }] : []
}

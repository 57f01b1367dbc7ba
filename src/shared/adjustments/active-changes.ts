/** New deductions for rows of 在职工资: where they go, and every cell that they change. */

import { normalizeCodeKey } from '../identity.ts'
import { parseNumberLoose, roundMoney } from '../money.ts'
import { batchCodeOfRow, type SalaryRow } from '../payroll/tables/salary-people.ts'
import { toTrimmedText } from '../text.ts'
import { computeSalaryTotals } from '../worksheets/salary.ts'

/** Names one version of a preview that the core keeps until the program ends. */
export interface PreviewReference {
  previewId: string
  version: number
}

export interface RowValue {
  rowId: number
  value: number
}

/**
 * `updates` is present exactly when `ok` is true, so a caller may test either.
 */
export interface PayrollBatchRowChoice {
  ok: boolean
  reason: string
  updates?: RowValue[]
}

export interface ActiveSalaryFieldChange {
  idCard: string
  name: string
  fieldName: string
  /** The new amount. */
  sourceValue: number
  /** What all batches of the person hold now; the assessment leaves it 0. */
  targetValue: number
  reason: string
  /**
   * Rows that are set to 0 are listed too, not only the one that receives the amount.
   */
  updates: RowValue[]
}

export interface ActiveSalaryWriteDiffRow {
  name: string
  idCard: string
  batchCode: string
  fieldName: string
  oldValue: number
  newValue: number
  difference: number
  reason: string
}

export interface ActiveSalaryState {
  activeRows: readonly SalaryRow[]
  activeFields: readonly string[]
}

/** Which of one person's rows get the amount; not `ok` where only the user can say. */
export function choosePayrollBatchRowsForValue(
  rows: readonly SalaryRow[],
  fieldName: string,
  value: number,
  hasBatches: boolean,
): PayrollBatchRowChoice {
  const chosen = (reason: string, targets: readonly SalaryRow[]) => ({
    ok: true,
    reason,
    updates: targets.map(({ id }) => ({ rowId: id, value })),
  })
  // Zero needs no decision about a split, so every row is cleared, even where several batches hold
  // an amount.
  if (value === 0) return chosen('来源为 0，清空该字段现有批次金额', rows)

  const paying = rows.filter((row) => parseNumberLoose(row[fieldName]) !== 0)
  // With 300 in one batch and 200 in another, a new 600 could be divided in many ways, so the
  // choice is left open.
  if (paying.length > 1)
    return { ok: false, reason: '该字段在多个批次都有金额，无法自动判断拆分方式' }
  if (paying.length === 1)
    return chosen(`沿用该字段已有批次${hasBatches ? ` ${batchCodeOfRow(paying[0])}` : ''}`, paying)

  // No batch holds an amount yet: the first batch gets it, or else the first row given. Without
  // rows there is no target, and the choice is refused.
  const target = rows.find(isInFirstBatch) ?? rows[0]
  if (!target) return { ok: false, reason: '在职工资没有可写入行' }
  const reason = hasBatches ? `写入批次 ${batchCodeOfRow(target) || '当前行'}` : '写入当前行'
  return chosen(reason, [target])
}

/**
 * Codes are compared in normalized form, so a differently written code still finds its batch.
 */
export function isSameBatch(a: unknown, b: unknown): boolean {
  return normalizeCodeKey(a) === normalizeCodeKey(b)
}

export function isInFirstBatch(row: Readonly<Record<string, unknown>>): boolean {
  return isSameBatch(row.工资批次编码, '001')
}

/** The recomputed totals are among them. */
export function buildActiveSalaryWriteDiffRows(
  { activeRows, activeFields }: ActiveSalaryState,
  changes: readonly ActiveSalaryFieldChange[],
): ActiveSalaryWriteDiffRow[] {
  // One unknown field refuses the whole set, before any row is worked out.
  if (changes.some(({ fieldName }) => !activeFields.includes(fieldName)))
    throw new Error('目标字段不存在，请重新预览')
  const writes = groupChangesByRow(changes)
  return activeRows.flatMap((row) => {
    const write = writes.get(row.id)
    if (!write) return []
    const { firstChange, values } = write
    // A planned 0 counts as the new amount, because `??` falls back to the stored cell only where
    // nothing is planned.
    const amountOf = (field: string) => values[field] ?? parseNumberLoose(row[field])
    // The totals are spread last, so a computed total wins over a planned value for the same
    // field. They are based on the new amounts together with the untouched cells.
    const written = { ...values, ...computeSalaryTotals('在职工资', amountOf) }
    // The rows follow the order of `activeFields`, and a total without an active field is dropped.
    return activeFields
      .filter((field) => Object.hasOwn(written, field))
      .map((fieldName) => {
        // A stored 100 and a new 120 give a difference of 20. Cells whose amount stays the same
        // are filtered out below.
        const [oldValue, newValue] = [parseNumberLoose(row[fieldName]), written[fieldName]]
        return {
          name: toTrimmedText(row.姓名) || firstChange.name,
          idCard: firstChange.idCard,
          batchCode: batchCodeOfRow(row),
          fieldName,
          oldValue,
          newValue,
          difference: roundMoney(newValue - oldValue),
          reason: newValue === 0 ? '清零' : '确认后写入（含重算合计）',
        }
      })
      .filter(({ oldValue, newValue }) => oldValue !== newValue)
  })
}

/**
 * `firstChange` supplies the identity number, and the name where the row has none, so all changes
 * to one row must belong to the same person.
 */
interface RowWrite {
  firstChange: ActiveSalaryFieldChange
  values: Record<string, number>
}

/** By row id. Of two amounts for one cell the later counts. */
export function groupChangesByRow(
  changes: readonly ActiveSalaryFieldChange[],
): Map<number, RowWrite> {
  const writes = new Map<number, RowWrite>()
  for (const change of changes)
    for (const { rowId, value } of change.updates) {
      // Later changes to a row add their field to `values` but do not replace `firstChange`.
      const write = writes.get(rowId) ?? { firstChange: change, values: {} }
      write.values[change.fieldName] = value
      writes.set(rowId, write)
    }
  return writes
}

/** What the year's amounts change in 在职工资, and what stands in the way of writing them. */

import { parseNumberLoose, roundMoney } from '../../money.ts'
import { batchCodeOfRow, type SalaryRow, sumOfRows } from '../../payroll/tables/salary-people.ts'
import type { Period } from '../../periods.ts'
import { ACTIVE_SALARY_INSURANCE_COLUMNS } from '../../worksheets/salary.ts'
import {
  type ActiveSalaryFieldChange,
  type ActiveSalaryState,
  choosePayrollBatchRowsForValue,
  isInFirstBatch,
  isSameBatch,
} from '../active-changes.ts'
import { groupNewestBatchRows } from './people.ts'
import type {
  AnnualAdjustmentRequest,
  AnnualAdjustmentSalaryRow,
  AnnualAdjustmentSource,
  AnnualChange,
  AnnualManualChange,
  BatchSelection,
} from './types.ts'

const ANNUAL_DEDUCTION_FIELDS = ACTIVE_SALARY_INSURANCE_COLUMNS

/**
 * The planner reads a person's amount through this map, so a field can only be planned if it has
 * an entry here.
 */
const AMOUNT_OF_FIELD = {
  公积金: 'housing',
  养老保险缴费: 'pension',
  职业年金缴费: 'annuity',
  医疗保险: 'medical',
  失业保险: 'unemployment',
} as const

type DeductionField = keyof typeof AMOUNT_OF_FIELD

/**
 * Keeps the row id behind each batch offered, so that a chosen code can be turned into writes
 * later.
 */
interface PlannedManualChange extends AnnualManualChange {
  batchRows: { batchCode: string; rowId: number }[]
}

/**
 * A person and field lands in one list at most: `changes` already know their rows, `manual` ones
 * wait for a batch, and `missing` ones found no person. Equal amounts land in none.
 */
export interface AnnualAdjustmentPlan {
  changes: ActiveSalaryFieldChange[]
  manual: PlannedManualChange[]
  missing: AnnualChange[]
  existingRowCount: number
}

export function annualDeductionFields({ includeHousing }: AnnualAdjustmentRequest) {
  return ANNUAL_DEDUCTION_FIELDS.filter((field) => field !== '公积金' || includeHousing !== false)
}

export function planAnnualAdjustmentChanges(
  { activeRows, activeFields }: ActiveSalaryState,
  people: readonly AnnualAdjustmentSalaryRow[],
  fields: readonly DeductionField[],
): AnnualAdjustmentPlan {
  if (!activeFields.includes('证件号码')) throw new Error('在职工资缺少证件号码字段')
  const existingRowCount = activeRows.length
  const plan: AnnualAdjustmentPlan = { changes: [], manual: [], missing: [], existingRowCount }
  // An empty table gives an empty plan instead of reporting everyone as missing. The blockers pick
  // this up through `existingRowCount`.
  if (!existingRowCount) return plan

  const hasBatches = activeFields.includes('工资批次编码')
  const rowsByIdCard = groupNewestBatchRows(activeRows)
  for (const person of people)
    for (const fieldName of fields) {
      const { idCard, name } = person
      const rows = rowsByIdCard.get(idCard)
      const sourceValue = roundMoney(person[AMOUNT_OF_FIELD[fieldName]])
      // The present amount is the sum over the newest row of each batch, and 0 for a person who
      // was not found.
      const targetValue = sumOfRows(rows ?? [], fieldName)
      const change = { idCard, name, fieldName, sourceValue, targetValue }
      if (!rows) plan.missing.push({ ...change, reason: '在职工资中未找到该身份证' })
      // A field that the table lacks is passed over here and named by
      // `listAnnualAdjustmentBlockers`. With 300 and 200 in two batches, a new 500 equals the sum,
      // so nothing changes and nobody is asked.
      if (!rows || !activeFields.includes(fieldName) || sourceValue === targetValue) continue

      // A new 600 replaces a 500 held by a single batch, but against 300 and 200 in two batches it
      // becomes a manual change.
      const choice = choosePayrollBatchRowsForValue(rows, fieldName, sourceValue, hasBatches)
      const { reason, updates } = choice
      if (updates) plan.changes.push({ ...change, reason, updates })
      else plan.manual.push({ ...change, reason, ...offerBatches(rows, fieldName) })
    }
  return plan
}

/** The chosen batch gets the amount, every other batch of the person 0. */
export function applyBatchSelectionsToManualChanges(
  manual: readonly PlannedManualChange[],
  selections: readonly BatchSelection[],
): ActiveSalaryFieldChange[] {
  // If a person and field is selected twice, the later code counts.
  const codes = new Map(selections.map((choice) => [batchChoiceKey(choice), choice.batchCode]))
  // The batch details are taken off here, so that the result is an ordinary change.
  return manual.map(({ batchRows, batchOptions, defaultBatchCode, ...change }) => {
    const subject = `${change.name}的${change.fieldName}`
    const code = codes.get(batchChoiceKey(change))
    // The default batch is not used in place of a missing choice.
    if (!code) throw new Error(`${subject}尚未确认批次，请重新预览并选择批次`)
    const chosen = batchRows.filter(({ batchCode }) => isSameBatch(batchCode, code))
    // The code must fit exactly one row. None means that the batches differ from those offered,
    // and several would leave the target open.
    if (chosen.length !== 1)
      throw new Error(`${subject}所选批次已变化或存在重复，请重新预览并选择批次`)
    // With 300 in 001 and 200 in 002, choosing 002 for 600 writes 0 and 600, so the person's sum
    // is the new amount and not 900.
    const updates = batchRows.map(({ rowId }) => ({
      rowId,
      value: rowId === chosen[0].rowId ? change.sourceValue : 0,
    }))
    return { ...change, reason: `多批次已选批次 ${code}`, updates }
  })
}

export function batchChoiceKey({ idCard, fieldName }: Omit<BatchSelection, 'batchCode'>): string {
  return `${idCard}::${fieldName}`
}

/**
 * An empty account number counts as missing. Without salary rows the answer is true.
 */
export function hasAllHousingAccounts(source: AnnualAdjustmentSource): boolean {
  return source.salaryRows.every(({ idCard }) => source.housingByIdCard.get(idCard)?.account)
}

/**
 * Collects every blocker that holds, in the order of the rules, so the user sees them together. An
 * empty list means that none holds.
 */
export function listAnnualAdjustmentBlockers(adjustment: {
  input: AnnualAdjustmentRequest
  source: AnnualAdjustmentSource
  plan: AnnualAdjustmentPlan
  changes: readonly ActiveSalaryFieldChange[]
  target: ActiveSalaryState & { period?: Period; sealed: boolean; formalInsuranceIds: string[] }
}): string[] {
  const { input, source, plan, changes, target } = adjustment
  // Formally assessed people block only changes to insurance fields; the rule leaves out 公积金.
  const assessed = new Set(target.formalInsuranceIds)
  const lacking = annualDeductionFields(input).filter(
    (field) => !target.activeFields.includes(field),
  )
  // The two housing rules exclude each other: one is for a file with gaps in its accounts, the
  // other for no file at all. Neither holds when housing is left out.
  const needsAccounts = input.includeHousing !== false
  const hasList = Boolean(input.housingAccountWorkbookPath)
  const rules: [holds: boolean, blocker: string][] = [
    [
      changes.some(({ idCard, fieldName }) => fieldName !== '公积金' && assessed.has(idCard)),
      '本期人员已有正式核定结果，年度估算不得覆盖；请通过核定流程核查修订',
    ],
    [input.dataSourceMode !== 'integrated', '工资表兼容模式只生成新文件，不写入工资数据库'],
    [!target.period || !plan.existingRowCount, '当前在职工资或工资期为空，请先完成工资初始化'],
    [target.sealed, '当前工资期已封存，禁止写入'],
    [plan.missing.length > 0, '存在未匹配人员，请核查后重新预览'],
    [lacking.length > 0, `在职工资缺少目标字段：${lacking.join('、')}`],
    [
      needsAccounts && hasList && !hasAllHousingAccounts(source),
      '公积金个人账号不完整，请补齐后重新预览',
    ],
    [needsAccounts && !hasList, '缺少公积金个人信息文件，请补齐或明确选择不做公积金'],
  ]
  return rules.filter(([holds]) => holds).map(([, blocker]) => blocker)
}

function offerBatches(rows: readonly SalaryRow[], fieldName: string) {
  // A row without a code gets a label, because an empty code would count as no choice in
  // `applyBatchSelectionsToManualChanges`.
  const codeOf = (row: SalaryRow) => batchCodeOfRow(row) || '(无批次)'
  // Needs at least one row, which the planner ensures by calling it only for a person with several
  // paying batches.
  return {
    batchOptions: rows.map((row) => ({
      batchCode: codeOf(row),
      currentValue: roundMoney(parseNumberLoose(row[fieldName])),
    })),
    defaultBatchCode: codeOf(rows.find(isInFirstBatch) ?? rows[0]),
    batchRows: rows.map((row) => ({ batchCode: codeOf(row), rowId: row.id })),
  }
}

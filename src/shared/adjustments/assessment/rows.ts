/** The assessed amounts against the salary: this month's four deductions, and the history. */

import { isSameName, normalizeIdCardKey } from '../../identity.ts'
import { distinct } from '../../lists.ts'
import { roundCentsHalfAway } from '../../money.ts'
import type { DataSourceMode } from '../../payroll/month/input.ts'
import type { InsuranceFinalResult } from '../../payroll/outputs/report.ts'
import { batchCodeOfRow, type SalaryRow } from '../../payroll/tables/salary-people.ts'
import { type Period, payrollPeriodKey } from '../../periods.ts'
import { toTrimmedText } from '../../text.ts'
import {
  type ActiveSalaryFieldChange,
  type ActiveSalaryState,
  isSameBatch,
} from '../active-changes.ts'
import { type AssessmentHistoryRecord, compareHistoryMonth, summarizeArrears } from './arrears.ts'
import { findingOf } from './source-rows.ts'
import { readPersonalAmount } from './texts.ts'
import {
  type AssessmentIdentification,
  type AssessmentPersonCheck,
  type AssessmentPersonMonth,
  type InsuranceAssessmentPreview,
  type InsuranceAssessmentRequest,
  PERSONAL_INSURANCE_FIELDS,
} from './types.ts'

interface AssessmentInput {
  request: InsuranceAssessmentRequest
  identification: AssessmentIdentification
  /**
   * The active salary rows, together with their period and whether it is closed to changes.
   */
  state: ActiveSalaryState & { period?: Period; sealed: boolean }
  dataSourceMode: DataSourceMode
  history: readonly AssessmentHistoryRecord[]
  finalResults: readonly InsuranceFinalResult[]
  /**
   * Called only if the request wants arrears, since the && chain stops before it otherwise.
   */
  readRestoredAt(): string | undefined
}

/** Grows person by person. */
type Outcome = { changes: ActiveSalaryFieldChange[] } & Pick<
  InsuranceAssessmentPreview,
  | 'executionMonth'
  | 'historyMonths'
  | 'normalBlockers'
  | 'historyBlockers'
  | 'rows'
  | 'batchChoices'
  | 'persons'
>

/** Everything that is known of one identity number. */
interface Person {
  idCard: string
  name: string
  assessed: AssessmentPersonMonth[]
  checks: AssessmentPersonCheck[]
  /**
   * One row for each batch, so more than one means that a deducting batch has to be chosen.
   */
  salaryRows: SalaryRow[]
  history: AssessmentHistoryRecord[]
}

/**
 * Used both as a blocker and as an issue of the person's check, so that the reason shows in either
 * place.
 */
const NO_TEMPORARY_ARREARS = '临时人员历史补扣缺少受支持的历史扣款依据，本次未计算；不能按零额办理'

/**
 * Sets up one outcome with the blockers that concern everybody, then lets each person add rows,
 * changes and blockers to it. Duplicate blockers are dropped and the arrears summed only after the
 * last person.
 */
export function computeAssessmentRows(input: AssessmentInput) {
  const { request, identification, state } = input
  const executionMonth = state.period ? payrollPeriodKey(state.period) : ''
  // The issues are copied because refuseTemporaryArrears adds to them, and the identification
  // passed in must stay as it was. The same copies go into the people and the outcome, so what is
  // added there shows up in the result.
  const persons = identification.persons.map((check) => ({ ...check, issues: [...check.issues] }))
  const people = gatherPeople(input, persons)
  // For the current year the months come from what is known of the people, and the months in the
  // request are ignored.
  const historyMonths = request.currentYearHistory
    ? earlierMonthsOfYear(people.flatMap(monthsKnownOf), executionMonth)
    : request.historyMonths
  const outcome: Outcome = {
    executionMonth,
    historyMonths,
    ...listGeneralBlockers(input, executionMonth, historyMonths),
    rows: [],
    changes: [],
    batchChoices: [],
    persons,
  }
  for (const person of people) assessPerson(person, input, outcome)
  return {
    ...outcome,
    normalBlockers: distinct(outcome.normalBlockers),
    historyBlockers: distinct(outcome.historyBlockers),
    arrearsSummary: summarizeArrears(outcome.rows),
  }
}

/**
 * The number may stand in either of two columns. The second is read only if the first is null or
 * undefined.
 */
export function idCardOfSalaryRow(row: SalaryRow): string {
  return normalizeIdCardKey(row.证件号码 ?? row.身份证号)
}

/**
 * Brings the sources together by identity number. Only people who were assessed or checked are
 * included, so somebody who is merely in the salary is left alone.
 */
function gatherPeople(input: AssessmentInput, persons: AssessmentPersonCheck[]): Person[] {
  const assessed = Map.groupBy(input.identification.people, ({ idCard }) => idCard)
  const included = persons.filter(({ excluded }) => !excluded)
  const checks = Map.groupBy(included, ({ idCard }) => idCard)
  const salaryRows = Map.groupBy(input.state.activeRows, idCardOfSalaryRow)
  const history = Map.groupBy(input.history, ({ idCard }) => normalizeIdCardKey(idCard))
  // People with a check but no usable amounts are kept, so that they are reported and not silently
  // dropped.
  return distinct([...assessed.keys(), ...checks.keys()]).map((idCard) => {
    const own = { assessed: assessed.get(idCard) ?? [], checks: checks.get(idCard) ?? [] }
    // Each number comes from one of the two maps, so at least one of the lists has a first element
    // to take the name from.
    return {
      idCard,
      name: (own.assessed[0] ?? own.checks[0]).name,
      ...own,
      salaryRows: salaryRows.get(idCard) ?? [],
      history: history.get(idCard) ?? [],
    }
  })
}

function monthsKnownOf({ assessed, checks, history }: Person) {
  return [...history, ...assessed, ...checks].map(({ month }) => month)
}

/**
 * Months are compared as text, which needs a year-first form of fixed width. With 2024-05 as the
 * execution month, 2023-12 and 2024-05 are dropped and 2024-02 is kept.
 */
function earlierMonthsOfYear(months: string[], executionMonth: string) {
  const year = executionMonth.slice(0, 4)
  return distinct(months)
    .filter((month) => month.startsWith(year) && month < executionMonth)
    .sort()
}

/**
 * Splits the findings between the current month and the history, so that a doubt about an old
 * month does not stop this month's deductions, nor the other way round.
 */
function listGeneralBlockers(input: AssessmentInput, current: string, historyMonths: string[]) {
  const { request, identification, state } = input
  const findingsIn = (isWanted: (month: string) => boolean) =>
    identification.persons
      .filter(({ month }) => isWanted(month))
      .flatMap((check) => check.issues.map((issue) => findingOf(check, issue)))
  // The automatic mode's blockers already include the findings of all months. They are removed
  // here by their exact text and come back below only for the months concerned, so both places
  // must word them with findingOf.
  const ofPeople = new Set(findingsIn(() => true))
  const ofFiles = identification.blockers.filter((blocker) => !ofPeople.has(blocker))
  const wantsArrears = request.action !== 'normal'
  const lacksField = PERSONAL_INSURANCE_FIELDS.some((field) => !state.activeFields.includes(field))

  // Each condition gives either its text or false, and the false ones are filtered out at the end.
  const normal = [
    ...ofFiles,
    (!state.period || !state.activeRows.length) && '当前工资期或在职工资为空',
    state.sealed && '当前工资期已封存',
    input.dataSourceMode !== 'integrated' && '工资表兼容模式只核对，不自动切换数据库模式',
    lacksField && '当前工资缺四项扣款字段',
    ...findingsIn((month) => month === current),
  ]
  // A finding about a month that is neither current nor in the history blocks nothing and is seen
  // only in the person's check.
  const history = [
    ...ofFiles,
    ...findingsIn((month) => historyMonths.includes(month)),
    !current && '当前工资期缺失，不能确定年度历史范围',
    wantsArrears && !request.currentYearHistory && !historyMonths.length && '补扣需明确历史月份',
    wantsArrears &&
      Boolean(input.readRestoredAt()) &&
      '检测到业务数据库恢复记录，补扣需先核实恢复后的最终结果，计算结果需人工复核',
    historyMonths.some((month) => month >= current) &&
      '历史补扣月份必须早于执行工资期，当前未发工资不得重复补扣',
  ]
  return {
    normalBlockers: normal.filter((blocker) => blocker !== false),
    historyBlockers: history.filter((blocker) => blocker !== false),
  }
}

/**
 * Temporary staff are dealt with first, since the tests that follow expect a person to be in the
 * regular salary. Without a salary row the current month is blocked, but arrears are still
 * computed from the history.
 */
function assessPerson(person: Person, input: AssessmentInput, outcome: Outcome) {
  const { name, salaryRows } = person
  const { request } = input
  const wantsArrears = request.action !== 'normal'
  if (isTemporary(person, request)) {
    if (wantsArrears) refuseTemporaryArrears(person, outcome)
    return listTemporaryAmounts(person, outcome)
  }
  if (!salaryRows.length)
    outcome.normalBlockers.push(`${name} 不在当前正式工资中，不能自动判为临时人员或安排正式补发`)
  // One row with another name is enough to stop both parts, as the amounts might then belong to
  // somebody else.
  if (salaryRows.some((row) => !isSameName(row.姓名, name))) {
    for (const blockers of [outcome.normalBlockers, outcome.historyBlockers])
      blockers.push(`${name} 证件与当前工资姓名不一致`)
    return
  }
  if (request.action !== 'arrears' && salaryRows.length) planDeductions(person, request, outcome)
  if (wantsArrears) computeArrears(person, input, outcome)
}

/**
 * One temporary check decides for all months. Amounts from manual mode carry no employment and
 * take that of the request. The length test is needed because every is true for an empty list.
 */
function isTemporary({ assessed, checks }: Person, request: InsuranceAssessmentRequest) {
  const employments = assessed.map(({ employment = request.employment }) => employment)
  return (
    checks.some(({ employment }) => employment === 'temporary') ||
    (employments.length > 0 && employments.every((employment) => employment === 'temporary'))
  )
}

function refuseTemporaryArrears({ idCard, name, assessed, checks }: Person, outcome: Outcome) {
  outcome.historyBlockers.push(`${name}：${NO_TEMPORARY_ARREARS}`)
  // Covers the person's assessed months and all history months, so the refusal is visible for each
  // month that somebody may look up.
  for (const month of distinct([...assessed.map(({ month }) => month), ...outcome.historyMonths])) {
    const check = checks.find((check) => check.month === month)
    // The check is one of the copies in outcome.persons, so this shows in the result. Where no
    // check exists, as in manual mode, one is added instead.
    if (check) check.issues.push(NO_TEMPORARY_ARREARS)
    else
      outcome.persons.push({
        idCard,
        name,
        month,
        employment: 'temporary',
        missingKinds: [],
        issues: [NO_TEMPORARY_ARREARS],
        excluded: false,
      })
  }
}

/**
 * Lists the amounts for comparison only. No change is planned, and the zeros with historical false
 * keep the rows out of the arrears summary.
 */
function listTemporaryAmounts({ idCard, name, assessed }: Person, outcome: Outcome) {
  for (const { month, values } of assessed)
    for (const field of PERSONAL_INSURANCE_FIELDS) {
      const newValue = values[field]
      if (newValue === undefined) continue
      outcome.rows.push({
        idCard,
        name,
        month,
        field,
        oldValue: 0,
        newValue,
        difference: 0,
        remaining: 0,
        batchCode: '临时人员个人额核对（不代表完整工资）',
        historical: false,
      })
    }
}

/** One batch deducts everything; the person's other batches are cleared. */
function planDeductions(person: Person, request: InsuranceAssessmentRequest, outcome: Outcome) {
  const { idCard, name, salaryRows } = person
  const month = outcome.executionMonth
  // Returns undefined, so it can end the function in one statement or be followed by ?? [] inside
  // flatMap.
  const block = (text: string) => void outcome.normalBlockers.push(`${name} ${text}`)
  const values = person.assessed.find((assessed) => assessed.month === month)?.values
  if (!values) return block('缺执行工资期核定标准')
  // The batches are offered before a target is looked for, so the choice is there even when the
  // lack of one blocks the person.
  if (salaryRows.length > 1)
    outcome.batchChoices.push({ idCard, name, batches: distinct(salaryRows.map(batchCodeOfRow)) })
  const target = findDeductingRow(person, request)
  if (!target) return block('需选择唯一扣款批次')

  for (const field of PERSONAL_INSURANCE_FIELDS) {
    // Only school-hired staff get this far without all four.
    const sourceValue = values[field] as number
    const updates = salaryRows.flatMap((row) => {
      // An unreadable amount blocks the current month and gives no row, while the person's other
      // batches are still compared.
      const oldValue = readPersonalAmount(row[field])
      if (oldValue === undefined) return block(`当前${field}缺失或异常`) ?? []
      // If two batches deduct 50 and 30, the assessed amount is 100 and the first is chosen, they
      // become 100 and 0, with differences of 50 and -30.
      const newValue = row === target ? sourceValue : 0
      const difference = roundCentsHalfAway(newValue - oldValue)
      outcome.rows.push({
        idCard,
        name,
        month,
        field,
        oldValue,
        newValue,
        difference,
        remaining: difference,
        batchCode: batchCodeOfRow(row),
        historical: false,
      })
      // A row that already has the right amount is listed but not updated.
      return difference ? { rowId: row.id, value: newValue } : []
    })
    if (!updates.length) continue
    outcome.changes.push({
      idCard,
      name,
      fieldName: field,
      sourceValue,
      targetValue: 0,
      reason: '正式核定；选定批次扣款，其他批次清零',
      updates,
    })
  }
}

/**
 * A single salary row is taken whatever batch was named. Otherwise the code must match exactly one
 * row; no code, no match or two rows of the same batch give undefined.
 */
function findDeductingRow({ idCard, salaryRows }: Person, request: InsuranceAssessmentRequest) {
  if (salaryRows.length === 1) return salaryRows[0]
  // In automatic mode each person has a batch of their own, while otherwise one code holds for
  // everybody.
  const code = toTrimmedText(
    request.mode === 'auto' ? request.batchSelections?.[idCard] : request.batchCode,
  )
  const chosen = salaryRows.filter((row) => code && isSameBatch(row.工资批次编码, code))
  return chosen.length === 1 ? chosen[0] : undefined
}

function computeArrears(person: Person, input: AssessmentInput, outcome: Outcome) {
  const { idCard, name } = person
  const { currentYearHistory } = input.request
  const known = new Set(monthsKnownOf(person))
  // The months of the current year are gathered from all people, so each person is held only to
  // those known for them. Months named in the request all count, and one without records ends in a
  // blocker.
  const months = outcome.historyMonths.filter((month) => !currentYearHistory || known.has(month))
  // In January no earlier month of the year exists, so finding none is normal. A period that is
  // not set is treated the same way.
  if (currentYearHistory && !months.length && (input.state.period?.month ?? 1) > 1)
    outcome.historyBlockers.push(
      `${name} 本年度此前无历史工资或核定月份依据，未计算历史补扣，不能视为零`,
    )
  // compareHistoryMonth filters by month but not by person, so the results have to be narrowed
  // here.
  const results = input.finalResults.filter((result) => result.idCard === idCard)
  for (const month of months) {
    const { rows, blockers } = compareHistoryMonth(
      { idCard, name, month },
      person.assessed.find((assessed) => assessed.month === month)?.values,
      person.history.filter((record) => record.month === month),
      results,
    )
    outcome.rows.push(...rows)
    outcome.historyBlockers.push(...blockers)
  }
}

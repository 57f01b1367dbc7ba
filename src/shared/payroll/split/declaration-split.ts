/** Splits a month's declaration, or stops the month with the reasons why it does not add up. */

import { normalizeIdCardKey } from '../../identity.ts'
import { roundCents, sumMoney } from '../../money.ts'
import {
  type AmountsByKind,
  insuranceKind,
  PAYER_SIDE_LABELS,
  TEMPORARY_INSURANCE_KINDS,
} from '../../temp-payroll/insurance-kinds.ts'
import {
  type TemporaryPayrollRow,
  temporaryInsuranceAmount,
  temporaryRowHasInsurance,
} from '../../temp-payroll/row.ts'
import type { ParsedSocialSecurityFile, SchoolHireSplit } from '../sources/sources.ts'
import {
  aggregateSocialItems,
  type ClassifiedSocialRow,
  partitionSocialRowsByPeriod,
  type SocialDeclarationRow,
  type SocialItemAggregate,
  type SocialItemAggregates,
} from './declaration.ts'
import {
  allocateSocialItemsToCohorts,
  type CohortAllocation,
  type CohortItem,
  declaredMedicalPersonal,
  isSideMatched,
  MEDICAL_KINDS,
  sidesOf,
} from './declaration-cohorts.ts'
import { explainHeadcounts } from './headcount-causes.ts'
import { inseparableError, type PersonalInsuranceBasis } from './insurance-basis.ts'

/**
 * Half a cent: the remains of binary fractions pass, while a difference of one cent, as between
 * 210.01 and 210, counts.
 */
const TOLERANCE = 0.005

/** The answer takes the place of what the parser read: only the month's regular rows are in it. */
export function buildSocialDeclarationSplit(
  rows: readonly SocialDeclarationRow[],
  period: string,
  basis: PersonalInsuranceBasis,
  schoolRows: readonly TemporaryPayrollRow[],
  schoolHireTax: number,
): ParsedSocialSecurityFile {
  // Has to come first: it stops the month over rows that are unclear, so only classified rows with
  // valid amounts are added up below.
  const current = selectRowsOfMonth(rows, period)
  const declaration = aggregateSocialItems(current)
  const split = {
    byItem: sumByItem(current),
    rowCount: current.length,
    periods: [{ startMonth: period, endMonth: period, rowCount: current.length }],
  }
  // Without school-hired staff nothing is divided. The declaration is only checked against the
  // regular staff, and the answer has no schoolHire.
  if (!schoolRows.length) {
    const reason = findActiveOnlyProblem(declaration, basis)
    if (reason) throw inseparableError(reason)
    return split
  }
  const allocation = allocateWithSchoolHire(declaration, basis, schoolRows, period)
  return { ...split, schoolHire: schoolHireSplitOf(allocation, schoolHireTax) }
}

function selectRowsOfMonth(rows: readonly SocialDeclarationRow[], period: string) {
  const hasPeriod = (row: SocialDeclarationRow) => row.periodStart && row.periodEnd
  // A row without a period is harmless only at zero; any other amount might belong to this month
  // and stops it.
  const undated = rows.filter((row) => !hasPeriod(row) && row.amount !== 0)
  // Rows whose span does not include the month are dropped without a word. Comparing the periods
  // as text works because year and month have fixed widths, as in 2025-03.
  const { current, adjustments, unclassified } = partitionSocialRowsByPeriod(
    rows.filter((row) => hasPeriod(row) && row.periodStart <= period && period <= row.periodEnd),
    period,
  )
  const nameOf = (row: SocialDeclarationRow) => `第${row.rowIndex}行「${row.itemName}」`

  const problems: string[] = []
  if (undated.length)
    problems.push(
      `第${undated.map((row) => row.rowIndex).join('、')}行缺少有效所属期，不能确定是否属于本期`,
    )
  for (const { row, failure } of unclassified)
    problems.push(`${nameOf(row)}险种或缴费方不明确（${failure.reason}）`)
  // These touch the month but are no regular charge of it, and nothing tells whose they are, so
  // they are refused and not divided.
  for (const row of adjustments)
    problems.push(`${nameOf(row)}属于本期跨月或补缴退费，金额${row.amount}元，缺少单独归属依据`)
  if (!current.length) problems.push(`${period}没有正常应缴记录`)
  // An amount of zero passes, but a row must declare at least one person.
  for (const row of current)
    if (!isAmount(row.amount) || !isHeadcount(row.headcount))
      problems.push(`${nameOf(row)}金额或缴费人数无效`)
  // Thrown only now, so that the clerk sees every faulty row at once.
  stopAt(problems)
  return current
}

function sumByItem(rows: readonly ClassifiedSocialRow[]) {
  const byItem: Record<string, number> = {}
  for (const { projectName, itemName, amount } of rows) {
    const key = `${projectName} ${itemName}`.trim()
    // Rows with the same project and item add up under one key, rounded at each step so that no
    // fractions of a cent build up.
    byItem[key] = roundCents((byItem[key] ?? 0) + amount)
  }
  return byItem
}

/** Without school-hired staff the declaration must be the regular staff's alone. */
function findActiveOnlyProblem(declaration: SocialItemAggregates, basis: PersonalInsuranceBasis) {
  // Checked before any comparison: NaN differs from nothing, so an incomplete basis would
  // otherwise pass as matching.
  if (!isBasisComplete(basis)) return '缺少有效的在职人数或个人代扣依据'
  for (const aggregate of declaration.values()) {
    const problem = findActiveOnlyProblemOfKind(aggregate, basis)
    if (problem) return problem
  }
  // The regular staff's medical amount is known only as one sum, so both kinds are compared
  // together here and left out of the check by kind.
  const [declared, active] = [declaredMedicalPersonal(declaration), basis.medicalPersonalMerged]
  if (differ(declared, active))
    return `医疗个人合计申报${declared}元，在职${active}元，差${(declared - active).toFixed(2)}元`
  // Goes through the salary table's kinds, as the loop above sees declared ones only. An annuity
  // of 400 without any declared row is found here.
  for (const [kind, amount] of Object.entries(basis.personal))
    if (differ(declaration.get(insuranceKind(kind).key)?.personal ?? 0, amount))
      return `${insuranceKind(kind).label}个人申报与在职${amount}元不一致或缺行`
  return undefined
}

function findActiveOnlyProblemOfKind(declared: SocialItemAggregate, basis: PersonalInsuranceBasis) {
  const { item, headcount, headcountConflict, personal } = declared
  const { label } = insuranceKind(item)
  // Only school-hired staff have this kind, so any such row proves that they are missing from the
  // data.
  if (item === 'pension-enterprise')
    return '企业职工养老含校聘部分，但未启用校聘人员或缺少本期拆分依据'
  if (headcountConflict) return describeHeadcountConflict(label, headcountConflict)
  // With 2 people of whom 1 is partly insured, 1 or 2 may be declared. The difference in the
  // message is negative when too few are.
  if (headcount > basis.headcount || headcount < basis.headcount - basis.partlyInsuredCount)
    return `${label}申报${headcount}人，在职名册${basis.headcount}人，差${headcount - basis.headcount}人`
  const active = basis.personal[item]
  // A personal amount of zero is left to the caller's last comparison. A declared amount that the
  // salary table knows nothing of is held against zero and so refused.
  if (personal && !MEDICAL_KINDS.includes(item) && differ(personal, active ?? 0))
    return `${label}个人申报${personal}元，在职${active ?? '缺少依据'}元`
  return undefined
}

function allocateWithSchoolHire(
  declaration: SocialItemAggregates,
  basis: PersonalInsuranceBasis,
  schoolRows: readonly TemporaryPayrollRow[],
  period: string,
): CohortAllocation {
  if (!isBasisComplete(basis)) throw new Error('本期在职人数或个人保险金额依据不完整，已停止生成')
  const ledger = sumSchoolHireInsurance(schoolRows)
  // Every declared kind but the school-hired staff's own expects all regular people;
  // partlyInsuredCount then allows for those who lack one.
  const allocation = allocateSocialItemsToCohorts({
    declaration,
    temporaryPersonal: ledger.personal,
    temporaryEmployer: ledger.employer,
    temporaryHeadcount: ledger.headcount,
    activePersonal: basis.personal,
    activeHeadcount: Object.fromEntries(
      TEMPORARY_INSURANCE_KINDS.map(({ key, scope }) => [
        key,
        scope === 'temporary-only' ? 0 : basis.headcount,
      ]),
    ),
    partlyInsuredCount: basis.partlyInsuredCount,
    activeMedicalPersonalMerged: basis.medicalPersonalMerged,
  })
  // Lists everything in one error, with the likely causes of a wrong headcount ahead of the bare
  // figures. An allocation is returned only if nothing was found.
  stopAt([
    ...listIdentityProblems(schoolRows, basis),
    ...ledger.problems,
    ...explainHeadcounts(allocation.items, schoolRows, period),
    ...allocation.items.flatMap(listProblemsOfKind),
    ...allocation.groups
      .filter(({ matched }) => !matched)
      .map((group) => `${group.label}${describeAmounts(group)}，差${group.difference}元`),
  ])
  return allocation
}

function listIdentityProblems(rows: readonly TemporaryPayrollRow[], basis: PersonalInsuranceBasis) {
  const taken = new Set(basis.idCards.map(normalizeIdCardKey))
  return rows.flatMap(({ rowIndex, idCard }) => {
    const key = normalizeIdCardKey(idCard)
    // Each card joins the taken ones after its own check, so of two equal cards the first passes
    // and the second is reported.
    const isOwn = key && !taken.has(key)
    taken.add(key)
    return isOwn ? [] : `校聘第${rowIndex}行证件号码缺失、重复或与在职名册重叠`
  })
}

/**
 * Adds up each kind's payroll amounts and collects contradictions on the way, without stopping, so
 * that they can be listed with the other problems.
 */
function sumSchoolHireInsurance(rows: readonly TemporaryPayrollRow[]) {
  const [personal, employer, headcount]: AmountsByKind[] = [{}, {}, {}]
  const ledger = { personal, employer, headcount, problems: [] as string[] }
  for (const kind of TEMPORARY_INSURANCE_KINDS) {
    if (!kind.inSocialDeclaration || kind.scope === 'active-only') continue
    headcount[kind.key] = rows.filter((row) => temporaryRowHasInsurance(row, kind)).length
    for (const row of rows) {
      const name = `校聘第${row.rowIndex}行${kind.label}`
      const takesPart = temporaryRowHasInsurance(row, kind)
      for (const side of kind.sides) {
        const amount = temporaryInsuranceAmount(row, kind.key, side)
        // A missing amount matters only for someone who takes part; for others it is skipped and
        // adds nothing.
        if (!isAmount(amount)) {
          if (takesPart) ledger.problems.push(`${name}${PAYER_SIDE_LABELS[side]}缺少有效金额`)
          continue
        }
        // Reported, yet still added below: 6 yuan of someone marked as uninsured stay in the sum,
        // though that person is not in the headcount.
        if (amount && !takesPart) ledger.problems.push(`${name}标记未参保但金额为${amount}元`)
        ledger[side][kind.key] = roundCents((ledger[side][kind.key] ?? 0) + amount)
      }
    }
  }
  return ledger
}

function listProblemsOfKind(item: CohortItem) {
  const { label, declaredHeadcount: declared, temporaryHeadcount: temporary } = item
  const active = item.activeHeadcount ?? 0
  const problems: string[] = []
  if (item.headcountConflict)
    problems.push(describeHeadcountConflict(label, item.headcountConflict))
  // Undefined means that there was no declared kind to compare with; a missing row is reported
  // below instead.
  if (item.headcountMatched === false)
    problems.push(
      `${label}人数不符：申报${declared}人，在职${active}人＋校聘${temporary}人，差${declared - active - temporary}人`,
    )
  for (const side of sidesOf(item)) {
    const name = label + PAYER_SIDE_LABELS[side.side]
    if (side.declaredMissing) problems.push(`${name}缺少本期申报行`)
    // An allocated side gets here only by being negative. It has no difference and shows 0.00, so
    // the note at the end gives the real reason.
    if (!isSideMatched(side))
      problems.push(
        `${name}${describeAmounts(side)}，差${(side.difference ?? 0).toFixed(2)}元${side.negative ? '（分摊为负）' : ''}`,
      )
  }
  return problems
}

/**
 * Both records share their keys, so each item can be read side by side: 工伤保险（单位） has 20 for the
 * regular staff and 6 for the school-hired. A kind without a personal or employer side adds zero
 * to that sum.
 */
function schoolHireSplitOf({ items }: CohortAllocation, tax: number): SchoolHireSplit {
  const sides = items.flatMap((item) =>
    sidesOf(item).map((side) => ({
      ...side,
      key: `${item.label}（${PAYER_SIDE_LABELS[side.side]}）`,
    })),
  )
  return {
    regularByItem: Object.fromEntries(sides.map(({ key, active }) => [key, active])),
    byItem: Object.fromEntries(sides.map(({ key, temporary }) => [key, temporary])),
    personal: sumMoney(items.map(({ personal }) => personal?.temporary ?? 0)),
    employer: sumMoney(items.map(({ employer }) => employer?.temporary ?? 0)),
    tax,
  }
}

function describeHeadcountConflict(label: string, headcounts: number[]) {
  return `${label}申报各行人数冲突：${headcounts.join('、')}`
}

function describeAmounts(amounts: Record<'declared' | 'active' | 'temporary', number>) {
  return `金额不符：申报${amounts.declared}元，在职${amounts.active}元＋校聘${amounts.temporary}元`
}

function stopAt(problems: readonly string[]) {
  if (problems.length) throw new Error(`本期社保无法可靠拆分，已停止生成：\n${problems.join('\n')}`)
}

/**
 * Number.isFinite also refuses undefined and NaN, so one missing amount makes the whole basis
 * incomplete.
 */
function isBasisComplete({ headcount, medicalPersonalMerged, personal }: PersonalInsuranceBasis) {
  const amounts = [medicalPersonalMerged, ...Object.values(personal)]
  return isHeadcount(headcount) && amounts.every(Number.isFinite)
}

/**
 * Zero is a valid amount; null, NaN, infinity and anything negative are not.
 */
function isAmount(amount: number | null): amount is number {
  return amount !== null && Number.isFinite(amount) && amount >= 0
}

function isHeadcount(count: number) {
  return Number.isInteger(count) && count > 0
}

function differ(a: number, b: number) {
  return Math.abs(a - b) >= TOLERANCE
}

/** Whether what the files state for one person and month is complete and fits who they are. */

import { isSameName } from '../../identity.ts'
import { roundCentsHalfAway } from '../../money.ts'
import { type AssessedEntry, assessedValues, pensionKindOf } from './source-rows.ts'
import type { AssessmentContext, Employment, InsuranceKind } from './types.ts'

/**
 * What the rosters and the other months say about one identity number. Either roster may have no
 * match or more than one.
 */
interface Evidence {
  regular: AssessmentContext['regularPeople']
  temporary: AssessmentContext['temporaryPeople']
  /** The person's entries of all months. */
  months: readonly AssessedEntry[]
}

/**
 * Filled step by step: the helpers below push into these lists instead of returning their
 * findings.
 */
interface Findings {
  missingKinds: InsuranceKind[]
  issues: string[]
}

type Coverage = Evidence['temporary'][number]['coverage']

/** A flag of the school-hired ledger, the kind it calls for, and a further kind it would forbid. */
const COVERED_KINDS: [flag: keyof Coverage, ...kinds: InsuranceKind[]][] = [
  ['pension', 'pension-employee'],
  ['medical', 'medical', 'major-medical'],
  ['unemployment', 'unemployment'],
]

/**
 * Settles first who the person is, then which kinds that calls for, then the medical amount.
 * Values are returned even when there are issues, so the caller must look at the issues before
 * using them.
 */
export function checkAssessedPerson(
  entry: AssessedEntry,
  evidence: Evidence,
  context: AssessmentContext,
) {
  const doubt = doubtAboutPerson(entry.name, evidence, context.hasTemporaryStaff)
  const employment: Employment = doubt ? 'unresolved' : employmentOf(evidence)
  // The first roster row can be read without a test, because only a person with exactly one
  // temporary row gets this employment.
  const coverage = employment === 'temporary' ? evidence.temporary[0].coverage : undefined
  const findings: Findings = { missingKinds: [], issues: doubt ? [doubt] : [] }

  // Stays empty while the identity is in doubt: which kinds apply depends on the employment, so a
  // list of missing ones would mean nothing.
  let required: InsuranceKind[] = []
  if (coverage) required = coveredKinds(entry, coverage, findings)
  else if (!doubt) required = [pensionKindOf(employment), 'annuity', 'medical', 'unemployment']
  // This replaces the list and therefore has to run before medicalAmount, which may add
  // major-medical to it and reports that with an issue of its own.
  findings.missingKinds = required.filter((kind) => entry.amounts[kind] === undefined)
  if (findings.missingKinds.length)
    findings.issues.push(`缺少适用险种：${findings.missingKinds.join('、')}`)

  // Somebody without medical cover gets 0 if the files state a medical amount and undefined if
  // they don't. A stated amount other than 0 has already raised an issue in coveredKinds.
  const uninsuredAmount = entry.amounts.medical === undefined ? undefined : 0
  const medical =
    coverage?.medical === false
      ? uninsuredAmount
      : medicalAmount(entry, context.largeMedicalMonthlyRate, findings)
  return { employment, ...findings, values: assessedValues(entry, employment, medical) }
}

/**
 * Only the first doubt that applies is told, so the order matters: the rosters come first, then
 * the name, then the pension kinds.
 */
function doubtAboutPerson(name: string, evidence: Evidence, hasTemporaryStaff: boolean) {
  const { regular, temporary } = evidence
  // The pension kind is searched in all months, so a month without a pension row can still be
  // judged by another one.
  const isEstablished = hasAmountOf('pension-established', evidence)
  const isEmployee = hasAmountOf('pension-employee', evidence)
  if (regular.length && temporary.length) return '同时命中正式与临时工资名册，身份冲突'
  if (!regular.length && !temporary.length) return '未命中实际工资名册，人员身份待核查'
  if ([...regular, ...temporary].some((person) => !isSameName(person.name, name)))
    return '证件与工资名册姓名不一致'
  if (isEstablished && isEmployee) return '同人命中两类养老，人员身份冲突'
  // Regular staff leave here in any case. The tests below are for temporary staff only.
  if (regular.length)
    return isEstablished || isEmployee ? undefined : '缺少明确养老类别，正式人员身份待核查'
  if (!hasTemporaryStaff) return '单位未启用临时人员，名册身份待核查'
  if (temporary.length > 1) return '临时工资名册同证件重复'
  if (isEstablished) return '临时人员与机关事业养老冲突'
}

/**
 * Relies on doubtAboutPerson having found nothing. Only then does a regular person without the
 * established pension surely have the employee one.
 */
function employmentOf(evidence: Evidence): Employment {
  if (evidence.temporary.length) return 'temporary'
  return hasAmountOf('pension-established', evidence) ? 'established' : 'employee'
}

/**
 * An amount of 0 counts as present, since only undefined means that no row stated it.
 */
function hasAmountOf(kind: InsuranceKind, { months }: Evidence) {
  return months.some(({ amounts }) => amounts[kind] !== undefined)
}

/**
 * A flag has three outcomes: true requires the first kind, false forbids amounts other than 0 of
 * all its kinds, and anything else is reported as unknown.
 */
function coveredKinds({ amounts }: AssessedEntry, coverage: Coverage, { issues }: Findings) {
  const required: InsuranceKind[] = []
  for (const [flag, ...kinds] of COVERED_KINDS) {
    if (coverage[flag]) required.push(kinds[0])
    else if (coverage[flag] !== false) issues.push(`${flag}参保状态未知，适用险种待核查`)
    else if (kinds.some((kind) => amounts[kind])) issues.push(`${flag}未参保标记与来源金额冲突`)
  }
  // Unlike the kinds above, even an annuity of 0 raises an issue here.
  if (amounts.annuity !== undefined) issues.push('临时人员职业年金适用性待核查')
  return required
}

/** Basic and large medical together, as the salary deducts them. */
function medicalAmount({ amounts, medicalMode }: AssessedEntry, rate: number, findings: Findings) {
  const { medical, 'major-medical': major } = amounts
  const hasMajor = major !== undefined
  // Returns undefined, so that one statement can both record the issue and leave the medical
  // amount open.
  const doubt = (issue: string) => void findings.issues.push(issue)
  if (medical === undefined)
    return hasMajor ? doubt('只有大病记录，缺少基本医疗及包含依据') : undefined

  const withRate = roundCentsHalfAway(medical + rate)
  switch (medicalMode) {
    case 'included':
      return hasMajor ? doubt('医疗已包含但另有大病金额，需核查重复') : medical
    case 'excluded':
      return hasMajor ? doubt('医疗未包含且另有大病记录，需明确单列依据') : withRate
    case 'separate':
      // Basic 80 with a separate 5 gives 85 if the rate is 5. A separate 6 is an issue, and no
      // amount is returned.
      if (hasMajor) return major === rate ? withRate : doubt('大病单列金额与单位配置不一致')
      findings.missingKinds.push('major-medical')
      return doubt('缺少明确单列大病个人金额')
    default:
      return doubt('医疗大额部分是否包含待核查')
  }
}

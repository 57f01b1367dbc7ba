/**
 * Describes the insurance kinds in one table: who pays, which staff it concerns and which coverage
 * flag belongs to it. The compact tuples are turned into objects once, when the module loads, and
 * insuranceKind looks one up by its key. Basic and large medical insurance share the flag
 * "medical", and the active-only kinds have no flag.
 */
export type InsuranceKindKey =
  | 'pension-institution'
  | 'pension-enterprise'
  | 'annuity'
  | 'medical-basic'
  | 'medical-large'
  | 'unemployment'
  | 'injury'
  | 'maternity'
  | 'housing'

export type PayerSide = 'personal' | 'employer'

/** In the order of the bits of `coverage_known_mask`. */
export const COVERAGE_KEYS = [
  'pension',
  'medical',
  'unemployment',
  'injury',
  'maternity',
  'housing',
] as const

export type CoverageKey = (typeof COVERAGE_KEYS)[number]

export interface InsuranceKindSpec {
  key: InsuranceKindKey
  label: string
  /** Whether regular staff pay it, school-hired staff, or both. */
  scope: 'active-only' | 'temporary-only' | 'shared'
  sides: readonly PayerSide[]
  /** The flag of a ledger row that says whether the person takes part. */
  coverage?: CoverageKey
  inSocialDeclaration: boolean
}

export type AmountsByKind = Partial<Record<InsuranceKindKey, number>>

export const PAYER_SIDE_LABELS = { personal: '个人', employer: '单位' } as const

const BOTH = ['personal', 'employer'] as const

const KINDS: [
  InsuranceKindKey,
  label: string,
  InsuranceKindSpec['scope'],
  readonly PayerSide[],
  CoverageKey?,
][] = [
  ['pension-institution', '机关事业单位基本养老保险', 'active-only', BOTH],
  ['pension-enterprise', '企业职工基本养老保险', 'temporary-only', BOTH, 'pension'],
  ['annuity', '机关事业单位职业年金', 'active-only', BOTH],
  ['medical-basic', '职工基本医疗保险', 'shared', BOTH, 'medical'],
  ['medical-large', '职工大额医疗互助保险', 'shared', BOTH, 'medical'],
  ['unemployment', '失业保险', 'shared', BOTH, 'unemployment'],
  ['injury', '工伤保险', 'shared', ['employer'], 'injury'],
  ['maternity', '生育保险', 'shared', ['employer'], 'maternity'],
  ['housing', '住房公积金', 'shared', BOTH, 'housing'],
]

/**
 * Holds the active-only kinds as well, so a caller that wants those of school-hired staff must
 * filter by scope.
 */
export const TEMPORARY_INSURANCE_KINDS: readonly InsuranceKindSpec[] = KINDS.map(
  ([key, label, scope, sides, coverage]) => ({
    key,
    label,
    scope,
    sides,
    coverage,
    inSocialDeclaration: key !== 'housing',
  }),
)

/**
 * Throws for a key that is not in the table, so callers need not handle undefined.
 */
export function insuranceKind(key: string): InsuranceKindSpec {
  const kind = TEMPORARY_INSURANCE_KINDS.find((candidate) => candidate.key === key)
  if (!kind) throw new Error(`未知险种：${key}`)
  return kind
}

import type { TemporaryPayrollRow } from '../../temp-payroll/row.ts'
import type { ActiveSalaryWriteDiffRow, PreviewReference } from '../active-changes.ts'

export const ASSESSMENT_INSURANCE_KINDS = [
  'pension-established',
  'pension-employee',
  'annuity',
  'medical',
  'unemployment',
  'major-medical',
] as const

export const PERSONAL_INSURANCE_FIELDS = [
  '养老保险缴费',
  '职业年金缴费',
  '医疗保险',
  '失业保险',
] as const

/** Whether the basic medical amount holds the large-medical part, lacks it, or has it beside it. */
export const MEDICAL_INCLUSION_MODES = ['included', 'excluded', 'separate'] as const

export type InsuranceKind = (typeof ASSESSMENT_INSURANCE_KINDS)[number]
export type PersonalInsuranceField = (typeof PERSONAL_INSURANCE_FIELDS)[number]
export type MedicalInclusionMode = (typeof MEDICAL_INCLUSION_MODES)[number]
export type Employment = 'established' | 'employee' | 'temporary' | 'unresolved'
export type AssessedValues = Partial<Record<PersonalInsuranceField, number>>

export interface AssessmentFileChoice {
  path: string
  /** Only the manual mode is told what a file holds. */
  kind?: InsuranceKind
  medicalMode?: MedicalInclusionMode
}

export interface InsuranceAssessmentRequest {
  files: AssessmentFileChoice[]
  historyMonths: string[]
  excludedIds: string[]
  action: 'normal' | 'arrears' | 'both'
  /** Absent counts as manual. */
  mode?: 'auto' | 'manual'
  employment?: Exclude<Employment, 'unresolved'>
  /** Takes the history months from the current year, and both actions. */
  currentYearHistory?: boolean
  /** The batch that deducts, in the manual mode. */
  batchCode: string
  priorHandlingVerified: boolean
  /** The batch that deducts, by identity number, in the automatic mode. */
  batchSelections?: Record<string, string>
}

export interface AssessmentContext {
  unitFullName: string
  unitImportCode: string
  hasTemporaryStaff: boolean
  largeMedicalMonthlyRate: number
  regularPeople: readonly { idCard: string; name: string }[]
  temporaryPeople: readonly Pick<TemporaryPayrollRow, 'idCard' | 'name' | 'coverage'>[]
}

export interface PersonMonth {
  idCard: string
  name: string
  /** 2025-03 */
  month: string
}

export interface AssessmentPersonMonth extends PersonMonth {
  /** Only in the automatic mode. */
  employment?: Employment
  values: AssessedValues
}

export interface AssessmentPersonCheck extends PersonMonth {
  employment: Employment
  missingKinds: InsuranceKind[]
  issues: string[]
  excluded: boolean
}

export interface AssessmentFileRecognition {
  path: string
  kinds: InsuranceKind[]
  issues: string[]
}

export interface AssessmentIdentification {
  people: AssessmentPersonMonth[]
  blockers: string[]
  files: AssessmentFileRecognition[]
  persons: AssessmentPersonCheck[]
  /** Kinds that somebody lacks and no file holds. */
  missingKinds: InsuranceKind[]
}

export interface AssessmentDetailRow extends PersonMonth {
  field: PersonalInsuranceField
  oldValue: number
  newValue: number
  difference: number
  /** The difference less what recorded final results cover. */
  remaining: number
  batchCode: string
  historical: boolean
}

export interface AssessmentBatchChoice {
  idCard: string
  name: string
  batches: string[]
}

export interface ArrearsSummaryRow {
  idCard: string
  name: string
  net: number
  arrears: number
  refund: number
}

export interface InsuranceAssessmentPreview extends PreviewReference {
  unitName: string
  executionMonth: string
  writeRows: ActiveSalaryWriteDiffRow[]
  rows: AssessmentDetailRow[]
  files: AssessmentFileRecognition[]
  persons: AssessmentPersonCheck[]
  missingKinds: InsuranceKind[]
  batchChoices: AssessmentBatchChoice[]
  arrearsSummary: ArrearsSummaryRow[]
  normalBlockers: string[]
  historyBlockers: string[]
  historyMonths: string[]
  blockers: string[]
  warnings: string[]
  canApply: boolean
  applied: boolean
  reviewPath?: string
  message?: string
}

export interface FinalResultAction {
  key: string
  action: 'execute' | 'cancel'
  evidence: string
}

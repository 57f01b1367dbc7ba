/*
 * Declares the data of two tasks: the annual adjustment, which goes from a request over a preview
 * to an export, and the personal tax import. The preview, the export request and its result share
 * `PreviewReference`, which ties the batch choices to one version of the preview.
 */
import type { DataSourceMode } from '../../payroll/month/input.ts'
import type { Period } from '../../periods.ts'
import type {
  ActiveSalaryFieldChange,
  ActiveSalaryWriteDiffRow,
  PreviewReference,
} from '../active-changes.ts'

export interface AnnualAdjustmentRequest {
  dataSourceMode: DataSourceMode
  /** Only `false` leaves the housing fund out. */
  includeHousing?: boolean
  salaryWorkbookPath?: string
  /**
   * Without this file the write is blocked, unless housing is left out.
   */
  housingAccountWorkbookPath?: string
  socialBaseTemplatePath?: string
  housingTemplatePath?: string
}

export interface AnnualAdjustmentSalaryRow {
  idCard: string
  name: string
  /** 0 where it cannot be worked out. */
  socialBase: number
  /**
   * One side's monthly share; the declaration uses it for the unit and for the person, and doubles
   * it for the total.
   */
  housing: number
  pension: number
  annuity: number
  medical: number
  unemployment: number
}

export interface HousingFundAccount {
  idCard: string
  name: string
  account: string
  base: number
}

export interface AnnualAdjustmentSource {
  salaryRows: AnnualAdjustmentSalaryRow[]
  /**
   * Looked up with the `idCard` of the salary rows, so both must write the number in the same
   * form.
   */
  housingByIdCard: Map<string, HousingFundAccount>
  unitName: string
}

/** A new amount for one person and field, before it has its rows. */
export type AnnualChange = Omit<ActiveSalaryFieldChange, 'updates'>

/** Several batches hold an amount, so the user says which one gets the new. */
export interface AnnualManualChange extends AnnualChange {
  /**
   * For a row without a code, `batchCode` holds a label instead.
   */
  batchOptions: { batchCode: string; currentValue: number }[]
  /**
   * Only a suggestion: the user's selection still has to name a batch.
   */
  defaultBatchCode: string
}

export interface AnnualAdjustmentPreview extends PreviewReference {
  executionPeriod?: Period
  dataSourceMode: DataSourceMode
  unitName: string
  personCount: number
  changedPeopleCount: number
  baseTotal: number
  housingAmountTotal: number
  autoChanges: AnnualChange[]
  manualChanges: AnnualManualChange[]
  missing: AnnualChange[]
  housingAccountAvailable: boolean
  warnings: string[]
}

/**
 * Matched to a manual change by `idCard` and `fieldName`, which must come back just as the preview
 * gave them.
 */
export interface BatchSelection {
  idCard: string
  fieldName: string
  batchCode: string
}

export interface AnnualExportRequest extends PreviewReference {
  batchSelections: BatchSelection[]
}

/**
 * `ok` can only be true, so this type has no form for a failure. `blockers` say why a write is
 * refused.
 */
export interface AnnualAdjustmentExportResult extends PreviewReference {
  ok: true
  message: string
  reviewPath: string
  reviewRows: ActiveSalaryWriteDiffRow[]
  socialBasePath: string
  housingDeclarationPath?: string
  changedPeopleCount: number
  baseTotal: number
  housingAmountTotal: number
  integratedApplied: number
  warnings: string[]
  blockers: string[]
  canApply: boolean
  status: 'exported' | 'no-changes' | 'applied'
}

export interface PersonalTaxImportRequest {
  templateWorkbookPath?: string
  incomeFields: string[]
}

/**
 * `income` is the sum of the requested income fields. The other amounts go into the deduction
 * columns of the import sheet.
 */
export interface PersonalTaxIncomeRow {
  idCard: string
  name: string
  income: number
  pension: number
  medical: number
  unemployment: number
  housing: number
  annuity: number
}

export interface PersonalTaxImportResult {
  ok: true
  filePath: string
  rowCount: number
  incomeTotal: number
  pensionTotal: number
  medicalTotal: number
  unemploymentTotal: number
  housingTotal: number
  annuityTotal: number
}

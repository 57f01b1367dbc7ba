/** What the write-back plans, shows and answers. */

/** A person of the workbook whom only the name leads to in the salary table. */
export interface IdentityReview {
  worksheetName: string
  sourceName: string
  sourceIdCard: string
  targetName?: string
  targetIdCard?: string
  /** False when several people bear the name: that has to be corrected by hand. */
  confirmable: boolean
  reason: string
}

/** A difference between workbook and table; the identity number is the workbook's. */
export interface SalaryWriteBackManualItem {
  worksheetName: string
  idCard: string
  name: string
  fieldName: string
  sourceValue: number
  targetValue: number
  reason: string
}

export interface SalaryWriteBackChange extends SalaryWriteBackManualItem {
  /** Empty when every row of the person is cleared. */
  batchCode: string
  updates: { id: number; value: number }[]
}

export interface SalaryWriteBackPlan {
  changes: SalaryWriteBackChange[]
  /** Differences for which no batch could be chosen. */
  manual: SalaryWriteBackManualItem[]
  identityReviews: IdentityReview[]
}

export interface WriteBackSummary {
  requiresConfirmation: boolean
  requiresIdentityConfirmation: boolean
  applied: boolean
  syncableCount: number
  manualCount: number
  identityReviewCount: number
  identityConfirmableCount: number
  identityBlockedCount: number
  personCount: number
  examples: string[]
  manualExamples: string[]
  identityReviewExamples: string[]
  salaryImportFields: string[]
  salaryImportIdCards: string[]
}

export interface SalaryWriteBackPreviewRow {
  name: string
  idCard: string
  batchCode: string
  fieldName: string
  oldValue: number
  newValue: number
  difference: number
  reason: string
}

/** Every field that would change; the token lets exactly these changes through. */
export interface SalaryWriteBackPreview {
  token: string
  period: string
  rows: SalaryWriteBackPreviewRow[]
}

export interface SalaryWriteBackOptions {
  /** The month has no tax file. */
  clearTaxWhenMissing?: boolean
  /** The salary workbook is the source, and with it its back deductions. */
  recomputeBackpayInTaxCol?: boolean
}

export interface SalaryWriteBackTotals {
  rowCount: number
  taxApplied: number
  taxMissing: number
  payableTotal: number
  actualPayTotal: number
}

/** The item fields and the people that a month's write-backs changed. */
export interface SalaryImportScope {
  fields: string[]
  idCards: string[]
  /** The very fields of each row, under `idCardBatchKey`. A request, or an older record, has none. */
  rows?: Record<string, string[]>
}

/** Under normalised identity numbers. */
export type AmountsByIdCard = Readonly<Record<string, number>>

/** What moving a person from 在职工资 to 退休工资 would do. */
export interface RetirementTransferPreview {
  canApply: boolean
  /** Why it cannot be applied. */
  message?: string
  sourceWorksheetId: string
  sourceWorksheetName: string
  targetWorksheetId: string
  targetWorksheetName: string
  idCard: string
  name: string
  activeRowCount: number
  batches: string[]
  /** Batches that the person already has in 退休工资. */
  duplicateBatches: string[]
}

export interface RetirementTransferResult extends RetirementTransferPreview {
  insertedRows: number
  deletedRows: number
  statusUpdatedRows: number
  affectedRows: number
}

export interface RetirementRevertPreview {
  batchId: number
  canRevert: boolean
  /** Why it cannot be reverted. */
  message?: string
  idCard: string
  name: string
  batches: string[]
  activeRowsToRestore: number
  retiredRowsToDelete: number
  retiredRowsMissing: number
  /** Edited since the transfer; the revert deletes them all the same. */
  modifiedRetiredRows: number
}

export interface RetirementRevertResult {
  batchId: number
  revertBatchId: number
  idCard: string
  name: string
  restoredActiveRows: number
  conflictActiveRows: number
  deletedRetiredRows: number
  statusRefreshed: boolean
  messages: string[]
}

import type { WorksheetValue } from './worksheets.ts'

export interface ImportOptions {
  /** Salary worksheets only: check the month of the file and let it change existing rows. */
  integratedAutoConfirm?: boolean
  /** Lets the file change existing rows. */
  confirmUpdates?: boolean
  /** Stored with the rows, so that the file is known as imported until it has been moved away. */
  waitingFile?: string
}

export interface ImportBatchResult {
  id: number
  sourceName: string
  worksheetName: string
  worksheetId: string
  status: 'imported'
  /** New and updated rows together. */
  rowCount: number
  insertedRows: number
  updatedRows: number
  unchangedRows: number
  message: string
  /** The people to look at, the gravest first; the message has them too. */
  warnings?: readonly string[]
  createdAt: string
  /** The batches of those rows of the same file that went into other worksheets. */
  routedBatches?: ImportBatchResult[]
}

export interface ImportCellChange {
  fieldName: string
  columnName: string
  currentValue: WorksheetValue
  nextValue: WorksheetValue
}

export interface ImportDiffSummary {
  /** Absent when the worksheet has no key: every row is new then. */
  uniqueFieldName?: string
  insertedRows: number
  updatedRows: number
  unchangedRows: number
  missingKeyRows: number
  changedCells: number
  requiresConfirmation: boolean
  examples: { key: string; action: 'insert' | 'update'; changes: ImportCellChange[] }[]
}

/** What an import would do; only the first 50 rows are shown. */
export interface ImportPreview {
  worksheetId: string
  worksheetName: string
  matchedHeaders: { source: string; columnName: string; fieldName: string }[]
  unknownHeaders: string[]
  rows: { rowNumber: number; values: Record<string, WorksheetValue>; warnings: string[] }[]
  totalRows: number
  diff: ImportDiffSummary
}

/**
 * Describes worksheets, their records and the results of working on them, as types without any
 * running code. A definition lists fields, and WorksheetColumn adds the column name under which a
 * WorksheetRecordRow holds the field's value. Queries and pages carry the same limit and offset,
 * and summaries gather the definitions for the whole application.
 */
export interface WorksheetField {
  fieldId: string
  name: string
  /** 2 text, 6 and 31 number, 7 identity document; absent means text. */
  controlType?: number
  type?: string
  desc?: string
  options?: string[]
  hidden?: boolean
  displayOrder?: number
  custom?: boolean
}

export interface WorksheetViewDefinition {
  viewId?: string
  name: string
}

export interface WorksheetDefinition {
  worksheetId: string
  name: string
  fields: WorksheetField[]
  views?: WorksheetViewDefinition[]
  fieldCount?: number
}

/** A field together with the column that holds it. */
export interface WorksheetColumn extends WorksheetField {
  columnName: string
}

export interface WorksheetSummary {
  name: string
  worksheetId: string
  fieldCount: number
  viewCount: number
  fields: WorksheetField[]
  views: WorksheetViewDefinition[]
}

export interface AppSummary {
  tableCount: number
  fieldCount: number
  databasePath: string
  worksheets: WorksheetSummary[]
}

export type WorksheetValue = string | number | null

export interface WorksheetRecordRow {
  id: number
  md_row_id: string | null
  md_created_at: string | null
  md_updated_at: string | null
  sync_uid?: string | null
  /**
   * The index signature must also admit the types of the named members above, so it includes
   * undefined for the optional sync_uid.
   */
  [columnName: string]: WorksheetValue | undefined
}

export interface WorksheetRecordQuery {
  limit?: number
  offset?: number
  search?: string
  view?: string
  sortColumn?: string
  /**
   * The type admits any text here, not just two directions, so whoever builds a sort from it has
   * to check the value.
   */
  sortOrder?: string
}

export interface WorksheetRecordPage {
  worksheetId: string
  worksheetName: string
  total: number
  limit: number
  offset: number
  rows: WorksheetRecordRow[]
}

export type WorksheetRecordValues = Record<string, WorksheetValue | undefined>

export interface WorksheetWriteResult {
  worksheetId: string
  worksheetName: string
  affectedRows: number
  recordId?: number
}

export interface PersonnelChildRecordGroup {
  worksheetName: string
  fields: { name: string; columnName: string }[]
  rows: WorksheetRecordRow[]
}

export interface WorksheetExportResult {
  filePath: string
  rowCount: number
}

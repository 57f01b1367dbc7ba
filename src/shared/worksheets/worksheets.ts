import { normalizeAccount } from '../identity.ts'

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
  /** The field's header in the portal's files, where that is not its name. */
  importSource?: string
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
  [columnName: string]: WorksheetValue | undefined
}

export interface WorksheetRecordQuery {
  limit?: number
  offset?: number
  search?: string
  view?: string
  sortColumn?: string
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
  /** Nothing was written: these fields no longer hold what the form opened with. */
  newer?: WorksheetRecordValues
  /** Another 人员状态 than the one given is stored: the salary worksheets decide it. */
  status?: StatusCorrection
}

export interface StatusCorrection {
  given: string
  stored: string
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

/** Carried over from an earlier edition, whose column kept the field's former, longer name. */
const BASE_NAMES_BY_FIELD_ID: Record<string, string> = {
  budget_active_v2_051: '基础绩效奖（教师奖励性补贴）',
}

/** The fields in their order, each with its column; a repeated name gets _2, _3 and so on. */
export function getWorksheetLocalColumns(definition: WorksheetDefinition): WorksheetColumn[] {
  const occurrences = new Map<string, number>()
  const taken = new Set<string>()
  return definition.fields.map((field) => {
    const baseName = BASE_NAMES_BY_FIELD_ID[field.fieldId] ?? (field.name || field.fieldId)
    let columnName: string
    do {
      const occurrence = (occurrences.get(baseName) ?? 0) + 1
      occurrences.set(baseName, occurrence)
      columnName = occurrence === 1 ? baseName : `${baseName}_${occurrence}`
    } while (taken.has(columnName.toLowerCase()))
    taken.add(columnName.toLowerCase())
    return { ...field, columnName }
  })
}

/** What pages and exported workbooks show. */
export function getVisibleColumns(definition: WorksheetDefinition): WorksheetColumn[] {
  return inDisplayOrder(getWorksheetLocalColumns(definition)).filter(({ hidden }) => !hidden)
}

/** The fields in the order that the user gave them. */
export function inDisplayOrder<Field extends WorksheetField>(fields: readonly Field[]): Field[] {
  return fields
    .map((field, position) => ({ field, order: field.displayOrder ?? position }))
    .sort((a, b) => a.order - b.order)
    .map(({ field }) => field)
}

export function findWorksheetColumn(
  definition: WorksheetDefinition,
  fieldName: string,
): WorksheetColumn | undefined {
  return getWorksheetLocalColumns(definition).find(({ name }) => name === fieldName)
}

export function requireWorksheetColumn(
  definition: WorksheetDefinition,
  fieldName: string,
): WorksheetColumn {
  const column = findWorksheetColumn(definition, fieldName)
  if (!column) throw new Error(`工作表 "${definition.name}" 缺少字段 "${fieldName}"`)
  return column
}

export function worksheetColumnType({ controlType }: WorksheetField): 'REAL' | 'TEXT' {
  return controlType === 6 || controlType === 31 ? 'REAL' : 'TEXT'
}

/**
 * The value as it is stored: an account loses the blanks with which it was typed. So does 协议号, which
 * the unit pays to as to an account. 开户行及账号 holds words too, and stays; so do several accounts, each
 * on a line of its own.
 */
export function plainAccountValue<Value>(fieldName: string, value: Value): Value | string {
  const isAccount = /(账号|帐号|卡号|协议号)[*＊]?$/.test(fieldName)
  return isAccount && typeof value === 'string' && !/\p{Script=Han}|\n/u.test(value.trim())
    ? normalizeAccount(value)
    : value
}

/** Such number fields count something; all others hold amounts. */
export function isCountField(name: string): boolean {
  return /(序号|年度|年|月份|月|龄|年限|人数|天数|次数|课时数)$/.test(name)
}

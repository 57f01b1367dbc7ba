/** What the statistics reports over 人事信息 are made of. */

import type { WorksheetValue } from '../worksheets/worksheets.ts'

export const STAT_SOURCE_TABLE = '人事信息'

export interface StatReportDefinition {
  id: string
  name: string
  category: '政府样表' | '自由统计'
  description: string
  sourceTable: typeof STAT_SOURCE_TABLE
}

export interface StatReportResult {
  id: string
  name: string
  columns: StatReportColumn[]
  rows: StatReportRow[]
  generatedAt: string
  /** How many people the report counted over. */
  dataCount: number
}

export interface StatReportColumn {
  key: string
  label: string
  width: number
}

export interface StatReportRow {
  label: string
  indent: number
  isTotal: boolean
  isSectionHeader: boolean
  values: Record<string, number | string>
  /** Selects the row's people; all conditions must hold. */
  filter: StatFilterCondition[]
  filterDesc?: string
}

/** Both ends belong to it; null leaves one open. */
export type StatRange = readonly [low: number | null, high: number | null]
export type StatRangeKind = 'age' | 'tenure' | 'townshipYears'

export interface StatFilterCondition {
  field: string
  op: 'eq' | 'in' | 'not_in' | 'contains' | 'is_null' | 'not_null' | 'computed'
  values?: string[]
  computedKind?: StatRangeKind | 'postCategory' | 'postLevel' | 'seniorTitle'
  computedRange?: StatRange
}

export interface StatDrillResult {
  filterDesc: string
  fields: readonly string[]
  rows: Record<string, WorksheetValue>[]
  totalRows: number
}

export interface ReportExportResult {
  filePath: string
  rowCount: number
}

export const STAT_DRILL_FIELDS = `
  序号 单位名称 姓名 性别 身份证号码 民族 籍贯 政治面貌 入党时间 出生日期 联系电话 现住址 最高学历
  参加工作时间 工龄 乡镇工作年限 本县入编时间 职称 职级 职称学科 职称获得时间 薪级 岗位职务
  任命单位 批复文号 在现单位任现职时间 备注`
  .trim()
  .split(/\s+/)

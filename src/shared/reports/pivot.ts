/*
 * Describes a pivot table over worksheets: the configuration that is stored, the summary for lists
 * and the result of a run. The two label tables also define which aggregates and operators the
 * types accept. Only `newPivotConfig` and `pivotOutputNames` do any work; the first gives a
 * starting configuration, the second the column order of a result.
 */
import type { WorksheetValue } from '../worksheets/worksheets.ts'

/**
 * The keys become the type of `agg`, so adding an entry here also widens what a configuration may
 * hold.
 */
export const PIVOT_AGGREGATES = {
  sum: '求和',
  count: '计数',
  count_distinct: '去重计数',
  avg: '平均',
  max: '最大',
  min: '最小',
} as const

export const PIVOT_OPERATORS = {
  eq: '等于',
  ne: '不等于',
  contains: '包含',
  is_null: '为空',
  not_null: '不为空',
  between: '区间',
  in: '在集合内',
} as const

export interface PivotField {
  worksheetId: string
  fieldName: string
}

export interface PivotValue extends PivotField {
  agg: keyof typeof PIVOT_AGGREGATES
  alias?: string
}

export interface PivotFilter extends PivotField {
  op: keyof typeof PIVOT_OPERATORS
  /**
   * Text for every operator, numbers included, and a list even where an operator needs one value
   * or none.
   */
  values: string[]
}

/** On the identity number. */
export interface PivotJoin {
  worksheetId: string
  joinType: 'left' | 'inner'
}

export interface PivotConfig {
  /** Absent until the first save. */
  id?: number
  name: string
  primaryWorksheetId: string
  joins: PivotJoin[]
  rows: PivotField[]
  /** Further grouping columns: the result is a flat table. */
  columns: PivotField[]
  values: PivotValue[]
  filters: PivotFilter[]
  /** The three are stored, but nothing computes totals. */
  showRowSubtotal: boolean
  showRowGrandTotal: boolean
  showColumnGrandTotal: boolean
  createdAt?: string
  updatedAt?: string
}

export interface PivotConfigSummary {
  id: number
  name: string
  primaryWorksheetId: string
  primaryWorksheetName: string
  createdAt: string
  updatedAt: string
}

export interface PivotResult {
  rowDimensions: string[]
  columnDimensions: string[]
  valueAliases: string[]
  rows: Record<string, WorksheetValue>[]
  totalRows: number
}

/**
 * Row dimensions come first, then column dimensions, then values.
 */
export function pivotOutputNames(result: PivotResult): string[] {
  return [...result.rowDimensions, ...result.columnDimensions, ...result.valueAliases]
}

/**
 * Leaves out `id`, as nothing is saved yet, and creates new arrays on each call, so two
 * configurations never share a list.
 */
export function newPivotConfig(primaryWorksheetId = ''): PivotConfig {
  return {
    name: '新透视表',
    primaryWorksheetId,
    joins: [],
    rows: [],
    columns: [],
    values: [],
    filters: [],
    showRowSubtotal: false,
    showRowGrandTotal: true,
    showColumnGrandTotal: true,
  }
}

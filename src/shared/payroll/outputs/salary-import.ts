/*
 * Fixes the column layout of the salary import and decides which columns a file keeps. Field names
 * are turned into column numbers, by which the headers are then filtered. The lookup sheets with
 * the permitted values are built separately.
 */
import { buildSalaryCategoryLookupSheet } from './backpay.ts'
import type { ImportWorkbookSheet } from './report.ts'

export const SALARY_IMPORT_COLUMN_COUNT = 45

/** Columns 0 to 12 say whose row it is and are in every file. */
const IDENTITY_COLUMN_COUNT = 13

/** Where each amount stands in the portal's salary import; 其他一 comes with its remark. */
export const SALARY_IMPORT_FIELD_COLUMNS: Readonly<Record<string, readonly [number, ...number[]]>> =
  {
    岗位工资: [13],
    薪级工资: [14],
    岗位津贴: [15],
    生活补贴: [16],
    绩效工资: [17],
    工作性津贴: [18],
    '教（工）龄补贴': [19],
    特岗性津补贴: [20],
    交通费: [21],
    公车补贴: [22],
    住房补贴: [23],
    基础绩效奖: [24],
    其他一: [27, 44],
    其他二: [28],
    其他三: [29],
    公积金: [31],
    养老保险缴费: [32],
    职业年金缴费: [33],
    医疗保险: [34],
    失业保险: [35],
    支出一: [36],
    支出二: [37],
    支出三: [38],
  }

const REMARKS = [
  '车补',
  '取暖补助',
  '出勤补助',
  '山区补助',
  '地区差别补助',
  '乡镇补贴',
  '特岗津贴',
  '独生子女费',
  '电话补助',
  '临时补助',
  '其他',
]

/**
 * A name without a column adds nothing, while 其他一 adds two, 27 and 44.
 */
export function salaryImportColumnsForFields(fieldNames: Iterable<string>): Set<number> {
  return new Set([...fieldNames].flatMap((name) => SALARY_IMPORT_FIELD_COLUMNS[name] ?? []))
}

/**
 * Without a selection all columns stay. With only 23 selected, columns 0 to 12 and 23 remain, in
 * their original order.
 */
export function keptSalaryImportColumns(
  headers: readonly unknown[],
  includedColumns?: ReadonlySet<number>,
): number[] {
  return [...headers.keys()].filter(
    (column) => !includedColumns || column < IDENTITY_COLUMN_COUNT || includedColumns.has(column),
  )
}

/**
 * Without a unit name the sheet 单位 is still there but empty.
 */
export function buildSalaryImportLookupSheets(unitName: string): ImportWorkbookSheet[] {
  return [
    lookupSheet('单位', unitName ? [unitName] : []),
    buildSalaryCategoryLookupSheet(),
    lookupSheet('工资批次', ['工资', '数币']),
    ...['备注二', '备注三', '备注一'].map((name) => lookupSheet(name, REMARKS)),
  ]
}

export function lookupSheet(name: string, values: readonly string[]): ImportWorkbookSheet {
  return { name, aoa: values.map((value) => [value]) }
}

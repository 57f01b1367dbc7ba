import { parseNumberLoose, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import type { SalaryWorkbookPerson } from '../sources/sources.ts'
import { buildSalaryCategoryLookupSheet } from './backpay.ts'
import type { ImportWorkbookSheet, ReportCell, ReportRow } from './report.ts'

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

/** A row of 在职工资 that lends unit, category, month, batch and department to an import. */
export interface SalaryImportTemplate {
  headers: string[]
  values: ReportCell[]
}

/** The salary import of these people: their sheet, then the lookup sheets. */
export function buildSalaryImportSheets(
  { headers, values }: SalaryImportTemplate,
  people: readonly Pick<SalaryWorkbookPerson, 'name' | 'idCard' | 'values'>[],
  includedFields?: Iterable<string>,
): ImportWorkbookSheet[] {
  const columns = keptSalaryImportColumns(
    headers,
    includedFields && salaryImportColumnsForFields(includedFields),
  )
  const rows = people.map(({ name, idCard, values: amounts }, index) => {
    const identity = values.slice(0, IDENTITY_COLUMN_COUNT - 1).toSpliced(6, 2, name, idCard)
    return withAmounts([...identity, amounts.序号 || index + 1], amounts)
  })
  const aoa = [headers, ...rows].map((row) => columns.map((column) => row[column] ?? ''))
  return [
    { name: toTrimmedText(values[2]) || '002', aoa },
    ...buildSalaryImportLookupSheets(values),
  ]
}

export function salaryImportColumnsForFields(fieldNames: Iterable<string>): Set<number> {
  return new Set([...fieldNames].flatMap((name) => SALARY_IMPORT_FIELD_COLUMNS[name] ?? []))
}

export function keptSalaryImportColumns(
  headers: readonly unknown[],
  includedColumns?: ReadonlySet<number>,
): number[] {
  return [...headers.keys()].filter(
    (column) => !includedColumns || column < IDENTITY_COLUMN_COUNT || includedColumns.has(column),
  )
}

export function buildSalaryImportLookupSheets(
  templateValues: readonly ReportCell[],
): ImportWorkbookSheet[] {
  const unitName = toTrimmedText(templateValues[1])
  return [
    lookupSheet('单位', unitName ? [unitName] : []),
    buildSalaryCategoryLookupSheet(),
    lookupSheet('工资批次', ['工资', '数币']),
    ...['备注二', '备注三', '备注一'].map((name) => lookupSheet(name, REMARKS)),
  ]
}

function withAmounts(identity: ReportRow, amounts: Record<string, number>): ReportRow {
  const row = [...identity]
  for (const [field, [column]] of Object.entries(SALARY_IMPORT_FIELD_COLUMNS))
    row[column] = parseNumberLoose(amounts[field])
  const [townshipColumn, remarkColumn] = SALARY_IMPORT_FIELD_COLUMNS.其他一
  row[townshipColumn] =
    sumMoney([amounts.乡镇补贴, amounts.边远补贴].map(parseNumberLoose)) || row[townshipColumn]
  if (Number(row[townshipColumn]) > 0) row[remarkColumn] = '乡镇补贴'
  return row
}

export function lookupSheet(name: string, values: readonly string[]): ImportWorkbookSheet {
  return { name, aoa: values.map((value) => [value]) }
}

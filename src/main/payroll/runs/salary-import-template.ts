/*
 * Builds the headers and one sample row of values for the salary import out of 在职工资. Headers
 * follow the worksheet's field definitions, while values follow its local columns, read from one
 * of the 200 rows with the highest ids. The database is only read, and with no rows at all the
 * loading throws instead of returning an empty template.
 */
import { columnLetters, type ReportCell } from '../../../shared/payroll/outputs/report.ts'
import {
  SALARY_IMPORT_COLUMN_COUNT,
  type SalaryImportTemplate,
} from '../../../shared/payroll/outputs/salary-import.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  findWorksheetColumn,
  getWorksheetLocalColumns,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'

/** The fields of 在职工资 as the portal calls them, filled up with column letters. */
export function salaryImportHeaders(): string[] {
  const headers = getWorksheetByName('在职工资').fields.map(
    ({ importSource, name }) => importSource || name,
  )
  // Cutting off as many letters as there are fields keeps every remaining letter at its own column
  // position.
  return [...headers, ...columnLetters(SALARY_IMPORT_COLUMN_COUNT).slice(headers.length)]
}

/** A recent row, of batch 001 if there is one. */
export function loadSalaryImportTemplateRow(): SalaryImportTemplate {
  const worksheet = getWorksheetByName('在职工资')
  const rows = getDatabaseSync().all(`
    SELECT *
    FROM ${tableNameOf(worksheet)}
    ORDER BY id DESC
    LIMIT 200`)
  const batch = findWorksheetColumn(worksheet, '工资批次编码')
  // Without a batch column no row matches, so the newest row is taken.
  const template =
    rows.find((row) => batch && toTrimmedText(row[batch.columnName]) === '001') ?? rows[0]
  if (!template) throw new Error('在职工资没有可作为工资导入模板的行，请先导入在职工资数据')
  return {
    headers: salaryImportHeaders(),
    values: getWorksheetLocalColumns(worksheet).map(({ columnName }) =>
      cellOf(template[columnName]),
    ),
  }
}

function cellOf(value: unknown): ReportCell {
  if (typeof value !== 'number') return toTrimmedText(value)
  // NaN and the infinities become an empty cell.
  return Number.isFinite(value) ? value : ''
}

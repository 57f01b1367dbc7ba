import { columnLetters } from '../../../shared/payroll/outputs/report.ts'
import { SALARY_IMPORT_COLUMN_COUNT } from '../../../shared/payroll/outputs/salary-import.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'

/** The fields of 在职工资 as the portal calls them, filled up with column letters. */
export function salaryImportHeaders(): string[] {
  const headers = getWorksheetByName('在职工资').fields.map(
    ({ importSource, name }) => importSource || name,
  )
  return [...headers, ...columnLetters(SALARY_IMPORT_COLUMN_COUNT).slice(headers.length)]
}

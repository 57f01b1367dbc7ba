import type { Connection } from '../../src/main/app/database/index.ts'
import { saveAutomaticMonthCloseHistory } from '../../src/main/payroll/history/index.ts'
import type { Period } from '../../src/shared/periods.ts'
import { inventSchool, type School, storeSchool } from './school.ts'
import { workbookBytes } from './workbooks.ts'

/** Seals the school's months as their closes would; the salary tables then hold the last one. */
export function storeSealedMonths(db: Connection, size: number, periods: readonly Period[]) {
  for (const period of periods) {
    storeSchool(db, inventSchool(size, period))
    saveAutomaticMonthCloseHistory(db, period)
  }
}

/** One salary table of the school as the portal exports it. */
export function salaryExportBytes(school: School, table: string): Buffer {
  const rows = school.rows[table]
  const headers = [...new Set(rows.flatMap(Object.keys))]
  const cells = rows.map((row) => headers.map((header) => (row[header] ?? '') as string | number))
  return workbookBytes({ [table]: [headers, ...cells] })
}

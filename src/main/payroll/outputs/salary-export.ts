/*
 * Builds the month's printed salary sheets, sets column widths from their headers and saves them
 * as one workbook named after unit and month.
 */
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { getDatabase } from '../../app/database/index.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { buildWorkbook, saveWorkbook } from '../../workbooks/index.ts'
import { buildMonthlySalaryPrintSheets } from '../printing/index.ts'

/** The month's salary tables as they are printed, in one workbook. */
export async function exportSalaryTablesWorkbook(period: Period) {
  const db = await getDatabase()
  const sheets = buildMonthlySalaryPrintSheets(db, period)
  // Signs that a file name cannot hold become underscores, and 40 characters are kept. If nothing
  // is left, the file name falls back to 工资表.
  const unit = readUnitSettings(db)
    .unitFullName.replace(/[<>:"/\\|?*\p{Cc}]/gu, '_')
    .trim()
    .slice(0, 40)
  const bytes = await buildWorkbook(
    sheets.map(({ name, rows, merges }) => {
      // The headers are in the second row. Four characters give 10, two would give 6 and are
      // raised to 8.
      const widths = rows[1].map((header) => Math.max(8, 2 * String(header).length + 2))
      return { name, rows, merges, widths }
    }),
  )
  const filePath = dataOutputFilePath(`工资表_${unit || '工资表'}_${payrollPeriodKey(period)}.xlsx`)
  saveWorkbook(filePath, bytes)
  return { filePath, sheetNames: sheets.map(({ name }) => name) }
}

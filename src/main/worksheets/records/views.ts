/*
 * Turns the name of a view into an SQL condition on the worksheet's rows. Payroll batches and the
 * township raise are handled here, other worksheets and views by `personnelViewFilterSql`. The
 * conditions built here bind no parameters, so callers can join them to a search that binds its
 * own text.
 */
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { quoteIdentifier } from '../../app/database/index.ts'
import { findWorksheetByName, personnelViewFilterSql, tableNameOf } from '../definitions/index.ts'

const PAY_BATCH_CODES = new Map([
  ['工资(001)', '001'],
  ['数币(002)', '002'],
])

/** The condition behind a view; empty when the view shows every row. */
export function worksheetViewFilterSql(worksheet: WorksheetDefinition, viewName: string): string {
  if (worksheet.name === '在职工资') return payBatchFilterSql(worksheet, viewName)
  if (worksheet.name === '乡镇补贴' && viewName === '当年应调整')
    return townshipAdjustmentFilterSql(worksheet)
  return personnelViewFilterSql(worksheet, viewName)
}

function payBatchFilterSql(worksheet: WorksheetDefinition, viewName: string): string {
  const column = findWorksheetColumn(worksheet, '工资批次编码')
  // The code written into the SQL comes from the map, never from the view name; an unknown name
  // finds nothing and filters nothing.
  const batchCode = PAY_BATCH_CODES.get(viewName)
  return column && batchCode ? `${quoteIdentifier(column.columnName)} = '${batchCode}'` : ''
}

/** Whoever reached a number of township years at which the allowance rises. */
function townshipAdjustmentFilterSql(worksheet: WorksheetDefinition): string {
  const rates = findWorksheetByName('乡镇工作年限对照')
  const rateYears = rates && findWorksheetColumn(rates, '乡镇工作年限')
  const years = findWorksheetColumn(worksheet, '乡镇工作年限')
  if (!rateYears || !years) return ''
  // The casts let a text '5' equal a number 5. With steps 1, 5 and 10 the view shows those at 5 or
  // 10.
  const risesAt = `CAST(${quoteIdentifier(rateYears.columnName)} AS REAL)`
  return `CAST(${quoteIdentifier(years.columnName)} AS REAL) IN (
    SELECT ${risesAt}
    FROM ${tableNameOf(rates)}
    WHERE ${risesAt} > 1)`
}

import type { TemporaryRowIssue } from '../../../shared/temp-payroll/checks.ts'
import { normalizeHeaderText } from '../../../shared/text.ts'
import { readWorkbookForParsing, sheetToRowArrays } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { detectTemporaryPayrollHeaderMonth, findLayout, readHeading } from './header.ts'
import { SheetLine, type TemporarySheetRow } from './sheet-row.ts'

export type TemporaryPayrollSheetParse = ReturnType<typeof parseTemporaryPayrollSheetRows>

/** A fault of the whole sheet fails the read; faults of rows are collected as issues. */
export async function readTemporaryPayrollWorkbook(
  path: string,
): Promise<TemporaryPayrollSheetParse> {
  const { sheets } = await readWorkbookForParsing(path)
  const sheet =
    sheets.find(({ name }) => normalizeHeaderText(name).includes('临时人员工资')) ?? sheets[0]
  if (!sheet) throw new Error('临时人员工资表没有可读取的工作表')
  return parseTemporaryPayrollSheetRows(sheet)
}

function parseTemporaryPayrollSheetRows(sheet: WorkbookSheet) {
  const grid = sheetToRowArrays(sheet)
  const layout = findLayout(grid)
  const rows: TemporarySheetRow[] = []
  const issues: TemporaryRowIssue[] = []
  const warnings: string[] = []
  const months = new Set<string>()
  let skippedBlankRows = 0
  for (let row = layout.headerRow + 1; row < grid.length; row++) {
    const line = new SheetLine(sheet, grid, layout, row)
    const kind = line.kind()
    if (kind === 'blank') skippedBlankRows += 1
    if (kind === 'nameless')
      line.report(
        'missing-identity',
        '这一行没有姓名却有金额，已跳过；如果是数据行请补上姓名，如果是合计行请放在数据区之外',
      )
    if (kind === 'person') {
      months.add(line.month())
      rows.push(line.readPerson())
    }
    issues.push(...line.issues)
    warnings.push(...line.warnings)
  }
  const above = grid.slice(0, layout.headerRow)
  return {
    period: theOneMonth([...months], detectTemporaryPayrollHeaderMonth(sheet, above)),
    compactNetBasis: layout.compactNetBasis,
    ...readHeading(above),
    rows,
    skippedBlankRows,
    issues,
    warnings,
  }
}

function theOneMonth([rowMonth, ...others]: string[], headerMonth: string) {
  if (others.length) throw new Error('同一份校聘工资表包含多个所属月份，请按月分别导入')
  if (rowMonth && headerMonth && rowMonth !== headerMonth)
    throw new Error('表头所属月份与人员行月份不一致')
  return rowMonth || headerMonth
}

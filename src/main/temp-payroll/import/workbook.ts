/*
 * Reads a workbook into sheets, and one sheet into payroll rows together with what is wrong with
 * them. Opening a sheet finds the layout, wraps each row below the header in a line object and
 * reads the heading from the rows above it. Parsing then lets these lines read themselves and
 * gathers the issues and warnings they have stored. The two steps are separate, so a sheet can be
 * opened and examined without reading its people.
 */
import type { TemporaryRowIssue } from '../../../shared/temp-payroll/checks.ts'
import { readWorkbookForParsing, sheetToRowArrays } from '../../payroll/sources/index.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { readHeading, type StatedMonth } from './heading.ts'
import { findLayout } from './layout.ts'
import { findMergedPay } from './merged-pay.ts'
import { SheetLine } from './sheet-row.ts'
import { compareWithTotals } from './total-row.ts'

export type TemporaryPayrollSheet = ReturnType<typeof openTemporaryPayrollSheet>
export type TemporaryPayrollSheetParse = ReturnType<typeof parseTemporaryPayrollSheet>

export async function readTemporaryPayrollWorkbook(path: string): Promise<WorkbookSheet[]> {
  const { sheets } = await readWorkbookForParsing(path)
  if (!sheets.length) throw new Error('临时人员工资表没有可读取的工作表')
  return sheets
}

/** Fails unless the sheet has the columns of a payroll. */
export function openTemporaryPayrollSheet(sheet: WorkbookSheet) {
  const grid = sheetToRowArrays(sheet)
  const layout = findLayout(sheet, grid)
  // The slice restarts its index at 0, so the offset restores the row of the grid: with a header
  // ending at row 2, the first line gets row 3, which messages show as 4.
  const lines = grid
    .slice(layout.lastRow + 1)
    .map((_, index) => new SheetLine(sheet, grid, layout, layout.lastRow + 1 + index))
  return {
    sheet,
    layout,
    lines,
    heading: readHeading(sheet, grid.slice(0, layout.firstRow)),
  }
}

/** A fault of the whole sheet fails the read; faults of rows are collected as issues. */
export function parseTemporaryPayrollSheet(sheet: WorkbookSheet) {
  const { layout, lines, heading } = openTemporaryPayrollSheet(sheet)
  const people = lines.filter((line) => line.kind === 'person')
  // Reading a person also fills that line's issues and warnings, so it has to come before both are
  // collected below.
  const rows = people.map((line) => line.readPerson())
  for (const line of lines)
    if (line.kind === 'nameless')
      line.report(
        'missing-identity',
        '这一行没有姓名却有金额，已跳过；如果是数据行请补上姓名，如果是合计行请放在数据区之外',
      )
  for (const { line, label } of findMergedPay(sheet, layout, people))
    line.report(
      'merged-amount',
      `${label} 与下面的人合并成一格，无法确定各人的金额；请取消合并，逐人填写`,
    )
  const issues: TemporaryRowIssue[] = lines.flatMap((line) => line.issues)
  // The month set after the spread replaces the heading's own, once it has been checked against
  // the people.
  return {
    sheetName: sheet.name,
    ...heading,
    statedMonth: theOneMonth(people, heading.statedMonth),
    compactNetBasis: layout.compactNetBasis,
    rows,
    skippedBlankRows: lines.filter(
      ({ kind, name }) => kind === 'nobody' || (kind === 'total' && !name),
    ).length,
    issues,
    warnings: lines.flatMap((line) => line.warnings),
    statedNetPayName: layout.statedNetPay?.name ?? '',
    totalsDifference: compareWithTotals(layout, lines),
  }
}

/**
 * People's rows win over the heading, which counts only where the sheet has no month column.
 * Undefined means that neither gives a month.
 */
function theOneMonth(people: readonly SheetLine[], ofHeading?: StatedMonth) {
  const months = Map.groupBy(people, (line) => line.month())
  // Each group is represented by its first person, so a sheet with 202609 and 202610 is refused
  // with one row named for each.
  const [ofRows, other] = [...months].map(([period, [{ row }]]) => ({
    period,
    place: `第 ${row + 1} 行的“月份”`,
  }))
  if (other)
    throw new Error(
      `同一份校聘工资表包含多个所属月份，请按月分别导入：${placesText(ofRows, other)}`,
    )
  if (!ofRows?.period) return ofHeading
  if (ofHeading && ofRows.period !== ofHeading.period)
    throw new Error(
      `表头所属月份与人员行月份不一致：${placesText(ofHeading, ofRows)}。请改成同一个月后重新导入`,
    )
  return ofRows
}

function placesText(...months: StatedMonth[]): string {
  return months.map(({ period, place }) => `${place}是 ${period}`).join('，')
}

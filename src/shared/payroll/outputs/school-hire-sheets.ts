import { findReportSheet, type ReportRow, type ReportSheet } from './report.ts'

/** The sheets 报销凭证 and 凭证 of a month's school-hired payroll. */
export interface SchoolHireVoucherSheets {
  reimbursement: ReportSheet
  accounting: ReportSheet
}

export const SCHOOL_HIRE_VOUCHER_NUMBER = '2'

/** The vouchers of both payrolls as they are shown, printed and exported together. */
export function mergeSchoolHireIntoRegularSheets(
  sheets: readonly ReportSheet[],
  bundle?: SchoolHireVoucherSheets | null,
): ReportSheet[] {
  const merged = sheets.map((sheet) => structuredClone(sheet))
  if (!bundle) return merged
  assertVoucherNumberIsFree(findReportSheet({ sheets: merged }, '凭证'))
  for (const added of [bundle.reimbursement, bundle.accounting]) {
    const index = merged.findIndex(({ name }) => name === added.name)
    if (index < 0) merged.push(structuredClone(added))
    else merged[index] = mergeSheet(merged[index], added)
  }
  return merged
}

/** Older reports gave the insurance voucher the number that is now the school-hired one's. */
function assertVoucherNumberIsFree(sheet: ReportSheet | undefined) {
  if (!sheet) return
  const column = sheet.columns.indexOf('凭证号')
  if (column < 0 || sheet.rows.some((row) => String(row[column]) === SCHOOL_HIRE_VOUCHER_NUMBER))
    throw new Error('在职报表中的五险一金仍为旧编号，请重新生成后合并；原文件保留')
}

function mergeSheet(regular: ReportSheet, added: ReportSheet): ReportSheet {
  const columns = [
    ...regular.columns,
    ...added.columns.filter((name) => !regular.columns.includes(name)),
  ]
  const rows = [regular, added].flatMap((sheet) =>
    sheet.rows.map((row) => columns.map((name) => row[sheet.columns.indexOf(name)] ?? '')),
  )
  const rankOf = (row: ReportRow) =>
    regular.name === '凭证'
      ? Number(row[columns.indexOf('凭证号')])
      : itemRank(String(row[columns.indexOf('项目')]))
  return { ...regular, columns, rows: rows.sort((a, b) => rankOf(a) - rankOf(b)) }
}

function itemRank(item: string) {
  if (item.includes('校聘')) return 1
  return item.includes('五险') ? 2 : 0
}

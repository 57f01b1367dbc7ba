/** How many pages are filed behind each reimbursement voucher. */

import type { PrintPageSummary } from '../../print/jobs.ts'
import { findReportSheet, type ReportSheet, type VoucherPageCounts } from './report.ts'

export const INSURANCE_ATTACHMENT_PAGES = 7

const COLUMN = '附件页数'
const RETIREES_PER_PAGE = 20

export function voucherPageCountsOf(
  items: PrintPageSummary['items'],
  retiredHousingPages: number,
): VoucherPageCounts {
  // A label without any item adds 0 pages.
  const pagesOf = (...labels: string[]) =>
    items.filter(({ label }) => labels.includes(label)).reduce((sum, { pages }) => sum + pages, 0)
  // The same papers go by different names depending on the source, so both sets of labels are
  // added up.
  const salaryWorkbookPages = pagesOf('工资表', '在职工资', '退休工资')
  const survivorWorkbookPages = pagesOf('遗补', '其他工资')
  return {
    insuranceAttachmentPages: INSURANCE_ATTACHMENT_PAGES,
    salaryWorkbookPages,
    survivorWorkbookPages,
    retiredHousingPages,
    salaryAttachmentPages: salaryWorkbookPages + survivorWorkbookPages + retiredHousingPages,
  }
}

/** Title, header and total are three of the rows. */
export function estimateRetiredHousingPages({ rows }: ReportSheet): number {
  // 43 rows leave 40 people and give 2 pages, 44 rows give 3. A sheet without people still counts
  // as one page.
  return Math.max(1, Math.ceil((rows.length - 3) / RETIREES_PER_PAGE))
}

export function reportHasAttachmentPageColumn(sheets: ReportSheet[]): boolean {
  return findReportSheet({ sheets }, '报销凭证')?.columns.includes(COLUMN) ?? false
}

/** The sheets with the counts in 报销凭证; the given ones stay as they are. */
export function writeVoucherAttachmentPages(
  sheets: readonly ReportSheet[],
  { salaryAttachmentPages, insuranceAttachmentPages }: VoucherPageCounts,
): ReportSheet[] {
  return sheets.map((sheet) => {
    if (sheet.name !== '报销凭证') return sheet
    // An existing column is filled again and not added twice, so writing the counts repeatedly is
    // harmless.
    const columns = sheet.columns.includes(COLUMN) ? sheet.columns : [...sheet.columns, COLUMN]
    const rows = sheet.rows.map((row) => {
      // The first cell decides: a row that mentions 工资 gets the salary pages, and every other row
      // gets the insurance pages.
      const isSalary = String(row[0]).includes('工资')
      const pages = isSalary ? salaryAttachmentPages : insuranceAttachmentPages
      // Cells missing from a short row become empty text, so every row is as long as the header.
      return columns.map((column, index) => (column === COLUMN ? pages : (row[index] ?? '')))
    })
    return { ...sheet, columns, rows }
  })
}

/*
 * Counts the pages of the salary workbook and of the retired housing sheet, which together give a
 * voucher's attachment page counts. Both counts run side by side, and each catches its own errors,
 * so a failure in one leaves the other's result intact. The occasion only selects the wording of
 * the logged warning.
 */
import {
  estimateRetiredHousingPages,
  voucherPageCountsOf,
} from '../../../shared/payroll/outputs/attachment-pages.ts'
import type { ReportSheet, VoucherPageCounts } from '../../../shared/payroll/outputs/report.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { resolveReportPrintProfile } from '../../../shared/print/settings.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { readPrintSettings } from '../../print/index.ts'
import {
  countSheetPrintPages,
  getCachedSalaryPrintPageSummary,
  readSalaryPrintLayout,
} from '../printing/index.ts'

/** What the log is told of a count that failed. */
const FAILURES = {
  generation: {
    salary: '生成报表时统计工资表页数失败：',
    retired: '按实际渲染统计退休房补页数失败，退回行数估算：',
  },
  view: {
    salary: '历史报表补写工资表页数失败：',
    retired: '历史报表按实际渲染统计退休房补页数失败，退回行数估算：',
  },
}

/** Counts the pages as the report printer would print them. It never fails. */
export async function countVoucherAttachmentPages(
  salary: PrintJobRequest,
  sheets: readonly ReportSheet[],
  occasion: keyof typeof FAILURES,
): Promise<VoucherPageCounts> {
  const [items, retiredHousingPages] = await Promise.all([
    countSalaryWorkbookPages(salary, FAILURES[occasion].salary),
    countRetiredHousingPages(sheets, FAILURES[occasion].retired),
  ])
  return voucherPageCountsOf(items, retiredHousingPages)
}

async function countSalaryWorkbookPages(salary: PrintJobRequest, failure: string) {
  // Without a workbook or an integrated period there is nothing to print, and an empty list is the
  // regular answer. A failure below gives the same list, but with a warning.
  if (!salary.salaryWorkbookPath && !salary.integratedPeriod) return []
  try {
    const layout = readSalaryPrintLayout(getDatabaseSync())
    // Fields of the request win over the stored layout.
    return (await getCachedSalaryPrintPageSummary({ ...layout, ...salary })).items
  } catch (error) {
    console.warn(failure, error)
    return []
  }
}

async function countRetiredHousingPages(sheets: readonly ReportSheet[], failure: string) {
  const sheet = sheets.find(({ name }) => name === '退休房补' || name === '退休工资')
  if (!sheet?.rows.length) return 0
  try {
    const settings = readPrintSettings(getDatabaseSync())
    const paper = settings.salaryPaper
    // The await is needed: without it a rejected count would pass the catch by and skip the
    // estimate from the rows. The sheet is counted under one name, whichever of the two it was
    // found by.
    return await countSheetPrintPages({ ...sheet, name: '退休房补' }, paper, {
      'retired-housing': resolveReportPrintProfile(settings, 'retired-housing', paper),
    })
  } catch (error) {
    console.warn(failure, error)
    return estimateRetiredHousingPages(sheet)
  }
}

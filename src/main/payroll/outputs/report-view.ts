/** A stored run, shown again. */

import { existsSync } from 'node:fs'
import { columnLetter } from '../../../shared/columns.ts'
import { parseNumberOrKeepText } from '../../../shared/money.ts'
import {
  reportHasAttachmentPageColumn,
  writeVoucherAttachmentPages,
} from '../../../shared/payroll/outputs/attachment-pages.ts'
import type {
  PayrollReportSnapshot,
  ReportCell,
  ReportSheet,
} from '../../../shared/payroll/outputs/report.ts'
import { runPrintSources } from '../../../shared/payroll/runs/archive-names.ts'
import {
  outputPathsOf,
  RUN_OUTPUT_FILES,
  type RunOutputFileKind,
} from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { readExternalWorkbook } from '../../workbooks/index.ts'
import { getMonthlyPayrollRunById } from '../runs/index.ts'
import { countVoucherAttachmentPages } from './page-counts.ts'

/**
 * The order here is the order in which restored sheets are shown.
 */
const SHOWN_FILES: RunOutputFileKind[] = [
  'voucher',
  'insurance',
  'salary',
  'backpay',
  'retiredSalary',
  'retiredBackpay',
]

/**
 * Prefers the stored snapshot, then whatever can be read from the exported files. Null means that
 * the run does not exist or that neither source gave a sheet.
 */
export async function getMonthlyPayrollRunReport(
  id: number,
): Promise<PayrollReportSnapshot | null> {
  const run = getMonthlyPayrollRunById(id)
  if (!run) return null
  if (run.reportSnapshot?.sheets) return withVoucherAttachmentPages(run, run.reportSnapshot)
  const sheets = await readRunSheetsFromExportedFiles(run)
  const message = '该历史记录没有完整报表快照，已从已导出的文件恢复可查看表格'
  return sheets.length ? { ok: true, message, ...outputPathsOf(run), sheets } : null
}

/**
 * Runs of earlier versions have no page counts. They are only shown: a stored one would travel, and a
 * mere look would stand against what the other PC does with the run.
 */
async function withVoucherAttachmentPages(run: MonthlyPayrollRun, stored: PayrollReportSnapshot) {
  // Only the run knows of a file that was made again since, perhaps with another deduction in it.
  const snapshot = { ...stored, ...outputPathsOf(run) }
  // Both are needed, the counts and the column that shows them. If either is missing, the pages
  // are counted again and written into the sheets that are returned, not into the run.
  if (snapshot.voucherPageCounts && reportHasAttachmentPageColumn(snapshot.sheets)) return snapshot
  const voucherPageCounts = await countVoucherAttachmentPages(salaryOf(run), stored.sheets, 'view')
  const sheets = writeVoucherAttachmentPages(stored.sheets, voucherPageCounts)
  return { ...snapshot, voucherPageCounts, sheets }
}

/**
 * Describes the salary and tax sources of the run as a print request, because that is what the
 * page count works from. The period is set for integrated runs alone; for the others it stays
 * undefined.
 */
function salaryOf(run: MonthlyPayrollRun): PrintJobRequest {
  const { year, month, sourceSalaryPath, sourceTaxPath } = run
  return {
    integratedPeriod: run.dataSourceMode === 'integrated' ? { year, month } : undefined,
    ...runPrintSources(run, sourceSalaryPath ?? undefined, sourceTaxPath ?? undefined),
  }
}

/**
 * Each file is tried by itself: one that is absent is passed over, and one that cannot be read
 * leaves a warning while the others are still shown.
 */
async function readRunSheetsFromExportedFiles(run: MonthlyPayrollRun) {
  const sheets: ReportSheet[] = []
  for (const kind of SHOWN_FILES) {
    const { member, label } = RUN_OUTPUT_FILES[kind]
    const file = run[member]
    if (!file || !existsSync(file)) continue
    try {
      sheets.push(...(await readExportedWorkbookSheets(file, label)))
    } catch (error) {
      console.warn(`读取已导出的文件失败：${file}`, error)
    }
  }
  return sheets
}

/**
 * Takes the first row of each worksheet as its header and drops worksheets without rows. The first
 * worksheet is shown under the label of its file kind, later ones under their own names.
 */
async function readExportedWorkbookSheets(file: string, label: string): Promise<ReportSheet[]> {
  const { sheets } = await readExternalWorkbook(file)
  return sheets.flatMap(({ name, rows: [header, ...rows], values }, index) => {
    if (!header) return []
    // A row may be longer than the header. With three headers and a row of five cells there are
    // five columns, the last two named by column letter, so no cell is cut off.
    const width = rows.reduce((widest, { length }) => Math.max(widest, length), header.length)
    const columns = Array.from(
      { length: width },
      (_, column) => toTrimmedText(header[column]) || columnLetter(column),
    )
    // `rows` has lost its header but `values` still has it, hence the `row + 1`; without it every
    // number would come from the row above.
    return {
      name: index ? name : label,
      columns,
      rows: rows.map((texts, row) =>
        columns.map((_, column) => cellOf(texts[column], values[row + 1]?.[column])),
      ),
    }
  })
}

/** As a number an identity number would get other digits, and a code such as 001 lose its zeros. */
function cellOf(shown: string | null, value: unknown): ReportCell {
  // The text decides whether a cell may become a number: 001 and an 18-digit number stay text,
  // while 0.5 passes because no digit follows its zero directly. For a cell that passes, a numeric
  // value goes before the shown text, which may be rounded.
  const text = toTrimmedText(shown)
  if (/^0\d/.test(text) || text.replace(/\D/g, '').length > 15) return text
  return parseNumberOrKeepText(typeof value === 'number' ? value : text)
}

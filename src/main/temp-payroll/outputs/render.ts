/** A saved version on screen, as a file and on paper. */

import { A4_PAGE_SIZE } from '../../../shared/print/printers.ts'
import type {
  TemporaryDocument,
  TemporaryPayrollOutputRequest,
  TemporaryReportPreview,
} from '../../../shared/temp-payroll/outputs.ts'
import {
  flattenSheet,
  type TemporaryReportSheet,
  toPrintSheet,
  withTitleEnding,
} from '../../../shared/temp-payroll/report-sheet.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { runBriefly, runExclusiveOperation } from '../../app/requests/index.ts'
import { assertPrintFontInstalled, withPrintWindow } from '../../print/index.ts'
import { buildWorkbook } from '../../workbooks/index.ts'
import { versionLabel } from './html.ts'
import {
  describeTemporaryOutputResult,
  type LoadedOutput,
  loadTemporaryPayrollOutput,
  parseTemporaryPayrollOutputOptions,
} from './load.ts'
import { outputNameEnding, saveTemporaryPayrollOutputRecord, withNewFiles } from './record.ts'

type Request = TemporaryPayrollOutputRequest

/**
 * Opens the file name of an export. The Record type demands an entry for each document kind, so a
 * new kind doesn't compile until it has a word.
 */
const FILE_WORDS: Record<TemporaryDocument, string> = {
  ledger: '校聘工资台账',
  'salary-sheet': '校聘工资表',
  'salary-voucher': '校聘工资报销凭证',
  'salary-package': '校聘工资报账',
}

/**
 * With a layout, the markup comes from the same print window that makes the PDF and the printout,
 * so the screen shows the pages as they were broken there. Without one, the report's own unpaged
 * markup is enough. A preview saves no output record; it only passes on the id that loading found.
 */
export async function previewTemporaryPayrollReport(
  given: Request,
): Promise<TemporaryReportPreview> {
  // Only the loading runs inside runBriefly; paging in the window happens after it.
  const loaded = await runBriefly(() => load(given))
  const { request, report, existingOutputId } = loaded
  const html = request.layout
    ? await withTemporaryPayrollPrintWindow(loaded, (_, pages) => pages?.html)
    : report.html
  // The window may come back without pages, and an empty string is refused as well.
  if (!html) throw new Error('临时工资分页结果缺失')
  const printSheet =
    request.document === 'salary-sheet' ? toPrintSheet(report.sheets[0]) : undefined
  return { ...describeTemporaryOutputResult(loaded, existingOutputId), html, printSheet }
}

export function exportTemporaryPayrollReportExcel(given: Request) {
  return runExclusiveOperation('导出临时工资 Excel', async () => {
    // Excel is the one output that sets includesEmployer; the others load with false.
    const loaded = await load(given, true)
    // Counts the rows of the loaded snapshot, not those of a single sheet, so every sheet of the
    // workbook gets the same ending.
    const ending = ` · ${versionLabel(loaded.historical)} · 全月 ${loaded.snapshot.rows.length} 行`
    const sheets = loaded.report.sheets.map((sheet) => withTitleEnding(sheet, ending))
    return writeTemporaryPayrollOutputFile(
      loaded,
      'excel',
      await buildReportWorkbook(sheets, 9, 22),
    )
  })
}

export function exportTemporaryPayrollReportPdf(given: Request) {
  return runExclusiveOperation('导出临时工资 PDF', async () => {
    const loaded = await load(given)
    const pdf = await withTemporaryPayrollPrintWindow(loaded, (page) => page.renderPdf())
    return writeTemporaryPayrollOutputFile(loaded, 'pdf', pdf)
  })
}

export function printTemporaryPayrollReport(given: Request) {
  return runExclusiveOperation('打印临时工资', async () => {
    const loaded = await load(given)
    // Taken from the parsed request rather than from what the caller gave.
    const { printerName, paper } = loaded.request
    // Anything but 'small' is turned to landscape, while the page size stays A4 either way.
    const outcome = await withTemporaryPayrollPrintWindow(loaded, (page) =>
      page.print({ printerName, landscape: paper !== 'small', pageSize: A4_PAGE_SIZE }),
    )
    // Must come before the record is saved, or a failed print would be recorded as an output.
    if (outcome.status === 'failed') throw new Error(outcome.reason || '临时工资打印失败')
    const cancelled = outcome.status === 'cancelled'
    // A cancelled print returns id 0 and leaves no record.
    return {
      ...describeTemporaryOutputResult(loaded, cancelled ? 0 : await recordPrintout(loaded)),
      cancelled,
    }
  })
}

/** The widths of the columns follow their headers, within the limits. */
export function buildReportWorkbook(
  sheets: readonly TemporaryReportSheet[],
  narrowest: number,
  widest: number,
) {
  // Two units per character plus two, held between the limits. With 9 and 22, a header of 2
  // characters gives 6 and is raised to 9, one of 4 gives 10, and one of 12 gives 26 and is cut to
  // 22.
  const widthOf = (header: unknown) =>
    Math.max(narrowest, Math.min(widest, 2 * String(header).length + 2))
  // The second row of a sheet is read as its header row, so a sheet needs at least two rows.
  return buildWorkbook(
    sheets.map((sheet) => ({
      ...flattenSheet(sheet),
      widths: sheet.rows[1].map(widthOf),
      moneyColumns: sheet.moneyColumns,
    })),
  )
}

async function load(given: Request, includesEmployer = false) {
  const request = parseTemporaryPayrollOutputOptions(given, includesEmployer)
  return loadTemporaryPayrollOutput(await getDatabase(), request)
}

/**
 * The font is checked before a window is opened. A request without layout passes an empty font
 * name to that check.
 */
async function withTemporaryPayrollPrintWindow<Result>(
  { request, report }: LoadedOutput,
  action: Parameters<typeof withPrintWindow<Result>>[2],
): Promise<Result> {
  await assertPrintFontInstalled(request.layout?.fontFamily ?? '')
  return withPrintWindow(report.html, 'temporary-payroll-print', action)
}

function writeTemporaryPayrollOutputFile(
  loaded: LoadedOutput,
  format: 'excel' | 'pdf',
  bytes: Uint8Array,
) {
  const name = `${FILE_WORDS[loaded.request.document]}_${outputNameEnding(loaded)}.${format === 'pdf' ? 'pdf' : 'xlsx'}`
  // The record is saved inside the callback, so that a failed save reaches withNewFiles as a
  // failure of the whole output. The last argument words the error for files that then can't be
  // cleaned up.
  return withNewFiles(
    async (write) => {
      const filePath = write(name, bytes)
      const id = await transact((db) =>
        saveTemporaryPayrollOutputRecord(db, loaded, format, { filePath }),
      )
      return { ...describeTemporaryOutputResult(loaded, id), filePath }
    },
    ([path]) => `临时工资输出失败且文件清理失败，请核实：${path}`,
  )
}

/**
 * The job has already been submitted by now and can't be taken back. The error therefore says to
 * check the paper before printing again, and keeps the database error as its cause.
 */
function recordPrintout(loaded: LoadedOutput) {
  return transact((db) => saveTemporaryPayrollOutputRecord(db, loaded, 'print')).catch((cause) => {
    throw new Error('打印任务已提交，但输出记录保存失败；请先核实打印结果，避免重复打印', { cause })
  })
}

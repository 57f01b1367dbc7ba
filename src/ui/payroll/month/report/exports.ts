/** Hands the report view over as files. */

import { salaryApi } from '../../../bridge.ts'
import { callExclusively, showError, showToast, useDeed } from '../../../kit/index.ts'
import { openPath } from '../../../state/index.ts'
import type { MonthState } from '../month-state.ts'
import type { SchoolHireState } from '../school-hire/school-hire.ts'
import { salarySheetRequest } from '../school-hire/school-hire-outputs.ts'
import { ACCOUNTING_TAB, PAGINATED_REPORT_TABS, VOUCHER_TAB } from './report-sheets.ts'
import type { ReportViewState } from './report-view.ts'

export function useExports(month: MonthState, view: ReportViewState, schoolHire: SchoolHireState) {
  async function exportReportPdf(): Promise<void> {
    if (view.isLocked) return
    // The school hire tab brings its own job. Any other tab exports the salary workbook together
    // with the paginated sheets, whichever of them is on view.
    const job = view.isSchoolHireTab
      ? view.jobOfTab(view.tab)
      : view.salaryJob(PAGINATED_REPORT_TABS)
    if (!job) return showToast('warning', '没有可导出的工资表源文件')
    // Cleared in `finally`, so a failed export does not leave the view marked as exporting.
    view.isExportingPdf = true
    try {
      const exporting = salaryApi.exportSalaryWorkbookPdf({
        ...job,
        extraSheetsBeforeWorkbook: true,
      })
      const { pdfPath } = await month.during('正在导出 PDF…', exporting)
      showToast('success', `工资表 PDF 已导出：${pdfPath}`)
    } catch (error) {
      showError(error, '工资表导出 PDF 失败')
    } finally {
      view.isExportingPdf = false
    }
  }

  const exportReportExcel = useDeed('工资表导出 Excel 失败', async () => {
    const { tab, isLocked } = view
    if (isLocked) return
    // The first two branches catch their own errors to name what failed, so the general message of
    // useDeed is left to the salary tables.
    if (tab === ACCOUNTING_TAB || tab === VOUCHER_TAB)
      await exportVouchers(tab).catch((error) => showError(error, '导出合并凭证失败'))
    else if (view.isSchoolHireTab)
      await exportSchoolHireSheet().catch((error) => showError(error, '校聘工资导出失败'))
    else await exportSalaryTables()
  })

  async function exportVouchers(document: typeof ACCOUNTING_TAB | typeof VOUCHER_TAB) {
    const regularRunId = month.selectedRunId
    // A report without a selected run means that the history is not there yet, and the file would
    // lack the regular vouchers. With no report at all there is nothing to miss, and the id may
    // stay undefined.
    if (month.report && regularRunId === undefined)
      throw new Error('报账记录仍在读取，请刷新历史后再导出，避免遗漏在职凭证')
    if (!schoolHire.areOutputsRead)
      throw new Error('校聘报表仍在读取，请刷新历史后再导出，避免遗漏校聘凭证')
    // Also while its vouchers are still being read: the file must not lack them.
    const { selected, bundleFailure } = schoolHire
    // Decided by the flag of the output and not by loaded vouchers, so a bundle still on its way
    // counts. After a failed bundle the id stays undefined.
    const schoolHireOutputId =
      selected?.hasAccountingVoucher && !bundleFailure ? selected.id : undefined
    const { filePath } = await callExclusively(salaryApi.exportCombinedPayrollReport, {
      regularRunId,
      schoolHireOutputId,
      document,
    })
    showToast('success', `已导出：${filePath}`)
    openExported(filePath)
  }

  async function exportSchoolHireSheet() {
    if (!schoolHire.selected) return
    const request = salarySheetRequest(schoolHire.selected)
    const { filePath } = await callExclusively(salaryApi.exportTemporaryPayrollReportExcel, request)
    showToast('success', `已导出：${filePath}`)
    openExported(filePath)
  }

  async function exportSalaryTables() {
    // Missing both when there is no salary source and when the source has no integrated period;
    // either way nothing is exported.
    const period = view.salarySource?.integratedPeriod
    if (!period) return showToast('warning', '没有可导出的工资表')
    const { filePath, sheetNames } = await salaryApi.exportSalaryExcel(period)
    showToast('success', `工资表 Excel 已导出（${sheetNames.join('、')}）：${filePath}`)
    // Cuts the last separator and the file name, with either kind of slash: out\may\pay.xlsx
    // becomes out\may. So the folder is opened here, where the other exports open the file.
    openExported(filePath.replace(/[\\/][^\\/]*$/, ''))
  }

  async function openSalaryWorkbook(): Promise<void> {
    const path = view.salarySource?.salaryWorkbookPath
    if (path) await openPath(path, '打开工资表失败')
    else showToast('warning', '没有找到本月的工资表源文件')
  }

  return { exportReportPdf, exportReportExcel, openSalaryWorkbook }
}

/** The export has succeeded and its toast names the file, whether or not it opens. */
function openExported(path: string) {
  // Not awaited, and a failure is only logged, so it cannot reach the error handling of the
  // export.
  salaryApi.openLocalPath(path).catch(console.warn)
}

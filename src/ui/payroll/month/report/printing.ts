/** Prints the report view: one tab, or everything of the month. */

import { computed, nextTick, reactive, shallowRef } from 'vue'
import type { ReportRow } from '../../../../shared/payroll/outputs/report.ts'
import type { PrintJobRequest } from '../../../../shared/print/jobs.ts'
import { salaryApi } from '../../../bridge.ts'
import { showError, showToast } from '../../../kit/index.ts'
import { ensurePrintFontReady, parsePrintPageRange, toPageRanges } from '../../../print/index.ts'
import { hasPermission } from '../../../state/index.ts'
import type { MonthState } from '../month-state.ts'
import type { PrintSettingsState } from './print-settings.ts'
import { FIXED_REPORT_TABS, isSalaryTab, VOUCHER_TAB } from './report-sheets.ts'
import type { ReportViewState } from './report-view.ts'
import { VOUCHER_PAPER_MM } from './vouchers.ts'

const NO_REPORT_PRINTER = '请先选择报表打印机'
const NO_VOUCHER_PRINTER = '请先选择报销凭证打印机'

export function usePrinting(
  month: MonthState,
  view: ReportViewState,
  settings: PrintSettingsState,
) {
  /** While set, these vouchers are all that the window shows on paper. */
  const printedVouchers = shallowRef<ReportRow[]>()
  // Filtered from the fixed list, so the printing order holds whatever the order of the tabs on
  // view.
  const fixedTabs = computed(() => FIXED_REPORT_TABS.filter((tab) => view.tabs.includes(tab)))

  /** Why 全部打印 cannot start. */
  const obstacle = computed(() => {
    const hasVouchers = fixedTabs.value.includes(VOUCHER_TAB)
    // A printer is asked for only when something would go to it: a month with nothing but vouchers
    // needs no report printer. When both are missing, the report printer is named first.
    const hasSheets = view.salarySource || fixedTabs.value.some((tab) => tab !== VOUCHER_TAB)
    if (!hasSheets && !hasVouchers) return '没有可打印的报表'
    if (hasSheets && !settings.reportPrinter) return NO_REPORT_PRINTER
    return hasVouchers && !settings.voucherPrinter ? NO_VOUCHER_PRINTER : undefined
  })

  const printStateFingerprint = computed(() => {
    const { voucherLayout, reportPrinter, voucherPrinter } = settings
    // Compared as text, so settings that were read again with equal values do not count as a
    // change.
    return JSON.stringify([view.layoutAndSource, voucherLayout, reportPrinter, voucherPrinter])
  })

  async function printCurrentReport(): Promise<void> {
    // Taken before anything is awaited, so a tab opened later does not change what is printed.
    const { tab, pageRange } = view
    if (tab === VOUCHER_TAB) {
      if (!settings.voucherPrinter) return showToast('warning', NO_VOUCHER_PRINTER)
      return print('已发送到打印机', '打印失败', async () => {
        const assertUnchanged = await watchShown()
        await month.during('正在打印报销凭证…', printVouchers(assertUnchanged, pageRange))
      })
    }
    if (isSalaryTab(tab) && !view.salarySource)
      return showToast('warning', '没有可打印的工资表源文件')
    if (!settings.reportPrinter) return showToast('warning', NO_REPORT_PRINTER)
    const [done, failed] = isSalaryTab(tab)
      ? ['工资表已发送到打印机', '工资表打印失败']
      : ['报表已发送到打印机', '报表打印失败']
    // `print` calls this function before its first wait, so the job is built from the view as it
    // was when the button was pressed.
    return print(done, failed, () =>
      month.during(`正在打印${tab}…`, printSheets(view.jobOfTab(tab), pageRange)),
    )
  }

  /** Always whole: a page range belongs to one view. */
  async function printAllReports(): Promise<void> {
    if (obstacle.value) return showToast('warning', obstacle.value)
    const salarySheets = '工资表'
    // The salary sheets count as one item, however many tabs they fill: with them and three fixed
    // tabs, the progress runs to 4.
    const items = [...(view.salarySource ? [salarySheets] : []), ...fixedTabs.value]
    return print(`已发送 ${items.length} 项到打印机`, '打印失败', async () => {
      const assertUnchanged = await watchShown()
      for (const [index, item] of items.entries()) {
        // Checked again before each item. A change stops the rest, but items already sent stay
        // sent.
        assertUnchanged()
        // Vouchers are printed from the window itself, so their tab must be on view. The sheets go
        // out as jobs and need no switch.
        if (item === VOUCHER_TAB) view.tab = item
        const printing =
          item === VOUCHER_TAB
            ? printVouchers(assertUnchanged)
            : printSheets(item === salarySheets ? view.salaryJob() : view.jobOfTab(item))
        await month.during(
          `正在打印${item}（第 ${index + 1} 项，共 ${items.length} 项）…`,
          printing,
        )
      }
    })
  }

  /** `work` begins with what is on view now: another run may be opened while it waits. */
  async function print(done: string, fallback: string, work: () => Promise<void>) {
    if (view.isLocked) return
    view.isPrinting = true
    try {
      await work()
      showToast('success', done)
    } catch (error) {
      showError(error, fallback)
    } finally {
      view.isPrinting = false
    }
  }

  /** For what is printed piece by piece: answers a check that the window still shows the same. */
  async function watchShown(): Promise<() => void> {
    // Taken before the wait, so that a run opened during it counts as a change. The fingerprint is
    // noted after it, so sources found just then do not.
    const { content } = view
    // Else the next poll may find the month's files elsewhere, when half of it is printed.
    if (hasPermission('payroll.edit')) await month.detectSources().catch(console.warn)
    const noted = printStateFingerprint.value
    return () => {
      if (view.content !== content || printStateFingerprint.value !== noted)
        throw new Error('打印期间月份、报表或排版已变化，请核对后重新打印')
    }
  }

  async function printSheets(job: PrintJobRequest | undefined, pageRange = '') {
    if (!job) throw new Error('没有可打印的工资表源文件')
    const printerName = settings.reportPrinter
    // The total is asked for only when a range was typed, since only then is there something to
    // measure against it.
    const summary = pageRange.trim()
      ? await salaryApi.getSalaryWorkbookPrintPageSummary(job)
      : undefined
    const pageRanges = toPageRanges(parsePrintPageRange(pageRange, summary?.totalPages ?? 0))
    await salaryApi.printSalaryWorkbookHtml({ ...job, printerName, pageRanges })
  }

  async function printVouchers(assertUnchanged: () => void, pageRange = '') {
    // The font comes first, because the pages are measured next and another font could break lines
    // elsewhere. The check follows the two waits, and the rows are read only after it.
    await ensurePrintFontReady(settings.voucherLayout.fontFamily)
    if (!(await view.measureSalaryAttachmentPages()))
      throw new Error('附件页数计算期间排版已变化，请重新打印')
    assertUnchanged()
    const rows = view.vouchers
    if (!rows.length) throw new Error('当前视图没有可打印页面')
    // Pages count from 1 and rows from 0: pages 2 and 3 of five vouchers pick rows[1] and rows[2].
    // Without a range all rows are taken.
    printedVouchers.value =
      parsePrintPageRange(pageRange, rows.length)?.map((page) => rows[page - 1]) ?? rows
    try {
      // Vue renders the chosen vouchers only on the next tick; printing sooner would catch the
      // window as it was before.
      await nextTick()
      // The paper size goes over in thousandths of a millimetre, so a width of 210 mm would be
      // passed as 210000.
      await salaryApi.printCurrentView({
        printerName: settings.voucherPrinter,
        scaleFactor: 100,
        pageSize: { width: VOUCHER_PAPER_MM.width * 1000, height: VOUCHER_PAPER_MM.height * 1000 },
      })
    } finally {
      // Also after a failure, or the window would go on showing just these vouchers on paper.
      printedVouchers.value = undefined
    }
  }

  return reactive({ printedVouchers, obstacle, printCurrentReport, printAllReports })
}

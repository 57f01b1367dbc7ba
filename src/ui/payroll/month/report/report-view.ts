/** The open report: its tabs, the preview of the selected one and the count of attached pages. */

import { computed, nextTick, onUnmounted, reactive, ref, watch } from 'vue'
import type { PrintJobRequest } from '../../../../shared/print/jobs.ts'
import { salaryApi } from '../../../bridge.ts'
import { callInBackground, errorMessage, latestOnly, showToast } from '../../../kit/index.ts'
import type { MonthState } from '../month-state.ts'
import type { SchoolHireState } from '../school-hire/school-hire.ts'
import type { PrintSettingsState } from './print-settings.ts'
import {
  ACCOUNTING_TAB,
  buildExtraPrintSheets,
  isSalaryTab,
  normalizeReportSheet,
  PAGINATED_REPORT_TABS,
  RETIRED_HOUSING_TAB,
  reportTabs,
  SCHOOL_HIRE_TAB,
  salarySheetCandidates,
  VOUCHER_TAB,
} from './report-sheets.ts'
import { resolveSalaryPrintSource } from './salary-source.ts'
import { salaryAttachmentPages } from './vouchers.ts'

export type ReportViewState = ReturnType<typeof useReportView>

/** A burst of changes to the layout makes one request. */
const PREVIEW_DELAY_MS = 120

export function useReportView(
  month: MonthState,
  settings: PrintSettingsState,
  schoolHire: SchoolHireState,
) {
  const tab = ref('')
  const pageRange = ref('')
  const showsPaperBorder = ref(false)
  const isPrinting = ref(false)
  const isExportingPdf = ref(false)

  const mode = computed(
    () =>
      month.report?.dataSourceMode ?? month.displayedRun?.dataSourceMode ?? month.dataSourceMode,
  )
  const salarySource = computed(() => mode.value && resolveSalaryPrintSource(mode.value, month))
  const sheets = computed(() => schoolHire.sheets.map(normalizeReportSheet))
  const tabs = computed(() => [
    ...reportTabs(sheets.value, month.report && salarySource.value && mode.value),
    ...(schoolHire.selected ? [SCHOOL_HIRE_TAB] : []),
  ])
  const isSchoolHireTab = computed(() => tab.value === SCHOOL_HIRE_TAB)
  const isPreviewTab = computed(
    () =>
      isSalaryTab(tab.value) || isSchoolHireTab.value || PAGINATED_REPORT_TABS.includes(tab.value),
  )
  const layout = computed(() => ({ paper: settings.paper, printProfiles: settings.printProfiles }))
  /** As text, so that what is only read or worked out again does not count as a change. */
  const content = computed(() => JSON.stringify(sheets.value))
  const layoutAndSource = computed(() => JSON.stringify([layout.value, salarySource.value]))

  watch(
    [() => month.report, tabs],
    ([report], [formerReport]) => {
      if (report !== formerReport || !tabs.value.includes(tab.value))
        tab.value = tabs.value.at(report ? 0 : -1) ?? ''
    },
    { flush: 'sync' },
  )
  watch(tab, () => {
    pageRange.value = ''
  })

  /** All salary sheets, with the named report sheets; nothing without a salary source. */
  function salaryJob(reportSheets: readonly string[] = []): PrintJobRequest | undefined {
    const extraSheets = buildExtraPrintSheets(sheets.value, reportSheets)
    return salarySource.value && { ...salarySource.value, ...layout.value, extraSheets }
  }

  /** The sheet of one tab; nothing for a salary tab without a salary source. */
  function jobOfTab(name: string): PrintJobRequest | undefined {
    if (isSalaryTab(name)) {
      const job = salaryJob()
      return job && { ...job, onlySheetCandidates: salarySheetCandidates(name) }
    }
    const extraSheets =
      name === SCHOOL_HIRE_TAB
        ? [schoolHire.printSheet ?? []].flat()
        : buildExtraPrintSheets(sheets.value, [name])
    if (!extraSheets.length) throw new Error('当前报表没有可打印的内容')
    return { salaryWorkbookPath: '', extraSheetsOnly: true, extraSheets, ...layout.value }
  }

  const preview = reactive({ html: '', error: '', isLoading: false })
  const previews = latestOnly()
  let previewTimer: ReturnType<typeof setTimeout> | undefined

  function loadSalaryPreview(delayMs = 0): void {
    clearTimeout(previewTimer)
    const isLatest = previews.begin()
    Object.assign(preview, { html: '', error: '', isLoading: isPreviewTab.value })
    if (!isPreviewTab.value) return
    previewTimer = setTimeout(async () => {
      const outcome = await readPreview().then(
        (html) => ({ html }),
        (error) => ({
          error: errorMessage(
            error,
            isSchoolHireTab.value ? '读取校聘报表失败' : '打印预览加载失败',
          ),
        }),
      )
      if (isLatest()) Object.assign(preview, outcome, { isLoading: false })
    }, delayMs)
  }

  async function readPreview() {
    if (isSchoolHireTab.value) await schoolHire.loadPrintSheet()
    const job = jobOfTab(tab.value)
    if (!job) throw new Error('没有可预览的工资表源文件')
    return callInBackground(salaryApi.getSalaryWorkbookHtml, job)
  }

  watch([tab, sheets, layoutAndSource, () => schoolHire.selected?.id], () =>
    loadSalaryPreview(PREVIEW_DELAY_MS),
  )

  /** How many printed pages are attached to the salary voucher; absent until measured. */
  const attachmentPages = ref<number>()
  const measurements = latestOnly()

  /** Answers whether the vouchers now show a count that holds for the present layout. */
  async function measureSalaryAttachmentPages(): Promise<boolean> {
    const isLatest = measurements.begin()
    const measured = [content.value, layoutAndSource.value]
    const isValid = () =>
      isLatest() && measured[0] === content.value && measured[1] === layoutAndSource.value
    attachmentPages.value = undefined
    // The school-hired vouchers alone carry their own count.
    if (!month.report) return true
    const job = salaryJob([RETIRED_HOUSING_TAB])
    if (!job) throw new Error('没有可统计附件页数的工资表源文件')
    try {
      const summary = await callInBackground(salaryApi.getSalaryWorkbookPrintPageSummary, job)
      if (isValid()) attachmentPages.value = salaryAttachmentPages(mode.value, summary)
    } catch (error) {
      if (isValid()) throw error
    }
    await nextTick()
    return isValid()
  }

  watch([tab, sheets, layoutAndSource], () => {
    // A print measures for itself.
    if (isPrinting.value) return
    measurements.begin()
    attachmentPages.value = undefined
    if (tab.value !== ACCOUNTING_TAB && tab.value !== VOUCHER_TAB) return
    measureSalaryAttachmentPages().catch((error) =>
      showToast('warning', errorMessage(error, '当前排版的附件页数计算失败，请调整后重试')),
    )
  })

  watch(
    [() => month.sources.salary.path, () => month.dataSourceMode],
    ([salaryWorkbookPath, dataSourceMode]) => {
      if (!salaryWorkbookPath || dataSourceMode !== 'salary-workbook') return
      const files = { salaryWorkbookPath, taxWorkbookPath: month.sources.tax.path }
      // Only a head start: whoever needs the count asks again, and hears of the failure then.
      callInBackground(salaryApi.prewarmMonthlyPayrollPrintSummary, files).catch(() => {})
    },
    { immediate: true },
  )

  onUnmounted(() => clearTimeout(previewTimer))

  return reactive({
    mode,
    content,
    tabs,
    tab,
    sheet: computed(() => sheets.value.find(({ name }) => name === tab.value)),
    vouchers: computed(() => sheets.value.find(({ name }) => name === VOUCHER_TAB)?.rows ?? []),
    isPreviewTab,
    isSchoolHireTab,
    preview,
    attachmentPages,
    pageRange,
    showsPaperBorder,
    salarySource,
    layoutAndSource,
    isPrinting,
    isExportingPdf,
    /** Month, tab and print settings stay as they are meanwhile. */
    isLocked: computed(() => isPrinting.value || isExportingPdf.value),
    salaryJob,
    jobOfTab,
    loadSalaryPreview,
    measureSalaryAttachmentPages,
  })
}

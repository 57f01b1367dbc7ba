/** The month on view: its runs, its source files and the report that is open. */

import {
  computed,
  onMounted,
  onUnmounted,
  reactive,
  ref,
  shallowReactive,
  shallowRef,
  watch,
} from 'vue'
import type { DataSourceMode } from '../../../shared/payroll/month/input.ts'
import type { PayrollReportSnapshot } from '../../../shared/payroll/outputs/report.ts'
import type {
  MonthlyPayrollRun,
  MonthlyPayrollRunListItem,
} from '../../../shared/payroll/runs/runs.ts'
import { resolveSources } from '../../../shared/payroll/sources/resolved-sources.ts'
import type { SourceFileVersion } from '../../../shared/payroll/sources/sources.ts'
import {
  formatPeriodZh,
  type Period,
  payrollPeriodKey,
  periodOfDate,
  samePeriod,
} from '../../../shared/periods.ts'
import { salaryApi } from '../../bridge.ts'
import {
  callInBackground,
  errorMessage,
  followLatest,
  latestOnly,
  showError,
  showToast,
} from '../../kit/index.ts'
import { importWatcher, readImportWatcherStatus } from '../../notices/index.ts'
import { pushQueueRunning } from '../../portal/index.ts'
import { hasPermission, refreshKey } from '../../state/index.ts'
import { watchSyncChanges } from '../../sync/index.ts'
import { readDataSourceMode } from './data-source-mode.ts'
import { newestRunOf, viewedPeriodOf } from './runs/runs.ts'

export type MonthState = ReturnType<typeof useMonthState>

const CLOCK_TICK_MS = 60_000

export function useMonthState() {
  const currentMonth = useCurrentMonth()
  /** "YYYY-MM". It does not follow the clock. */
  const monthView = ref(payrollPeriodKey(currentMonth.value))
  const period = computed(() => viewedPeriodOf(monthView.value, currentMonth.value))
  const monthKey = computed(() => payrollPeriodKey(period.value))
  const isCurrentMonth = computed(() => samePeriod(period.value, currentMonth.value))
  /** The unit's choice. Until it is read, nothing may start from either source. */
  const dataSourceMode = ref<DataSourceMode>()

  const loadedRuns = ref<MonthlyPayrollRunListItem[]>([])
  const runsLoading = ref(true)
  const runsFailure = ref('')
  const selectedRunId = ref<number>()
  /** While its report is read, that of the selected run can still be seen, but not used. */
  const openingRunId = ref<number>()
  const report = shallowRef<PayrollReportSnapshot>()
  const runs = computed(() => loadedRuns.value.filter((run) => samePeriod(run, period.value)))
  const newestRun = computed(() => newestRunOf(runs.value))
  const displayedRun = computed(
    () => runs.value.find(({ id }) => id === selectedRunId.value) ?? newestRun.value,
  )
  const isClosed = computed(() => runs.value.some(({ archivedAt }) => archivedAt))
  const monthLeftOpen = shallowRef<Period | null>(null)
  const isLeftOpen = computed(
    () => !!monthLeftOpen.value && samePeriod(monthLeftOpen.value, period.value),
  )

  const loadedVersions = shallowRef<SourceFileVersion[]>([])
  // Until the new month's list has come, the old month's files must not count.
  const versions = computed(() =>
    loadedVersions.value.filter((version) => samePeriod(version, period.value)),
  )
  const sources = computed(() =>
    resolveSources(monthKey.value, versions.value, importWatcher.value?.monthlyPayroll),
  )

  const isPreprocessing = ref(false)
  const activities = shallowReactive(new Set<{ text: string }>())
  /** Ends when the month that came into view last has been read. */
  let monthLoad: Promise<void> | undefined
  let modeRead = Promise.resolve()
  const [runReads, versionReads, reportReads, modeReads] = Array.from({ length: 4 }, latestOnly)

  /** A failure keeps the runs as they were, and is shown above them. */
  const reloadRuns = followLatest(async (): Promise<void> => {
    const isLatest = runReads.begin()
    runsLoading.value = true
    try {
      const [answer, leftOpen] = await Promise.all([
        callInBackground(salaryApi.listMonthlyPayrollRuns, period.value),
        callInBackground(salaryApi.findMonthLeftOpen),
        reloadVersions(),
      ])
      if (!isLatest()) return
      loadedRuns.value = answer
      monthLeftOpen.value = leftOpen
      runsFailure.value = ''
    } catch (error) {
      if (isLatest()) runsFailure.value = errorMessage(error, '读取工资报账历史失败')
    } finally {
      if (isLatest()) runsLoading.value = false
    }
  })

  async function reloadVersions() {
    if (!hasPermission('payroll.edit')) return
    const isLatest = versionReads.begin()
    const { year, month } = period.value
    try {
      const answer = await callInBackground(salaryApi.listMonthlyPayrollSourceVersions, year, month)
      if (isLatest()) loadedVersions.value = answer
    } catch (error) {
      console.warn('读取本月数据源版本失败', error)
    }
  }

  /** One read after the other, so that the last one counts. */
  async function reloadDataSourceMode() {
    if (!hasPermission('payroll.edit')) return
    const isLatest = modeReads.begin()
    modeRead = modeRead.then(readDataSourceMode).then(
      (mode) => {
        dataSourceMode.value = mode
      },
      (error) => {
        if (isLatest()) showError(error, '读取月结业务配置失败')
      },
    )
    await modeRead
  }

  /** The poll may be seconds behind the folder: what acts on `sources` looks for itself first. */
  async function detectSources(): Promise<void> {
    const detections = [readImportWatcherStatus({ isFresh: true })]
    if (!dataSourceMode.value) detections.push(reloadDataSourceMode())
    await during('正在检测监控文件夹…', Promise.all(detections))
  }

  function reload() {
    return Promise.all([reloadRuns(), reloadDataSourceMode()])
  }

  /** Answers whether the report is now shown; otherwise the view stays as it was. */
  async function openRunReport(run: MonthlyPayrollRun, announce = false): Promise<boolean> {
    const isLatest = reportReads.begin()
    openingRunId.value = run.id
    try {
      const answer = await callInBackground(salaryApi.getMonthlyPayrollRunReport, run.id)
      if (!isLatest()) return false
      if (!answer) {
        if (announce) showToast('warning', '这条历史记录没有可查看的报表快照，且导出文件不存在')
        return false
      }
      monthView.value = payrollPeriodKey(run)
      showReport(answer, run.id)
      if (announce) showToast('success', '已打开历史报表视图')
      return true
    } catch (error) {
      if (isLatest()) showError(error, '读取历史报表失败')
      return false
    } finally {
      if (isLatest()) openingRunId.value = undefined
    }
  }

  async function openNewestReport(): Promise<void> {
    if (newestRun.value) await openRunReport(newestRun.value)
  }

  /** Without a report it closes the view. One that is still being read no longer counts. */
  function showReport(shown?: PayrollReportSnapshot, runId?: number): void {
    reportReads.begin()
    openingRunId.value = undefined
    selectedRunId.value = runId
    report.value = shown
  }

  async function pickMonth(picked: string): Promise<void> {
    showReport()
    monthView.value = picked
    await monthLoad
    if (monthView.value === picked) await openNewestReport()
  }

  /** Says what the page is doing for as long as `work` takes. */
  async function during<Result>(text: string, work: Promise<Result>): Promise<Result> {
    const activity = { text }
    activities.add(activity)
    try {
      return await work
    } finally {
      activities.delete(activity)
    }
  }

  onMounted(async () => {
    await reload()
    if (!report.value && !openingRunId.value && !isPreprocessing.value) await openNewestReport()
  })
  watch(refreshKey, reload)
  watchSyncChanges(() => true, reload, console.warn)
  watch(pushQueueRunning, (isRunning) => isRunning || reloadRuns())
  watch(
    monthKey,
    () => {
      monthLoad = reloadRuns()
    },
    { flush: 'sync' },
  )

  return reactive({
    monthView,
    period,
    monthKey,
    title: computed(() => formatPeriodZh(period.value)),
    isCurrentMonth,
    isClosed,
    isProcessable: computed(() => (isCurrentMonth.value || isLeftOpen.value) && !isClosed.value),
    dataSourceMode,
    runs,
    runsLoading,
    runsFailure,
    newestRun,
    displayedRun,
    selectedRunId,
    openingRunId,
    /** The last one that was asked for. */
    chosenRunId: computed(() => openingRunId.value ?? selectedRunId.value),
    report,
    versions,
    sources,
    /** From the scope box's yes until the generation that follows has ended. */
    isPreprocessing,
    activity: computed(() => [...activities].at(-1)?.text),
    during,
    detectSources,
    reloadRuns,
    openRunReport,
    openNewestReport,
    showReport,
    pickMonth,
  })
}

function useCurrentMonth() {
  const currentMonth = shallowRef(periodOfDate(new Date()))
  function lookAtClock() {
    const today = periodOfDate(new Date())
    if (!samePeriod(today, currentMonth.value)) currentMonth.value = today
  }
  const timer = setInterval(lookAtClock, CLOCK_TICK_MS)
  addEventListener('focus', lookAtClock)
  onUnmounted(() => {
    clearInterval(timer)
    removeEventListener('focus', lookAtClock)
  })
  return currentMonth
}

import { computed, reactive, ref, shallowRef } from 'vue'
import { isMonthKey } from '../../shared/periods.ts'
import { copyLedgerRow, highestRowIndex } from '../../shared/temp-payroll/fields.ts'
import type { TemporaryPayrollLedgerView } from '../../shared/temp-payroll/ledger.ts'
import type { TemporaryRowContent } from '../../shared/temp-payroll/row.ts'
import { salaryApi } from '../bridge.ts'
import {
  callExclusively,
  callInBackground,
  errorMessage,
  latestOnly,
  showError,
  showToast,
} from '../kit/index.ts'
import { withFieldLabels } from './texts.ts'

interface PageProps {
  readonly active: boolean
  readonly canEdit: boolean
  readonly canExport: boolean
  readonly reportOnly: boolean
}

type Activity = 'saving' | 'importing' | 'tax' | 'exporting' | 'printing'

export type Ledger = ReturnType<typeof useLedger>

/** What one page has read of the ledger, and what it is doing with it. */
export function useLedger(props: PageProps, onChanged: () => void) {
  /** The month that is worked on. */
  const view = shallowRef<TemporaryPayrollLedgerView>()
  /** That month and all open ones, newest first. */
  const months = shallowRef<TemporaryPayrollLedgerView[]>([])
  const isLoading = ref(false)
  const activity = ref<Activity>()
  const notices = reactive({ loadError: '', saveError: '', hasUpdate: false })
  const isReadOnly = computed(
    () => !props.canEdit || !view.value?.isCurrent || !!view.value.readOnlyReason,
  )
  const isEditableNow = computed(() => !isReadOnly.value && !activity.value && !isLoading.value)
  const highestIndexSeen = new Map<string, number>()
  const loads = latestOnly()

  /** Without a month, the one that is loaded. */
  async function loadLedger(period?: string): Promise<boolean> {
    const isLatest = loads.begin()
    isLoading.value = true
    notices.loadError = ''
    try {
      const loaded = await (period ? readMonth(period) : readMonthInWork(view.value?.period))
      if (!isLatest()) return false
      if (!isMonthKey(loaded.period)) throw new Error('读取的当前工资月份无效，请重新读取。')
      applyLedgerView(loaded)
      const others = props.reportOnly ? [] : await readOtherOpenMonths(loaded.period)
      if (isLatest()) showMonths([loaded, ...others])
      return isLatest()
    } catch (error) {
      if (isLatest()) notices.loadError = errorMessage(error, '读取校聘工资失败')
      return false
    } finally {
      if (isLatest()) isLoading.value = false
    }
  }

  function dropRunningLoads() {
    loads.begin()
    isLoading.value = false
  }

  function applyLedgerView(loaded: TemporaryPayrollLedgerView) {
    view.value = loaded
    showMonths([loaded, ...months.value.filter(({ period }) => period !== loaded.period)])
    Object.assign(notices, { loadError: '', saveError: '', hasUpdate: false })
  }

  function showMonths(views: TemporaryPayrollLedgerView[]) {
    months.value = views.toSorted((a, b) => b.period.localeCompare(a.period))
    for (const { period, rows } of views)
      highestIndexSeen.set(
        period,
        Math.max(highestIndexSeen.get(period) ?? 0, highestRowIndex(rows)),
      )
  }

  /** Never that of a removed person, whose record and selection the new one would inherit. */
  function nextRowIndex(period: string): number {
    return (highestIndexSeen.get(period) ?? 0) + 1
  }

  /** Stores these rows as the next version of the loaded month. */
  async function saveLedgerVersion(rows: readonly TemporaryRowContent[]): Promise<boolean> {
    if (!view.value || !isEditableNow.value) return false
    const { period, importVersion: expectedVersion, funding, remark } = view.value
    const request = { period, expectedVersion, rows: rows.map(copyLedgerRow), funding, remark }
    activity.value = 'saving'
    notices.saveError = ''
    try {
      const saved = await callExclusively(salaryApi.saveTemporaryPayrollLedger, request)
      applyLedgerView(saved)
      showToast(
        'success',
        `已保存 ${saved.period} 第 ${saved.importVersion} 版校聘工资，旧版本保留。`,
      )
      return true
    } catch (error) {
      const reason = withFieldLabels(errorMessage(error, '请核对后重试。'))
      notices.saveError = `保存未完成，您的编辑已保留。${reason}`
      return false
    } finally {
      activity.value = undefined
    }
  }

  /** One thing at a time. Answers nothing when `work` was not done; a failure is shown. */
  async function whileBusy<Result>(kind: Activity, fallback: string, work: () => Promise<Result>) {
    if (activity.value) return undefined
    activity.value = kind
    try {
      return await work()
    } catch (error) {
      showError(error, fallback)
      return undefined
    } finally {
      activity.value = undefined
    }
  }

  return {
    props,
    whileBusy,
    view,
    months,
    isLoading,
    activity,
    notices,
    isReadOnly,
    isEditableNow,
    loadLedger,
    dropRunningLoads,
    applyLedgerView,
    nextRowIndex,
    saveLedgerVersion,
    /** For when a change is stored and the page is at rest again: it may be answered by a refresh. */
    announceChange: onChanged,
  }
}

export function readMonth(period?: string) {
  return callInBackground(salaryApi.getTemporaryPayrollLedger, period ? { period } : {})
}

/** At first the core suggests the month; again after a close, which would leave the page read-only. */
async function readMonthInWork(period?: string) {
  const month = await readMonth(period)
  return month.status === 'archived' ? readMonth() : month
}

/** Closed months are never shown, however many years of them there are. */
async function readOtherOpenMonths(loadedPeriod: string) {
  const listed = await callInBackground(salaryApi.listTemporaryPayrollLedgerPeriods)
  const others = listed.filter(
    ({ period, status }) => period !== loadedPeriod && status !== 'archived',
  )
  return Promise.all(others.map(({ period }) => readMonth(period)))
}

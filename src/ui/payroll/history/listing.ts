/*
 * Holds what the history page shows: filters, stored months, the page of records and a failure
 * text, joined in one reactive object. `query` reads a page with the filters as they stand, and
 * `reload` reads the months beside it. Changing or resetting a filter starts no read here, so the
 * caller must follow it with one of the two.
 */
import { computed, reactive, ref, shallowRef } from 'vue'
import type {
  HistoryPeriodSummary,
  HistorySalaryRecordPage,
} from '../../../shared/payroll/history/history.ts'
import { isMonthKey, payrollPeriodKey, periodOfDate, periodOfKey } from '../../../shared/periods.ts'
import { salaryApi } from '../../bridge.ts'
import { errorMessage, showError, useLatestRead } from '../../kit/index.ts'

export type HistoryListing = ReturnType<typeof useHistoryListing>

/** The filters of the history page, and the months and records that it shows. */
export function useHistoryListing() {
  const filters = reactive(initialFilters())
  const periods = shallowRef<HistoryPeriodSummary[]>([])
  const shown = shallowRef<HistorySalaryRecordPage>()
  const failure = ref('')
  const queries = useLatestRead()

  // A cleared or invalid month gives undefined. Spreading that into the query adds nothing, so the
  // records are then not limited to a month.
  const chosenMonth = computed(() =>
    isMonthKey(filters.month) ? periodOfKey(filters.month) : undefined,
  )

  // The page size on view is kept, and is 100 before the first answer. The page goes back to 1
  // unless one is given.
  async function query(page = 1, pageSize = shown.value?.pageSize, fallback = '读取工资明细失败') {
    await queries.run({
      read: () =>
        salaryApi.queryHistorySalaryRecords({
          ...chosenMonth.value,
          salaryCategory: filters.category || undefined,
          keyword: filters.keyword.trim() || undefined,
          page,
          pageSize: pageSize ?? 100,
        }),
      // Only an empty page after the first asks again, so filters that match nothing end here with
      // an empty page 1.
      async take(answer) {
        shown.value = answer
        // The page may have been the last one of a month that is shorter now, or of another month.
        if (answer.page > 1 && !answer.records.length) await query(1, pageSize, fallback)
      },
      fail(error) {
        failure.value = errorMessage(error, fallback)
        showError(error, fallback)
      },
    })
  }

  async function loadPeriods() {
    try {
      periods.value = await salaryApi.listHistorySalaryPeriods()
    } catch (error) {
      showError(error, '读取历史工资失败')
    }
  }

  // Keeps the page on view by default. Before the first answer that is undefined, which `query`
  // turns into 1.
  async function reload(page = shown.value?.page) {
    await Promise.all([loadPeriods(), query(page, undefined, '读取历史工资失败')])
  }

  function resetFilters() {
    // Writes into the same object, which the page and the actions share. `initialFilters` must
    // name `category` even though it is undefined, or `Object.assign` would leave the old category
    // in place.
    Object.assign(filters, initialFilters())
  }

  return reactive({
    filters,
    periods,
    shown,
    isLoading: queries.isRunning,
    failure,
    chosenMonth,
    query,
    reload,
    resetFilters,
  })
}

/** A control that is cleared leaves nothing, not an empty text. */
function initialFilters(): { month: string | null; category?: string; keyword: string } {
  return { month: payrollPeriodKey(periodOfDate(new Date())), category: undefined, keyword: '' }
}

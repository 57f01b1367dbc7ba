/** The registrations on screen: what was loaded, which of them are shown, and which are ticked. */

import { computed, reactive, ref, shallowRef } from 'vue'
import { textOf } from '../../shared/reimbursement/tables.ts'
import {
  isWorkable,
  type TravelListResult,
  type TravelRegistration,
} from '../../shared/travel-mobile/registration.ts'
import { salaryApi } from '../bridge.ts'
import { errorMessage, type LongTableOrder, showToast, useLatestRead } from '../kit/index.ts'

export const STATUS_FILTERS = {
  未报账: isWorkable,
  已报账: ({ status }: TravelRegistration) => status === 'reimbursed',
  全部: () => true,
}

const chineseOrder = new Intl.Collator('zh-CN')

export function useTravelList() {
  const filter = reactive({
    status: '未报账' as keyof typeof STATUS_FILTERS,
    month: '',
    keyword: '',
  })
  const order = ref<LongTableOrder>()
  const loaded = shallowRef<TravelListResult>()
  const ticks = shallowRef<ReadonlySet<TravelRegistration>>(new Set())
  const failure = ref('')
  const loads = useLatestRead()
  const isLoading = loads.isRunning

  const shown = computed(() => {
    const rows = loaded.value?.applications.filter(STATUS_FILTERS[filter.status]) ?? []
    if (!order.value) return rows
    const sign = order.value.isDescending ? -1 : 1
    return rows.sort(
      (a, b) => sign * chineseOrder.compare(textOf(a.applicant_name), textOf(b.applicant_name)),
    )
  })
  /** What the filter hides is neither printed nor paid; a row that was replaced has lost its tick. */
  const ticked = computed(() => shown.value.filter((row) => ticks.value.has(row)))

  /** For the user, who is told at once that it failed. */
  async function load() {
    await reload()
    if (failure.value) showToast('error', `加载差旅数据失败：${failure.value}`)
  }

  /** Unasked: a failure waits on the page. */
  async function reload() {
    const { month, keyword } = filter
    failure.value = ''
    // They would go with the answer, and until then they are those of the former month.
    ticks.value = new Set()
    await loads.run({
      read: () => salaryApi.listTravelApplications({ month, keyword }),
      take(answer) {
        loaded.value = answer
      },
      fail(error) {
        failure.value = errorMessage(error, '未知原因')
      },
    })
  }

  /** For rows that are known to be out of date: they must not be printed while the service is slow. */
  function discardAndReload() {
    loaded.value = undefined
    return reload()
  }

  function replace(row: TravelRegistration) {
    if (!loaded.value) return
    const applications = loaded.value.applications.map((old) => (old.id === row.id ? row : old))
    loaded.value = { ...loaded.value, applications }
  }

  const state = { filter, order, loaded, ticks, isLoading, failure, shown, ticked }
  return reactive({ ...state, load, reload, discardAndReload, replace })
}

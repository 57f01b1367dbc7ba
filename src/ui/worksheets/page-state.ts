import { computed, ref, shallowRef } from 'vue'
import type { WorksheetRecordPage, WorksheetSummary } from '../../shared/worksheets.ts'
import { summary } from '../app/summary.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, latestOnly, showError } from '../kit/index.ts'

export const PAGE_SIZE = 100
/** Stands for all rows; the core lists no more. */
export const ALL_ROWS_PAGE_SIZE = 100_000
const LOADING_SHOWN_AFTER_MS = 150

export interface WorksheetSort {
  column: string
  order: 'asc' | 'desc'
}

interface WorksheetQuery {
  search: string
  view: string
  page: number
  pageSize: number
  sort?: WorksheetSort
}

const activeWorksheetId = ref('')

/** The one worksheet that the worksheet pages show, wherever they stand. */
export const activeWorksheet = computed(() =>
  summary.value?.worksheets.find(({ worksheetId }) => worksheetId === activeWorksheetId.value),
)
export const worksheetQuery = shallowRef<WorksheetQuery>(firstQuery())
export const worksheetRecords = shallowRef<WorksheetRecordPage>()
export const recordsLoading = ref(false)

/** Shows a worksheet from its first page; the one already shown is read again as it stands. */
export function showWorksheet(worksheet: WorksheetSummary): Promise<void> {
  if (worksheet.worksheetId !== activeWorksheetId.value) {
    activeWorksheetId.value = worksheet.worksheetId
    worksheetQuery.value = firstQuery(worksheet)
    worksheetRecords.value = undefined
  }
  return loadWorksheetRecords()
}

export function closeWorksheet(): void {
  activeWorksheetId.value = ''
  worksheetRecords.value = undefined
  recordsLoading.value = false
  reads.begin()
}

/** Any change but one of the page leads back to the first page. */
export function changeWorksheetQuery(change: Partial<WorksheetQuery>): Promise<void> {
  worksheetQuery.value = { ...worksheetQuery.value, page: 1, ...change }
  return loadWorksheetRecords()
}

const reads = latestOnly()

export async function loadWorksheetRecords(): Promise<void> {
  const worksheet = activeWorksheet.value
  if (!worksheet) return
  const { search, view, page, pageSize, sort } = worksheetQuery.value
  const isLatest = reads.begin()
  // Quick page turns do not flicker.
  const slow = setTimeout(() => {
    if (isLatest()) recordsLoading.value = true
  }, LOADING_SHOWN_AFTER_MS)
  try {
    const records = await callInBackground(salaryApi.listWorksheetRecords, worksheet.worksheetId, {
      limit: pageSize,
      offset: (page - 1) * pageSize,
      search,
      view,
      sortColumn: sort?.column,
      sortOrder: sort?.order,
    })
    if (isLatest()) worksheetRecords.value = records
  } catch (error) {
    if (!isLatest()) return
    worksheetRecords.value = undefined
    showError(error, '读取记录失败')
  } finally {
    clearTimeout(slow)
    if (isLatest()) recordsLoading.value = false
  }
}

function firstQuery(worksheet?: WorksheetSummary): WorksheetQuery {
  const hasActiveView = worksheet?.views.some(({ name }) => name === '在职')
  const view = hasActiveView ? '在职' : worksheet?.name === '在职工资' ? '全部' : ''
  return { search: '', view, page: 1, pageSize: PAGE_SIZE }
}

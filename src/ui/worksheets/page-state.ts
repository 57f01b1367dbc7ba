import { computed, ref, shallowRef } from 'vue'
import type { WorksheetRecordPage, WorksheetSummary } from '../../shared/worksheets.ts'
import { summary } from '../app/summary.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, latestOnly, showError } from '../kit/index.ts'
import { firstUnread, pieceStart, type ShownRecords, shownRecords, withRows } from './pieces.ts'
import { withProgress } from './progress.ts'

export const PAGE_SIZE = 100
/** Stands for all rows; the core lists no more. */
export const ALL_ROWS_PAGE_SIZE = 100_000
/** All rows at once could take ten seconds, so a long page is read where the user looks at it. */
const PIECE_SIZE = 500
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
export const worksheetRecords = shallowRef<ShownRecords>()
export const recordsLoading = ref(false)

/** Shows a worksheet from its first page; the one already shown is read again as it stands. */
export function showWorksheet(worksheet: WorksheetSummary): Promise<void> {
  if (worksheet.worksheetId !== activeWorksheetId.value) {
    activeWorksheetId.value = worksheet.worksheetId
    worksheetQuery.value = firstQuery(worksheet)
    worksheetRecords.value = undefined
    rowsInSight = { first: 0, last: 0 }
  }
  return loadWorksheetRecords()
}

export function closeWorksheet(): void {
  activeWorksheetId.value = ''
  worksheetRecords.value = undefined
  recordsLoading.value = false
  loads.begin()
}

/** Any change but one of the page leads back to the first page. */
export function changeWorksheetQuery(change: Partial<WorksheetQuery>): Promise<void> {
  worksheetQuery.value = { ...worksheetQuery.value, page: 1, ...change }
  rowsInSight = { first: 0, last: 0 }
  return loadWorksheetRecords()
}

const loads = latestOnly()
/** Whether the records shown still answer the latest load. */
let showsLatest = () => false
/** Positions on the page. */
let rowsInSight = { first: 0, last: 0 }
let isReadingRowsInSight = false

export async function loadWorksheetRecords(): Promise<void> {
  if (!activeWorksheet.value) return
  const isLatest = loads.begin()
  // Quick page turns do not flicker.
  const slow = setTimeout(() => {
    if (isLatest()) recordsLoading.value = true
  }, LOADING_SHOWN_AFTER_MS)
  try {
    const start = pieceStart(rowsInSight.first, PIECE_SIZE)
    const piece = await readPiece(start)
    if (!isLatest()) return
    worksheetRecords.value = shownRecords(piece, start, worksheetQuery.value)
    showsLatest = isLatest
  } catch (error) {
    if (!isLatest()) return
    worksheetRecords.value = undefined
    showError(error, '读取记录失败')
  } finally {
    clearTimeout(slow)
    if (isLatest()) recordsLoading.value = false
  }
  await readRowsInSight(rowsInSight)
}

/** Whoever scrolls on meanwhile waits only for the rows where they stop. */
export async function readRowsInSight(inSight: typeof rowsInSight): Promise<void> {
  rowsInSight = inSight
  if (isReadingRowsInSight) return
  isReadingRowsInSight = true
  try {
    while (await readNextPiece(rowsInSight.first, rowsInSight.last));
  } catch (error) {
    showError(error, '读取记录失败')
  } finally {
    isReadingRowsInSight = false
  }
}

/** For a choice that concerns every row of the page. */
export async function readAllRows(): Promise<void> {
  try {
    await withProgress('正在读取全部记录', async (report) => {
      for (let pieces = 1; await readNextPiece(0, ALL_ROWS_PAGE_SIZE); pieces += 1)
        report(`已读取 ${pieces * PIECE_SIZE} 行，共 ${worksheetRecords.value?.total} 行`)
    })
  } catch (error) {
    showError(error, '读取记录失败')
  }
}

/** Answers whether there may be more to read between the two positions. */
async function readNextPiece(first: number, last: number): Promise<boolean> {
  const records = worksheetRecords.value
  const isLatest = showsLatest
  const unread = records && isLatest() ? firstUnread(records.rows, first, last) : undefined
  if (unread === undefined) return false

  const start = pieceStart(unread, PIECE_SIZE)
  const piece = await readPiece(start)
  if (!isLatest() || !worksheetRecords.value) return false
  if (piece.total === worksheetRecords.value.total)
    worksheetRecords.value = withRows(worksheetRecords.value, start, piece.rows)
  // Rows came or went, so the others no longer stand where they stood.
  else await loadWorksheetRecords()
  return true
}

function readPiece(start: number): Promise<WorksheetRecordPage> {
  const { search, view, page, pageSize, sort } = worksheetQuery.value
  return callInBackground(salaryApi.listWorksheetRecords, activeWorksheetId.value, {
    limit: Math.min(PIECE_SIZE, pageSize),
    offset: (page - 1) * pageSize + start,
    search,
    view,
    sortColumn: sort?.column,
    sortOrder: sort?.order,
  })
}

function firstQuery(worksheet?: WorksheetSummary): WorksheetQuery {
  const hasActiveView = worksheet?.views.some(({ name }) => name === '在职')
  const view = hasActiveView ? '在职' : worksheet?.name === '在职工资' ? '全部' : ''
  return { search: '', view, page: 1, pageSize: PAGE_SIZE }
}

import { computed, ref, shallowRef } from 'vue'
import type {
  WorksheetRecordPage,
  WorksheetRecordRow,
  WorksheetSummary,
} from '../../shared/worksheets/worksheets.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, latestOnly, showError } from '../kit/index.ts'
import { summary } from '../state/index.ts'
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
export const worksheetQuery = shallowRef<WorksheetQuery>({ ...firstPage(), pageSize: PAGE_SIZE })
export const worksheetRecords = shallowRef<ShownRecords>()
/** Rows of the page shown. */
export const selectedRows = shallowRef<WorksheetRecordRow[]>([])
export const recordsLoading = ref(false)

/** Shows a worksheet from its first page; the one already shown is read again as it stands. */
export function showWorksheet(worksheet: WorksheetSummary): Promise<void> {
  if (worksheet.worksheetId !== activeWorksheetId.value) {
    activeWorksheetId.value = worksheet.worksheetId
    worksheetQuery.value = { ...firstPage(worksheet), pageSize: worksheetQuery.value.pageSize }
    worksheetRecords.value = undefined
    selectedRows.value = []
    rowsInSight = { first: 0, last: 0 }
  }
  return loadWorksheetRecords()
}

export function closeWorksheet(): void {
  activeWorksheetId.value = ''
  worksheetRecords.value = undefined
  selectedRows.value = []
  recordsLoading.value = false
  loads.begin()
}

/** For records that are gone: the page need not be searched for them. */
export function deselect(recordIds: readonly number[]): void {
  const gone = new Set(recordIds)
  selectedRows.value = selectedRows.value.filter(({ id }) => !gone.has(id))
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
    const records = await findSelectedRows(
      shownRecords(piece, start, worksheetQuery.value),
      isLatest,
    )
    if (!isLatest()) return
    worksheetRecords.value = records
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

/**
 * Reads on until every selected row is found: it stays selected for the next deed, wherever on a
 * long page it stands now.
 */
async function findSelectedRows(
  records: ShownRecords,
  isLatest: () => boolean,
): Promise<ShownRecords> {
  const missing = new Set(selectedRows.value.map(({ id }) => id))
  for (const { id } of records.rows) missing.delete(id)
  if (!missing.size || !isLatest()) return records

  const formerRows = worksheetRecords.value?.rows ?? []
  const formerPosition = Math.max(
    formerRows.findIndex(({ id }) => missing.has(id)),
    0,
  )
  const unread = firstUnread(records.rows, formerPosition) ?? firstUnread(records.rows)
  if (unread === undefined) return records

  const start = pieceStart(unread, PIECE_SIZE)
  const piece = await readPiece(start)
  const isSamePage = piece.total === records.total
  return findSelectedRows(
    isSamePage
      ? withRows(records, start, piece.rows)
      : shownRecords(piece, start, worksheetQuery.value),
    isLatest,
  )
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
      for (let pieces = 1; await readNextPiece(); pieces += 1)
        report(`已读取 ${pieces * PIECE_SIZE} 行，共 ${worksheetRecords.value?.total} 行`)
    })
  } catch (error) {
    showError(error, '读取记录失败')
  }
}

/** Answers whether there may be more to read between the two positions. */
async function readNextPiece(first?: number, last?: number): Promise<boolean> {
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

function firstPage(worksheet?: WorksheetSummary): Omit<WorksheetQuery, 'pageSize'> {
  const hasActiveView = worksheet?.views.some(({ name }) => name === '在职')
  const view = hasActiveView ? '在职' : worksheet?.name === '在职工资' ? '全部' : ''
  return { search: '', view, page: 1 }
}

import { type ShallowRef, shallowRef, watch } from 'vue'
import type { WorksheetColumn, WorksheetRecordRow } from '../../shared/worksheets/worksheets.ts'
import { columnWidth } from './cells.ts'
import { isUnread } from './pieces.ts'

const MEASURED_ROWS = 500

/**
 * The columns' widths in their order. They grow with their content but never shrink, so that
 * turning a page moves nothing sideways.
 */
export function useColumnWidths(
  columns: () => readonly WorksheetColumn[],
  rows: () => readonly WorksheetRecordRow[],
): Readonly<ShallowRef<readonly number[]>> {
  const widths = shallowRef<readonly number[]>([])
  watch(
    [columns, rows],
    ([currentColumns, currentRows], [oldColumns, oldRows]) => {
      const isSameTable = currentColumns === oldColumns
      // Reading more of a long page moves nothing either.
      if (
        isSameTable &&
        currentRows.length > MEASURED_ROWS &&
        currentRows.length === oldRows?.length
      )
        return
      const measured = currentRows.filter((row) => !isUnread(row)).slice(0, MEASURED_ROWS)
      widths.value = currentColumns.map((column, index) =>
        Math.max(columnWidth(column, measured), isSameTable ? widths.value[index] : 0),
      )
    },
    { immediate: true },
  )
  return widths
}

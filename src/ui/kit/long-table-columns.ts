export interface LongTableOrder {
  key: string
  isDescending: boolean
}

export interface LongTableColumn {
  /** The member of a row that it shows, and the name of the slot that may show it instead. */
  key: string
  title: string
  width: number
  /** Takes its share of the room that is left. */
  grows?: boolean
  align?: 'center' | 'right'
  /** Right-aligned, with two decimals. */
  isAmount?: boolean
  fixed?: true | 'right'
  /** Is fixed at the right while the table is too narrow to show it in its place. */
  staysInSight?: boolean
  /** A click on its title asks for another order. */
  sortable?: boolean
}

export interface PlacedColumn extends LongTableColumn {
  classes: string
  style: string
}

/** In the order in which they are drawn. `tickWidth` of the table's width goes to the ticks. */
export function placeColumns(
  columns: readonly LongTableColumn[],
  tableWidth: number,
  tickWidth: number,
): PlacedColumn[] {
  const room = tableWidth - tickWidth
  const lastInSight = columns.findLastIndex(({ staysInSight }) => staysInSight)
  const isNarrow =
    widthOf(columns.filter(({ fixed }, index) => fixed || index <= lastInSight)) > room
  const share = Math.max(0, room - widthOf(columns)) / columns.filter(({ grows }) => grows).length
  const sized = columns.map((column) => ({
    ...column,
    width: column.grows ? Math.floor(column.width + share) : column.width,
    fixed: column.staysInSight && isNarrow ? ('right' as const) : column.fixed,
  }))
  const left = sized.filter(({ fixed }) => fixed === true)
  const right = sized.filter(({ fixed }) => fixed === 'right')
  return [
    ...left.map((column, index) =>
      placed(
        column,
        index === left.length - 1 ? 'fixed left-edge' : 'fixed',
        `left: ${tickWidth + widthOf(left.slice(0, index))}px`,
      ),
    ),
    ...sized.filter(({ fixed }) => !fixed).map((column) => placed(column)),
    ...right.map((column, index) =>
      placed(
        column,
        index === 0 ? 'fixed right-edge' : 'fixed',
        `right: ${widthOf(right.slice(index + 1))}px`,
      ),
    ),
  ]
}

function placed(column: LongTableColumn, classes = '', offset = ''): PlacedColumn {
  const align = column.isAmount ? 'right' : column.align
  const style = `width: ${column.width}px; ${offset}`
  return { ...column, classes: align ? `${classes} align-${align}` : classes, style }
}

function widthOf(columns: readonly LongTableColumn[]): number {
  return columns.reduce((sum, { width }) => sum + width, 0)
}

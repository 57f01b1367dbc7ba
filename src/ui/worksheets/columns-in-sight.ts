interface TableColumn {
  width: number
  /** Sticks to the edge instead of leaving the sight. */
  isSticky?: boolean
}

interface DrawnColumn {
  index: number
  /** Width of the columns left out just before this one. */
  gap: number
}

/** Most of a worksheet's columns lie outside the window; drawing them would make scrolling jerk. */
export function columnsInSight(
  columns: readonly TableColumn[],
  left: number,
  right: number,
): DrawnColumn[] {
  const drawn: DrawnColumn[] = []
  let start = 0
  let gap = 0
  columns.forEach(({ width, isSticky }, index) => {
    if (isSticky || (start < right && start + width > left)) {
      drawn.push({ index, gap })
      gap = 0
    } else gap += width
    start += width
  })
  return drawn
}

import type { LongTableColumn } from '../kit/index.ts'

const PADDING_PX = 20
const WIDEST_PX = 280

/** A column for each name, as wide as its longest text; a column of numbers is right-aligned. */
export function fittedColumns(
  names: readonly string[],
  rows: readonly Record<string, unknown>[],
): LongTableColumn[] {
  return names.map((name) => {
    const widest = rows.reduce((width, row) => Math.max(width, widthOf(row[name])), widthOf(name))
    return {
      key: name,
      title: name,
      width: Math.min(widest + PADDING_PX, WIDEST_PX),
      align: rows.some((row) => typeof row[name] === 'number') ? 'right' : undefined,
    }
  })
}

function widthOf(value: unknown): number {
  return [...String(value ?? '')].reduce((width, sign) => width + (sign > '~' ? 13 : 8), 0)
}

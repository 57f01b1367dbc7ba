import type { LongTableColumn } from '../kit/index.ts'

export interface ReviewColumn<Row> extends LongTableColumn {
  /** In place of the row's member. */
  text?(row: Row): string
}

export function amountColumn(key: string, title: string, width = 92): LongTableColumn {
  return { key, title, width, isAmount: true }
}

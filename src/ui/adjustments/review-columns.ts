import { formatMoneyZh } from '../../shared/money.ts'
import type { LongTableColumn } from '../kit/index.ts'

export interface ReviewColumn<Row> extends LongTableColumn {
  /** In place of the row's member. */
  text?(row: Row): string
}

export function amountColumn<Key extends string>(
  key: Key,
  title: string,
  width = 92,
): ReviewColumn<Record<Key, number>> {
  return { key, title, width, align: 'right', text: (row) => formatMoneyZh(row[key]) }
}

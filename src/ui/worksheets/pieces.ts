import type { WorksheetRecordPage, WorksheetRecordRow } from '../../shared/worksheets.ts'

/** A page of records, of which some may not have been read yet. */
export interface ShownRecords {
  /** Rows on all pages. */
  total: number
  rows: readonly (WorksheetRecordRow | undefined)[]
}

export function pieceStart(position: number, pieceSize: number): number {
  return Math.floor(position / pieceSize) * pieceSize
}

/** The page as far as it is known from its first piece, which begins at `start`. */
export function shownRecords(
  piece: Pick<WorksheetRecordPage, 'total' | 'rows'>,
  start: number,
  { page, pageSize }: { page: number; pageSize: number },
): ShownRecords {
  const length = Math.min(Math.max(piece.total - (page - 1) * pageSize, 0), pageSize)
  const unread = { total: piece.total, rows: Array(length).fill(undefined) }
  return withRows(unread, start, piece.rows)
}

export function withRows(
  records: ShownRecords,
  start: number,
  added: readonly WorksheetRecordRow[],
): ShownRecords {
  const rows = [...records.rows]
  added.forEach((row, index) => {
    rows[start + index] = row
  })
  return { ...records, rows }
}

export function firstUnread(
  rows: ShownRecords['rows'],
  first: number,
  last: number,
): number | undefined {
  for (let position = first; position <= last && position < rows.length; position += 1)
    if (!rows[position]) return position
  return undefined
}

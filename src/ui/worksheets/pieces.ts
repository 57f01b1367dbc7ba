import { clamp } from '../../shared/numbers.ts'
import type { WorksheetRecordPage, WorksheetRecordRow } from '../../shared/worksheets/worksheets.ts'

/** A page of records, of which some may not have been read yet. */
export type ShownRecords = Pick<WorksheetRecordPage, 'total' | 'rows'>

export function pieceStart(position: number, pieceSize: number): number {
  return Math.floor(position / pieceSize) * pieceSize
}

/** The page as far as it is known from its first piece, which begins at `start`. */
export function shownRecords(
  piece: ShownRecords,
  start: number,
  { page, pageSize }: { page: number; pageSize: number },
): ShownRecords {
  const length = clamp(piece.total - (page - 1) * pageSize, 0, pageSize)
  const rows = Array.from({ length }, (_, position) => unreadRow(position))
  return withRows({ total: piece.total, rows }, start, piece.rows)
}

export function withRows(
  { total, rows }: ShownRecords,
  start: number,
  added: readonly WorksheetRecordRow[],
): ShownRecords {
  return { total, rows: [...rows.slice(0, start), ...added, ...rows.slice(start + added.length)] }
}

/** Where the first row not yet read stands between the two positions. */
export function firstUnread(
  rows: readonly WorksheetRecordRow[],
  first = 0,
  last = rows.length - 1,
): number | undefined {
  for (let position = first; position <= last && position < rows.length; position += 1)
    if (isUnread(rows[position])) return position
  return undefined
}

/** Holds the place of a row; no record ever has such an id. */
function unreadRow(position: number): WorksheetRecordRow {
  return { id: -1 - position, md_row_id: null, md_created_at: null, md_updated_at: null }
}

export function isUnread({ id }: WorksheetRecordRow): boolean {
  return id < 0
}

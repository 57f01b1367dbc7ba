export interface Printer {
  name: string
  displayName: string
  isDefault: boolean
  /** As print servers say it: “3” ready, “4” printing, “5” stopped. Absent when unknown. */
  status?: string
}

/** Pages counted from 0, both ends included. */
export interface PageRange {
  from: number
  to: number
}

export interface PrintOptions {
  /** Blank or absent: the user is asked. */
  printerName?: string
  /** The paper in micrometres; without it, what the page's own rules ask for, else A4. */
  pageSize?: { width: number; height: number }
  landscape?: boolean
  /** In percent. */
  scaleFactor?: number
  pageRanges?: readonly PageRange[]
}

export type PrintViewOptions = Omit<PrintOptions, 'pageRanges'>

export type PrintOutcome =
  { status: 'done' } | { status: 'cancelled' } | { status: 'failed'; reason: string }

/** A4 in micrometres. */
export const A4_PAGE_SIZE = { width: 210_000, height: 297_000 }

import type { Period } from '../periods.ts'
import type { Paper } from './kinds.ts'
import type { PageRange } from './printers.ts'
import type { ReportPrintProfiles } from './profiles.ts'

/** What printing reads of a report sheet. */
export interface PrintableSheet {
  name: string
  rows: readonly (readonly (string | number | null | undefined)[])[]
  /** Such as “A1:D1”. */
  merges?: readonly string[]
  columnWidths?: readonly number[]
}

export interface PrintJobRequest {
  paper?: Paper
  /** Absent: the fixed layout, in which the browser breaks the pages. */
  printProfiles?: ReportPrintProfiles
  printerName?: string
  pageRanges?: readonly PageRange[]
  /** The salary tables of this month instead of a workbook. */
  integratedPeriod?: Period
  /** Whose run the workbook's pay must match on paper and in a PDF. */
  workbookMonth?: Period
  salaryWorkbookPath?: string
  /** Archived copies, tried in order when the file itself is gone. */
  salaryWorkbookFallbackPaths?: readonly string[]
  taxWorkbookPath?: string
  taxWorkbookFallbackPaths?: readonly string[]
  extraSheets?: readonly PrintableSheet[]
  extraSheetsOnly?: boolean
  extraSheetsBeforeWorkbook?: boolean
  /** Only the first of these sheets that exists. */
  onlySheetCandidates?: readonly string[]
  screenPagination?: boolean
}

export interface PrintPageSummary {
  /** In the order of printing. */
  items: { label: string; sheetName: string; pages: number }[]
  totalPages: number
}

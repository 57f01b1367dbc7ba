import type { StoredRow } from '../reimbursement/tables.ts'
import type { InvoiceParsedFields, InvoiceRecognitionStep, ParsedInvoiceRow } from './parse.ts'

export interface InvoiceFileDetectedEvent {
  name: string
  path: string
  /** In lower case, with its dot. */
  ext: string
}

export interface WatchedInvoiceFile extends InvoiceFileDetectedEvent {
  size: number
  /** ISO-8601, in UTC. */
  mtime: string
}

export interface InvoiceQueueProgress {
  queued: number
  inflight: 0 | 1
  done: number
  total: number
  currentName?: string
}

/** How the recognition of one invoice file ended. */
export type InvoiceFileResult = { filePath: string; reason: string } & (
  | { status: 'auto-saved'; invoiceId: number; invoiceData: StoredRow }
  | { status: 'manual-needed'; parsedData: ParsedInvoiceRow; mismatchFields: string[] }
  | { status: 'duplicate'; duplicateOf: { id: number; layer: InvoiceDuplicateLayer } }
  | { status: 'error' }
)

export interface RegisterLineIssue {
  /** As Excel counts. */
  rowNumber: number
  message: string
}

export interface RegisterImportCounts {
  importedCount: number
  skippedCount: number
  /** The first ten that have an amount and yet lack something. An earlier version kept none. */
  incompleteLines?: RegisterLineIssue[]
  /** Of the skipped lines, those whose date was refused; `dateIssues` names the first ten. */
  missingDateCount: number
  dateIssues: RegisterLineIssue[]
  sheetName?: string
  /** Other sheets that list invoices too, one for each month perhaps. They are not imported. */
  furtherSheets?: string[]
  /** Tables below it with other columns, or already paid, by their first row. Nor are they imported. */
  furtherTables?: RegisterLineIssue[]
  /** Why nothing was imported. */
  reason?: string
}

/** How the import of one register workbook ended; `movedTo` is null when it could not be moved. */
export type RegisterWorkbookResult = {
  filePath: string
  fileName: string
  movedTo: string | null
} & (
  | ({ status: 'excel-imported' | 'excel-skipped' } & RegisterImportCounts)
  | { status: 'excel-error'; reason: string }
)

export type InvoiceQueueItemResult = InvoiceFileResult | RegisterWorkbookResult

export interface EnqueueAnswer {
  accepted: boolean
  reason?: string
}

export type InvoiceDuplicateLayer = 'qr_raw' | 'file_hash' | 'invoice_no'

export const DUPLICATE_LAYER_LABELS: Record<InvoiceDuplicateLayer, string> = {
  qr_raw: '二维码',
  file_hash: '文件指纹',
  invoice_no: '发票号码',
}

export interface InvoiceDuplicateMatch {
  layer: InvoiceDuplicateLayer
  existing: {
    id: number
    invoice_no: string | null
    seller_name: string | null
    file_path: string | null
  }
}

/** Answered in place of a parse when an invoice has this very file already. */
export interface RegisteredFile extends InvoiceDuplicateMatch {
  duplicate: true
  hash: string
}

/** Besides the file's content, these tell an invoice for certain. */
export interface InvoiceKeys {
  qrRaw?: string | null
  invoiceNo?: string | null
  invoiceCode?: string | null
}

export interface SoftDuplicateQuery {
  payeeName?: string | null
  /** Compared where one of two invoices has no number. */
  sellerName?: string | null
  invoiceNo?: string | null
  invoiceDate?: string | null
  payAmount?: number | null
  /** Compared too where one of two invoices has no number. */
  priceWithoutTax?: number | null
  excludeId?: number
}

/** What an archived file is named after. */
export interface ArchiveNameParts {
  invoiceDate?: string | null
  invoiceNo?: string | null
  sellerName?: string | null
}

export type ArchiveFileAnswer =
  | { success: true; data: string; hash: string }
  | ({ success: false; error: string; duplicate: true } & InvoiceDuplicateMatch)
  | { success: false; error: string; duplicate?: undefined }

export interface AttachFileRequest extends ArchiveNameParts {
  invoiceId: number
  currentFilePath?: string | null
}

export type AttachedFile =
  | { canceled: true }
  | { canceled: false; filePath: string; oldFileMovedTo: string | null; invoice: StoredRow }

export type InvoiceParseType = 'success' | 'warning' | 'danger'

/** A recognised file that waits for the user, as it is saved. */
export interface PendingInvoiceFile {
  filePath: string
  fileName?: string
  fileSize?: number
  fileHash?: string | null
  ocrEngineVersion?: string
  ruleVersion?: string
  parseType?: InvoiceParseType
  parseReason?: string
  parseDetail?: string
  parsedData?: ParsedInvoiceRow | null
  mismatchFields?: string[] | null
}

/** The same as it is listed. */
export interface PendingFileItem {
  path: string
  name: string
  size: number
  file_hash: string
  ocr_engine_version: string
  rule_version: string
  parse_type: InvoiceParseType
  parse_reason: string
  parse_detail: string
  parsedData: ParsedInvoiceRow | null
  mismatch_fields: string[] | null
}

export type InvoiceImportStatus =
  | 'AUTO_LOCAL_VERIFIED'
  | 'PENDING_AMOUNT'
  | 'PENDING_PAYEE'
  | 'NEED_PLATFORM_VERIFY'
  | 'PLATFORM_VERIFIED'
  | 'MANUAL_REVIEW'

export type PayeeMatchStatus = 'unknown' | 'exact' | 'fuzzy' | 'none'

/** The record of a recognition that stays with the invoice. */
export interface InvoiceOcrRaw {
  versions?: { ocrEngineVersion?: string; ruleVersion?: string }
  steps: InvoiceRecognitionStep[]
  merged: InvoiceParsedFields
  classification?: {
    ocrLevel: 'L1'
    importStatus: InvoiceImportStatus
    amountSource: 'qr' | 'manual' | 'structured'
    payeeMatchStatus: PayeeMatchStatus
  }
}

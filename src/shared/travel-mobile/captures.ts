/** Invoices scanned on phones, and the accounts of those who scan. */

/** The members that the cloud sends as texts and that are stored as they came. */
export const CAPTURE_TEXT_COLUMNS = [
  'status',
  'qr_raw',
  'invoice_type',
  'invoice_code',
  'invoice_no',
  'issue_date',
  'check_code',
  'seller_name',
  'seller_tax_no',
  'buyer_name',
  'buyer_tax_no',
  'remark',
  'verify_status',
  'verify_provider',
  'verify_message',
] as const

/** As the cloud delivers it: any member may be missing or of another type. */
export type MobileInvoiceCapture = Record<string, unknown>

export type CaptureSyncState = 'pending' | 'buyer_mismatch' | 'imported' | 'ignored' | 'ack_failed'

export type CaptureRow = Record<(typeof CAPTURE_TEXT_COLUMNS)[number], string | null> & {
  id: string
  tenant_id: string | null
  total_amount: number | null
  amount_without_tax: number | null
  tax_amount: number | null
  verify_result_json: string | null
  raw_json: string | null
  attachments_json: string | null
  reimburser_name: string | null
  account_subject: string | null
  version: number | null
  sync_state: CaptureSyncState
  created_at: string | null
}

export interface PendingCapture extends CaptureRow {
  verify_result: unknown
  raw: unknown
  attachments: unknown[]
  attachment_count: number
  display_amount: number | null
  proxy_payee_name: string
  seller_bank: string
  seller_account: string
  buyer_mismatch: boolean
  buyer_mismatch_message: string
}

/** Every action on captures answers those that still wait. */
export interface PendingCaptures {
  items: PendingCapture[]
}

/** The seller is paid, or somebody who paid in advance. */
export type CapturePayeeType = 'vendor' | 'advance'

export interface CaptureImportChoice {
  captureId: string
  payeeType?: CapturePayeeType
  advancePayeeName?: string
  payeeBank?: string
  payeeAccount?: string
}

export interface CaptureImportResult {
  invoiceId: number
  /** Empty when the cloud was told. */
  ackError: string
  /** The invoice was in the register already. */
  reused: boolean
}

export interface CaptureAttachmentResult {
  id: string
  fileName: string
  mimeType: string
  fileSize: number
  localPath?: string
  error?: string
}

export interface CaptureImportFailure {
  captureId: string
  invoiceNo: string
  sellerName: string
  error: string
}

export interface PendingImportSummary {
  /** Reused invoices included. */
  imported: number
  reused: number
  ackWarnings: number
  failed: CaptureImportFailure[]
}

export interface CaptureRunSummary extends PendingCaptures {
  pulled: number
  imported: number
  ackWarnings: number
  failed: number
  failures: CaptureImportFailure[]
}

export interface CapturePullSummary extends CaptureRunSummary {
  mismatched: number
}

export interface CaptureRecoverySummary extends CaptureRunSummary {
  reusedExisting: number
}

export interface CaptureUploadResult extends PendingCaptures {
  attachments: unknown[]
}

export type CaptureUploadAnswer = { canceled: true } | ({ canceled: false } & CaptureUploadResult)

export interface MobileAccount {
  id: string
  /** The phone number. */
  username: string
  display_name?: string
  account_status?: string
  binding_status?: string
  capture_count?: number
}

export interface MobileAccountForm {
  /** None for a new account. */
  id?: string
  username: string
  displayName: string
  password: string
}

export interface MobilePasswordReset {
  accountId: string
  password: string
}

/** A batch gathers invoice installments or travel registrations for one payment in the portal. */

export const MAX_BATCH_LINES = 100

/** Who is paid for what: the values of a line that its installment keeps. */
export interface BatchLineTexts {
  invoiceNo: string
  payeeName: string
  payeeBank: string
  payeeAccount: string
  reimbursementSubject: string
  summary: string
  deptEcoClass: string
  remark: string
}

export interface BatchDetailRow extends BatchLineTexts {
  /** Of the invoice or the travel registration. */
  id: number
  amount: number
  /** `invoice` or `travel`; absent means `invoice`. */
  sourceType?: string
  sourceId?: number
  sourceNo?: string
}

/** Why a batch should not be pushed unseen. */
export interface PushDoubt {
  advice: string
  /** Everybody concerned, or their invoices; absent where the advice names them itself. */
  names?: string[]
}

/** A line of a confirmed batch, as the ledgers hold it. */
export interface LedgerLine extends BatchDetailRow {
  sourceType: string
  sourceId: number
  batchNo: string
  date: string
}

export interface ReportLine extends BatchDetailRow {
  seq: number
  /** The invoice's present notes: added for showing, never stored. */
  notes?: string
}

export interface BatchVoucherRow {
  seq: number
  reimbursementSubject: string
  amount: number
  deptEcoClass: string
  summary: string
}

export const BATCH_IMPORT_COLUMNS = [
  '*单位代码',
  '*单位名称',
  '*部门经济科目代码',
  '*部门经济科目名称',
  '摘要',
  '*金额',
  '*收款账户名称',
  '*收款账户开户行',
  '*收款账户账号',
  '经办人',
  '审核人',
  '支付业务类型',
  '确认不是政府采购项目支付',
] as const

type BatchImportColumn = (typeof BATCH_IMPORT_COLUMNS)[number]

export type PortalImportRow = {
  [Column in BatchImportColumn]: Column extends '*金额' ? number : string
}

export interface UnitIdentity {
  unitCode: string
  unitName: string
  unitShort: string
}

export interface ReimbursementBatchReport extends UnitIdentity {
  batchNo: string
  date: string
  count: number
  totalAmount: number
  detailRows: ReportLine[]
  voucherRows: BatchVoucherRow[]
  importHeaders: readonly string[]
  importRows: PortalImportRow[]
  mappingNotes: string[]
  errors: string[]
}

/** What the user chose for this batch, by invoice id. */
export type BatchOverrides = Record<string, BatchOverride | undefined>

export interface BatchOverride {
  /** Of the invoice that was chosen: a sync may give its number to another one. */
  syncUid?: string
  amount?: number
  reimbursementSubject?: string
  summary?: string
  deptEcoClass?: string
}

/** What a confirmation hands back of its preparation. */
export interface PreparedPackage {
  importPath: string
  reportFingerprint: string
}

export type PreparedBatch = ReimbursementBatchReport & PreparedPackage

export type PushStatus = 'pending' | 'success' | 'failed'

export type BatchPushState = {
  import_path: string | null
  import_status: string | null
  push_status: PushStatus | null
  push_started_at: string | null
  push_finished_at: string | null
  push_message: string | null
  last_error: string | null
}

/** Without a state when its invoices were stored as already reimbursed. */
export interface BatchSummary extends Partial<BatchPushState> {
  batch_no: string
  cnt: number
  total_amount: number
  date: string
  /** Only journeys were reimbursed in it. */
  isTravelOnly?: true
  /** Unless it was never pushed, or the portal clearly refused it. */
  mayHaveArrived?: true
  /** A backup was restored in or after its month: it may have been pushed, whatever its state says. */
  isPushUntraced?: true
}

export interface ArchivedInvoiceFilter {
  yearMonth?: string
  batchNo?: string
  keyword?: string
}

export interface BatchWorkbook {
  importPath: string
  /** The recorded file was gone, or lies on the other PC. */
  regenerated: boolean
}

export interface BatchPushResultReport {
  batchNo: string
  success: boolean
  message?: string
  result?: unknown
  logPath?: string
}

export interface BatchRevertResult {
  affected: number
  /** The portal still holds the batch's records. */
  wasPushed: boolean
}

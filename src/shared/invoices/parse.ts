import type { TableRow } from '../reimbursement/tables.ts'

/** What is printed on one invoice. A member without a value is absent, never empty. */
export interface InvoiceParsedFields {
  invoiceType?: string
  invoiceCode?: string
  invoiceNo?: string
  /** As 2025-03-05. */
  issueDate?: string
  checkCode?: string
  machineCode?: string
  /** The three amounts are texts with two decimals. */
  totalAmount?: string
  amountWithoutTax?: string
  taxAmount?: string
  totalAmountCn?: string
  buyerName?: string
  buyerTaxNo?: string
  buyerAddressPhone?: string
  buyerBankAccount?: string
  sellerName?: string
  sellerTaxNo?: string
  sellerAddressPhone?: string
  sellerBankAccount?: string
  payee?: string
  reviewer?: string
  drawer?: string
  remarks?: string
  items?: InvoiceItem[]
}
export type InvoiceField = keyof InvoiceParsedFields

export interface InvoiceItem {
  name?: string
  spec?: string
  unit?: string
  quantity?: string
  unitPrice?: string
  amount?: string
  taxRate?: string
  taxAmount?: string
}

export type InvoiceSource = 'pdf' | 'ofd' | 'qr' | 'ocr' | 'api' | 'manual'

/** What one source read from one file. */
export interface InvoiceSourceResult {
  source: InvoiceSource
  fields: InvoiceParsedFields
  /** From 0 to 1. */
  confidence: number
  rawText?: string
  errors: string[]
  /** Why a file that can be read is not to be stored as one invoice. */
  whyUnfit?: string
  meta?: Record<string, unknown>
}

export interface InvoiceFieldConflict {
  field: InvoiceField
  /** The best first. */
  values: { source: InvoiceSource; value: string; confidence: number }[]
}

export type InvoiceRecognitionTier = 'A+' | 'A' | 'B' | 'C' | 'D'

/** What all sources together say of one file. */
export interface InvoiceParseResult {
  fields: InvoiceParsedFields
  results: InvoiceSourceResult[]
  confidence: number
  mismatch: InvoiceFieldConflict[]
  verify_status: 'auto' | 'pending' | 'conflict'
  /** The list of the sources, as JSON. */
  verify_source: string
  isComplete: boolean
  missingRequiredFields: InvoiceField[]
  meta: {
    tier: InvoiceRecognitionTier
    fieldSources: Partial<Record<InvoiceField, InvoiceSource>>
  }
}

export interface InvoiceRecognitionStep {
  /** A source, or "platform_verify". */
  step: string
  status: 'success' | 'partial' | 'fail' | 'not_called'
  fields: InvoiceParsedFields
  confidence?: number
  errors?: string[]
  rawText?: string
  engine?: unknown
  timeMs?: unknown
  reason?: string
}

/** An invoice before it is stored: the columns that a parse fills, and any others. */
export type ParsedInvoiceRow = TableRow & {
  invoice_code?: string
  invoice_no?: string
  invoice_date?: string
  amount?: number
  tax_amount?: number
  total_amount?: number
  pay_amount?: number
  seller_name?: string
  payee_name?: string
  payee_bank?: string
  payee_account?: string
  remark?: string
  notes?: string
  qr_raw?: string
  /** An `InvoiceOcrRaw`, as JSON. */
  ocr_raw?: string
}

/** All that the recognition queue needs to classify and store a file. */
export interface InvoiceProcessResult {
  filePath: string
  fileHash: string | null
  fileSize: number
  parsedFields: InvoiceParsedFields
  /** The columns on which the sources disagree. */
  mismatchFields: string[]
  steps: InvoiceRecognitionStep[]
  invoiceData: ParsedInvoiceRow
  whyUnfit?: string
  qrFields: InvoiceParsedFields
  qrSuccess: boolean
  qrAmount?: number
  structuredParseSucceeded: boolean
}

export const REQUIRED_INVOICE_FIELDS: readonly InvoiceField[] = [
  'invoiceNo',
  'issueDate',
  'sellerName',
  'totalAmount',
]

export function withoutEmptyMembers<Members extends object>(members: Members): Members {
  const hasValue = (value: unknown) => (Array.isArray(value) ? value.length : (value ?? '') !== '')
  return Object.fromEntries(
    Object.entries(members).filter(([, value]) => hasValue(value)),
  ) as Members
}

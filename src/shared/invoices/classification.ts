/*
 * Sorts imported invoices by how well payee and amount were recognized, and words the reason why
 * one has to wait. `classifyInvoiceImport` chooses the amount and has `decide` turn it and the
 * payee match into a status with a note. `pendingReasonText` combines that result with what the
 * row and the recognition steps lack. `isAutoSaveable` reads the status from the row itself, so it
 * has to be put there first.
 */
import { withoutBlanks } from '../text.ts'
import type { InvoiceImportStatus, InvoiceOcrRaw, PayeeMatchStatus } from './intake.ts'
import { importStatusLabel } from './labels.ts'
import type { InvoiceRecognitionStep, ParsedInvoiceRow } from './parse.ts'
import { withAsciiLettersAndDigits } from './text/forms.ts'

export type InvoiceImportClassification = NonNullable<InvoiceOcrRaw['classification']> & {
  notes: string[]
}

interface ImportFacts {
  qrAmount?: number
  totalAmount?: number
  invoiceNo?: string
  payeeMatchStatus: PayeeMatchStatus
  largeAmount: number
}

const AUTO_SAVE_IMPORT_STATUSES: unknown[] = ['AUTO_LOCAL_VERIFIED', 'PENDING_PAYEE']

/**
 * An unmatched payee does not prevent saving, a missing total does: it becomes NaN, which is not
 * above zero.
 */
export function isAutoSaveable(row: ParsedInvoiceRow): boolean {
  return AUTO_SAVE_IMPORT_STATUSES.includes(row.import_status) && Number(row.total_amount) > 0
}

export function isPayeeMatched(status: PayeeMatchStatus): boolean {
  return status === 'exact' || status === 'fuzzy'
}

/**
 * Only the brackets go, their content stays: 甲（乙） and 甲乙 are the same payee.
 */
export function normalizePayeeName(name: unknown): string {
  return withAsciiLettersAndDigits(withoutBlanks(name).replace(/[（()）]/g, ''))
}

export function classifyInvoiceImport(facts: ImportFacts): InvoiceImportClassification {
  const { qrAmount = 0, totalAmount = 0, invoiceNo, payeeMatchStatus } = facts
  // A QR amount above zero goes before the total: with 120 in the code and 100 as total, 120 is
  // judged. Zero or none falls back to the total.
  const isFromQr = qrAmount > 0
  const [importStatus, note] = decide(facts, isFromQr ? qrAmount : totalAmount, isFromQr)
  return {
    ocrLevel: 'L1',
    importStatus,
    amountSource: isFromQr ? 'qr' : 'manual',
    payeeMatchStatus,
    notes: [invoiceNo ? '' : '发票号码未识别', note].filter(Boolean),
  }
}

export function pendingReasonText(
  { importStatus, payeeMatchStatus }: InvoiceImportClassification,
  row: ParsedInvoiceRow,
  steps: InvoiceRecognitionStep[],
): string {
  // Without a qr step this is undefined, and neither QR reason is given.
  const qrStatus = steps.find(({ step }) => step === 'qr')?.status
  const lacks = [
    qrStatus === 'fail' && 'QR码未识别',
    qrStatus === 'not_called' && '非图片',
    !row.seller_name && '缺销售方',
    !row.total_amount && '缺金额',
    !row.invoice_no && '缺发票号',
    payeeMatchStatus === 'none' && '收款人未匹配',
  ].filter(Boolean)
  // This text tells why a row waits, so the label of a verified status would contradict it.
  const label =
    importStatus === 'AUTO_LOCAL_VERIFIED' ? '需手工处理' : importStatusLabel(importStatus)
  return lacks.length ? `${label}: ${lacks.join('、')}` : label
}

function decide(
  { payeeMatchStatus, largeAmount }: ImportFacts,
  amount: number,
  isFromQr: boolean,
): [status: InvoiceImportStatus, note: string] {
  if (isPayeeMatched(payeeMatchStatus))
    return amount > 0
      ? ['AUTO_LOCAL_VERIFIED', isFromQr ? '' : '金额未经QR校验，入库后请复核']
      : ['PENDING_AMOUNT', '未识别到金额，请人工补录']
  if (payeeMatchStatus === 'none')
    return amount > 0
      ? ['PENDING_PAYEE', '收款人未匹配银行账号库，入库后待确认收款人']
      : ['MANUAL_REVIEW', '收款人未匹配且未识别到金额，需人工补录']
  // Left are the match statuses other than exact, fuzzy and none. An amount equal to the limit
  // still goes to manual review.
  return amount > largeAmount
    ? ['NEED_PLATFORM_VERIFY', `大额(>${largeAmount})且未识别销售方，建议平台查验`]
    : ['MANUAL_REVIEW', '销售方未识别，需人工补录']
}

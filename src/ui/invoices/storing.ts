/** The steps by which the page stores an invoice, with or without a file of the import folder. */

import type { InvoiceRecord } from '../../shared/invoices/form-record.ts'
import type { InvoiceDuplicateMatch } from '../../shared/invoices/intake.ts'
import { api } from '../bridge.ts'
import { answerOf, quietly } from './requests.ts'

type Insertion =
  | { outcome: 'stored'; id: number; invoice: InvoiceRecord }
  | ({ outcome: 'duplicate' } & InvoiceDuplicateMatch)
  | { outcome: 'not-archived' | 'refused'; error: string }

/** The file is copied into the archive first; the copy goes again when the invoice is refused. */
export async function insertInvoice(record: InvoiceRecord, sourceFile = ''): Promise<Insertion> {
  const invoice = { ...record }
  if (sourceFile) {
    const { qr_raw: qrRaw, invoice_no: invoiceNo, invoice_code: invoiceCode } = invoice
    const copy = await answerOf(
      api.invoice.archiveFile(sourceFile, { qrRaw, invoiceNo, invoiceCode }),
    )
    if ('existing' in copy) return { outcome: 'duplicate', ...copy }
    if (!copy.success) return { outcome: 'not-archived', error: copy.error }
    invoice.file_path = copy.data
    invoice.file_hash = copy.hash
  }
  const answer = await answerOf(api.crud.insert('invoice', invoice))
  if (answer.success) return { outcome: 'stored', id: answer.data, invoice }
  if (sourceFile && invoice.file_path) await quietly(api.invoice.deleteFile(invoice.file_path))
  return { outcome: 'refused', error: answer.error }
}

/** The core points the invoice to the new name. If it fails, the old name does as well. */
export async function nameFileAfterInvoice(invoice: InvoiceRecord) {
  const { file_path: filePath, invoice_date, invoice_no, seller_name } = invoice
  const parts = { invoiceDate: invoice_date, invoiceNo: invoice_no, sellerName: seller_name }
  if (filePath) await quietly(api.invoice.renameArchive({ filePath, ...parts }))
}

/** The database's own words name the column. */
export function knownNumberRefusal(error: string): string | undefined {
  return error.includes('invoice_no') ? '该发票号码已存在' : undefined
}

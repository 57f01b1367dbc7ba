import type {
  InvoiceDuplicateLayer,
  InvoiceDuplicateMatch,
  InvoiceKeys,
} from '../../shared/invoices/intake.ts'
import type { Connection } from '../app/database/index.ts'
import { nullIfBlank } from '../reimbursement/index.ts'

interface HardDuplicateKeys extends InvoiceKeys {
  fileHash?: string | null
  excludeId?: number
}

/** The invoice that is for certain the same: by its QR code, its file, or its number and code. */
export function findHardDuplicate(
  db: Connection,
  { qrRaw, fileHash, invoiceNo, invoiceCode, excludeId = -1 }: HardDuplicateKeys,
): InvoiceDuplicateMatch | null {
  const layers: [layer: InvoiceDuplicateLayer, condition: string, values: (string | null)[]][] = [
    ['qr_raw', 'qr_raw = ?', [nullIfBlank(qrRaw)]],
    ['file_hash', 'file_hash = ?', [nullIfBlank(fileHash)]],
    [
      'invoice_no',
      `invoice_no = ? AND IFNULL(invoice_code, '') = ?`,
      [nullIfBlank(invoiceNo), nullIfBlank(invoiceCode) ?? ''],
    ],
  ]
  for (const [layer, condition, values] of layers) {
    // A blank key is NULL, which equals nothing.
    const existing = db.get<InvoiceDuplicateMatch['existing']>(
      `
      SELECT id, invoice_no, seller_name, file_path
      FROM invoice
      WHERE ${condition} AND id <> ?
      ORDER BY id`,
      [...values, excludeId],
    )
    if (existing) return { layer, existing }
  }
  return null
}

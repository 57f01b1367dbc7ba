/** What keeps a file that can be read from being stored as one invoice. */

import { distinct } from '../../../shared/lists.ts'

/** Real invoices have less than 40,000 signs. */
const MAX_TEXT_LENGTH = 1_000_000

/** Its message is for the user, and nothing that was read of the file is kept. */
export class UnfitInvoiceFileError extends Error {}

export function assertIsNoTextBomb(text: string) {
  if (text.length > MAX_TEXT_LENGTH)
    throw new UnfitInvoiceFileError(
      '文件里的文字超过 100 万字，不像正常的发票，没有读取。请核对来源，确认是发票后手工录入',
    )
}

export function assertIsOneInvoice(invoiceNumbers: string[]) {
  const numbers = distinct(invoiceNumbers)
  if (numbers.length > 1)
    throw new UnfitInvoiceFileError(
      `文件里有 ${numbers.length} 张发票（号码 ${numbers.join('、')}），请拆成每张一个文件后重新放入`,
    )
}

/*
 * Gives a registered invoice a file that the user chooses. The row is read first, then the dialog
 * opens, the chosen file is copied into the archive, and `exchangeFile` points the row at the copy
 * and moves the old file to the trash. The row as read before the dialog is handed along, so that
 * a change made in the meantime is noticed. When the exchange fails, the old file is moved back
 * and the copy deleted.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { INVOICE_FILE_EXTENSIONS } from '../../shared/invoices/files.ts'
import type { AttachedFile, AttachFileRequest } from '../../shared/invoices/intake.ts'
import { type StoredRow, textOf } from '../../shared/reimbursement/tables.ts'
import { messageOf } from '../../shared/text.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { digestOfFile } from '../app/digests.ts'
import { shell } from '../app/environment.ts'
import { isFile } from '../app/files.ts'
import {
  moveInvoiceFileToTrash,
  repos,
  restoreInvoiceFileFromTrash,
} from '../reimbursement/index.ts'
import { copyIntoArchive } from './archive.ts'

/** Asks for a file and makes it the invoice's own; the one it had goes to the trash. */
export async function attachFileToRecord(request: AttachFileRequest): Promise<AttachedFile> {
  const id = Number(request?.invoiceId)
  // Written as a negation so that NaN is refused too: a missing request gives Number(undefined),
  // and NaN > 0 is false.
  if (!(id > 0)) throw new Error('发票ID无效')
  const invoice = repos.invoice.findById(await getDatabase(), id)
  if (!invoice) throw new Error('发票记录已不存在，请刷新列表')
  const chosen = await chooseInvoiceFile(Boolean(request.currentFilePath))
  return chosen
    ? exchangeFile(invoice, copyIntoArchive(chosen, request, 'mobile_uploads'))
    : { canceled: true }
}

/** Nothing when the dialog is cancelled. */
export async function askForInvoiceFile(title = '选择发票图片或文件'): Promise<string | undefined> {
  const [file] = await shell().showOpenDialog({
    title,
    filters: [
      { name: '发票文件', extensions: ['jpg', 'jpeg', 'png', 'webp', 'bmp', 'pdf', 'ofd'] },
    ],
  })
  return file
}

async function chooseInvoiceFile(isReplacing: boolean): Promise<string | undefined> {
  const file = await askForInvoiceFile(isReplacing ? '选择新的发票图片或文件' : undefined)
  if (!file) return undefined
  if (!INVOICE_FILE_EXTENSIONS.includes(path.extname(file).toLowerCase()))
    throw new Error('仅支持图片、PDF 或 OFD 发票文件')
  if (!isFile(file)) throw new Error('选择的文件不存在')
  return file
}

async function exchangeFile(before: StoredRow, filePath: string): Promise<AttachedFile> {
  const oldPath = textOf(before.file_path)
  // Declared outside the `try` because the `catch` needs it: it is set only once the old file has
  // moved.
  let oldFileMovedTo: string | null = null
  try {
    const hash = await digestOfFile(filePath)
    const invoice = await transact((db) => {
      // The dialog can stay open for long; a difference in any column since then stops the
      // exchange before the row is written.
      if (!isDeepStrictEqual(repos.invoice.findById(db, before.id), before))
        throw new Error('发票记录已变化，请刷新后重新选择附件')
      repos.invoice.update(db, before.id, { file_path: filePath, file_hash: hash })
      if (path.resolve(oldPath) !== filePath) oldFileMovedTo = moveInvoiceFileToTrash(oldPath)
      return repos.invoice.findById(db, before.id) as StoredRow
    })
    return { canceled: false, filePath, oldFileMovedTo, invoice }
  } catch (failure) {
    try {
      // The old file comes back before the copy is deleted. If the restore throws, the copy is
      // still there, and the error names both paths.
      if (oldFileMovedTo) restoreInvoiceFileFromTrash(oldFileMovedTo, oldPath)
      rmSync(filePath, { force: true })
    } catch (cause) {
      throw new Error(
        `附件保存失败，自动还原未完成。旧附件备份：${oldFileMovedTo || oldPath || '无'}；新附件：${filePath}。${messageOf(failure)}；${messageOf(cause)}`,
        { cause },
      )
    }
    throw failure
  }
}

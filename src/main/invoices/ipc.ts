/*
 * Connects the `invoice` requests to the functions that do the work. Wrappers turn a result into
 * an answer with `success`: `withData` puts it under `data`, while `inEnvelope` lays its fields
 * into the answer itself. A path to be queued, archived or saved as pending must lie in the watch
 * folder; for parsing and opening, the roots from `invoiceFileRoots` count.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type {
  ArchiveFileAnswer,
  InvoiceKeys,
  PendingInvoiceFile,
  RegisteredFile,
} from '../../shared/invoices/intake.ts'
import type { InvoiceParseResult } from '../../shared/invoices/parse.ts'
import { groupedRequests } from '../../shared/requests/index.ts'
import { getDatabase } from '../app/database/index.ts'
import { digestOfFile } from '../app/digests.ts'
import { isFile } from '../app/files.ts'
import { getWatchDir } from '../app/instance/index.ts'
import { handle } from '../app/requests/index.ts'
import {
  assertPathInAllowedRoots,
  inEnvelope,
  invoiceFileRoots,
  listSoftDuplicates,
  moveInvoiceFileToTrash,
  openWithSystem,
  withData,
} from '../reimbursement/index.ts'
import { archiveAndRename, renameArchive } from './archive.ts'
import { attachFileToRecord } from './attachment.ts'
import { findHardDuplicate } from './duplicates.ts'
import { listPendingFiles, removePendingFileRecord, savePendingFile } from './recognition/caches.ts'
import { getInvoiceProcessor } from './recognition/queue.ts'
import { parseInvoiceFileInBackground } from './recognition/worker-client.ts'
import { assertInWatchDir, quarantineFile, removeFromWatchDir, sizeOfFile } from './watch-files.ts'
import { scanWatchDir, startWatch } from './watcher.ts'

export function registerInvoiceIpc() {
  const requests = groupedRequests.invoice
  handle(requests.getWatchDir, withData(getWatchDir))
  handle(requests.scanWatchDir, withData(scanWatchDir))
  handle(requests.startWatch, withData(startWatch))
  handle(requests.removeFromWatch, inEnvelope(removeFromWatchDir))
  handle(requests.quarantineFromWatch, withData(quarantineFile))

  // Not wrapped here, since `enqueueProcess` and, further down, `archiveFile` shape their own
  // answers around a wrapped call.
  handle(requests.enqueueProcess, enqueueProcess)
  handle(requests.parseFile, withData(parseFile))
  handle(requests.getPendingFiles, withData(listPendingFiles))
  handle(requests.removePendingFile, inEnvelope(removePendingFileRecord))
  handle(requests.savePendingFileState, inEnvelope(savePendingFileState))
  handle(
    requests.findSoftDuplicates,
    withData(async (query) => listSoftDuplicates(await getDatabase(), query ?? {})),
  )

  handle(requests.archiveFile, archiveFile)
  handle(requests.renameArchive, inEnvelope(renameArchive))
  handle(requests.attachFileToRecord, withData(attachFileToRecord))
  handle(
    requests.deleteFile,
    inEnvelope((file) => ({ data: moveInvoiceFileToTrash(file) ?? undefined })),
  )
  handle(
    requests.openFile,
    inEnvelope((file) => openWithSystem(assertIsInvoiceFile(file))),
  )
}

/**
 * The wrapper reports success once the queue has answered, even if the queue declined the file.
 * Such an answer is turned into a failure: `accepted: false` becomes `success: false`, with the
 * queue's reason as `error`, and `data` is kept for the caller.
 */
async function enqueueProcess(filePath: string) {
  const enqueue = withData(() =>
    getInvoiceProcessor().enqueue(filePath ? assertInWatchDir(filePath, '待识别文件') : ''),
  )
  const answer = await enqueue()
  if (!answer.success || answer.data.accepted) return answer
  return { success: false as const, data: answer.data, error: answer.data.reason ?? '' }
}

/** The copy gets its descriptive name later, from `renameArchive`. */
async function archiveFile(filePath: string, keys?: InvoiceKeys): Promise<ArchiveFileAnswer> {
  // The three keys are picked by name, because `archiveAndRename` spreads what it gets into the
  // duplicate search, where a stray `excludeId` would leave an invoice out.
  const { qrRaw, invoiceNo, invoiceCode } = keys ?? {}
  const archive = inEnvelope(() =>
    archiveAndRename(
      assertInWatchDir(filePath, '待归档文件'),
      { qrRaw, invoiceNo, invoiceCode },
      {},
    ),
  )
  const answer = await archive()
  if (!answer.success) return answer
  // A duplicate arrives as a result, not as an exception, so it is made a failure here, with the
  // `layer` that matched and the `existing` invoice beside the message.
  return answer.duplicate
    ? { success: false, duplicate: true, error: '已存在重复发票', ...answer.duplicate }
    : { success: true, data: answer.archivedPath, hash: answer.hash }
}

async function parseFile(filePath: string): Promise<InvoiceParseResult | RegisteredFile> {
  if (typeof filePath !== 'string' || !filePath) throw new Error('filePath 不能为空')
  const file = assertIsInvoiceFile(filePath)
  if (!existsSync(file)) throw new Error(`文件不存在：${file}`)
  // A digest that fails is not fatal: the error is dropped, and the file can still be parsed.
  const hash = await digestOfFile(file).catch(() => '')
  // Before the file is read only its content is known, so of the three searches just the one by
  // hash has a key.
  const registered = findHardDuplicate(await getDatabase(), { fileHash: hash })
  if (registered) return { duplicate: true, hash, ...registered }

  console.info('[invoice] 开始识别:', file)
  const parsed = await parseInvoiceFileInBackground(file)
  console.info('[invoice] 识别结果:', {
    fields: parsed.fields,
    status: parsed.verify_status,
    conflicts: parsed.mismatch.length,
    sources: parsed.results.map((it) => [it.source, Object.keys(it.fields).length, it.errors]),
  })
  return parsed
}

/**
 * What is measured here wins over what the page sent, because later spreads replace earlier
 * fields. If the file is gone, size and hash stay as the record has them.
 */
async function savePendingFileState(record: PendingInvoiceFile) {
  const filePath = assertInWatchDir(record?.filePath, '待处理文件')
  await savePendingFile({
    ...record,
    filePath,
    fileName: record.fileName || path.basename(filePath),
    ...(isFile(filePath) && {
      fileSize: sizeOfFile(filePath),
      fileHash: await digestOfFile(filePath),
    }),
  })
}

function assertIsInvoiceFile(filePath: unknown): string {
  return assertPathInAllowedRoots(filePath, invoiceFileRoots(), '发票文件')
}

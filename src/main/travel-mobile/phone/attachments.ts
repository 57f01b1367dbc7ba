/** The pictures and files of a capture: down into the invoice archive, and up to the cloud. */

import { mkdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { buildArchiveFileName, INVOICE_FILE_EXTENSIONS } from '../../../shared/invoices/files.ts'
import { isRecord } from '../../../shared/json.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { readCloudNumber } from '../../../shared/travel-mobile/capture-reading.ts'
import type {
  CaptureAttachmentResult,
  CaptureUploadResult,
  PendingCapture,
} from '../../../shared/travel-mobile/captures.ts'
import { now } from '../../app/clock.ts'
import { transact } from '../../app/database/index.ts'
import { isFile, replaceFile, uniqueVersionedPath } from '../../app/files.ts'
import { getInvoiceFilesDir } from '../../app/instance/index.ts'
import { askCloud, fetchCloudBytes, listOf } from './cloud.ts'
import { captureCloudConfig, type MobileSyncConfig } from './config.ts'
import { editCapture, listPendingCaptures, upsertMobileCapture } from './store.ts'

/** The system opens an invoice's file by its extension: a phone must not hand us a program. */
const HARMLESS_EXTENSIONS = [...INVOICE_FILE_EXTENSIONS, '.gif', '.heic']

/**
 * Read in both directions: an upload looks up the type by extension, and a download without an
 * extension looks up the extension by type. The first extension listed is the one given, so
 * image/jpeg becomes '.jpg'.
 */
const FILE_TYPES = [
  { extensions: ['.jpg', '.jpeg'], mimeType: 'image/jpeg' },
  { extensions: ['.png'], mimeType: 'image/png' },
  { extensions: ['.webp'], mimeType: 'image/webp' },
  { extensions: ['.bmp'], mimeType: 'image/bmp' },
  { extensions: ['.pdf'], mimeType: 'application/pdf' },
]

/** An attachment that fails does not stop the others: its result says why. */
export async function downloadCaptureAttachments(
  capture: PendingCapture,
  onFailure: (error: unknown) => void,
): Promise<CaptureAttachmentResult[]> {
  // Nothing to fetch means no settings are read and no folder is made.
  if (!capture.attachments.length) return []
  const config = await configOfCapture(capture)
  // One folder per month of the download, not of the invoice, with the month taken in UTC: a clock
  // at noon on 20 March 2024 gives mobile/2024-03.
  const folder = path.join(getInvoiceFilesDir(), 'mobile', now().toISOString().slice(0, 7))
  mkdirSync(folder, { recursive: true })

  const results: CaptureAttachmentResult[] = []
  // One after another, so that each free path is chosen after the previous file has been written.
  // The number follows the place in the list and counts failures too: if the first fails, the
  // second is still 手机附件2.
  for (const [index, listed] of capture.attachments.entries()) {
    const ordinalName = `手机附件${index + 1}`
    const attachment = describeAttachment(listed, ordinalName)
    try {
      // The bytes come before the path is chosen, so a failed download leaves no file behind.
      const bytes = await fetchAttachment(config, capture.id, attachment.id)
      const fileName = archiveName(capture, ordinalName) + extensionOf(attachment)
      const localPath = uniqueVersionedPath(folder, fileName)
      replaceFile(localPath, bytes)
      // The size actually received replaces the one the cloud had listed.
      results.push({ ...attachment, localPath, fileSize: bytes.length })
    } catch (error) {
      // An error thrown by onFailure itself isn't caught and would end the whole download.
      onFailure(error)
      results.push({ ...attachment, error: messageOf(error) })
    }
  }
  return results
}

export async function uploadCaptureAttachment(
  captureId: string,
  filePath: string,
): Promise<CaptureUploadResult> {
  const id = toTrimmedText(captureId)
  if (!id) throw new Error('缺少扫码记录ID')
  // Both checks come before the cloud is called, so a wrong choice sends nothing.
  if (!isFile(filePath)) throw new Error('附件文件不存在')
  const { capture, attachments } = await askCloud(await captureCloudConfig(), {
    path: ['invoice-captures', id, 'attachments'],
    form: await formWithFile(filePath),
    label: '附件上传失败',
  })
  // Opened only after the cloud has answered, so no transaction waits on the network. A full
  // capture is stored as a whole; a bare attachment list replaces just that column; with neither,
  // nothing is written.
  await transact((db) => {
    if (isRecord(capture)) upsertMobileCapture(db, capture)
    else if (Array.isArray(attachments))
      editCapture(db, id, { attachments_json: JSON.stringify(attachments) })
  })
  return { attachments: listOf(attachments), items: await listPendingCaptures() }
}

/** A capture that came from the demo tenant can be reached only there. */
export async function configOfCapture(capture: PendingCapture): Promise<MobileSyncConfig> {
  // The tenant stored with the capture wins over the configured one, which serves when the capture
  // names none.
  const config = await captureCloudConfig()
  return { ...config, tenantId: toTrimmedText(capture.tenant_id) || config.tenantId }
}

/**
 * Object() turns null into an empty object, so a broken entry doesn't throw here, outside the
 * caller's try. It ends up with the ordinal name and size 0 instead.
 */
function describeAttachment(listed: unknown, ordinalName: string): CaptureAttachmentResult {
  const { id, file_name, mime_type, file_size } = Object(listed)
  return {
    id: toTrimmedText(id),
    fileName: toTrimmedText(file_name) || ordinalName,
    mimeType: toTrimmedText(mime_type),
    fileSize: readCloudNumber(file_size) ?? 0,
  }
}

/**
 * An empty id throws at once rather than through the promise. Since the call sits inside the
 * caller's try, that still counts as the failure of this one attachment.
 */
function fetchAttachment(config: MobileSyncConfig, captureId: string, id: string) {
  if (!id) throw new Error('缺少附件ID')
  return fetchCloudBytes(config, {
    path: ['invoice-captures', captureId, 'attachments', id],
    label: '附件下载失败',
  })
}

/**
 * The ordinal keeps the files of one invoice apart, and is the whole name when no archive name can
 * be built.
 */
function archiveName(capture: PendingCapture, ordinalName: string): string {
  const parts = {
    invoiceDate: toTrimmedText(capture.issue_date),
    invoiceNo: toTrimmedText(capture.invoice_no),
    sellerName: toTrimmedText(capture.seller_name),
  }
  return buildArchiveFileName(parts, `_${ordinalName}`) ?? ordinalName
}

/**
 * An extension in the name decides alone, even against the type: '发票.exe' sent as image/png
 * becomes '.bin', while 'scan.JPG' becomes '.jpg'.
 */
function extensionOf({ fileName, mimeType }: CaptureAttachmentResult): string {
  const given = path.extname(fileName).toLowerCase()
  if (given) return HARMLESS_EXTENSIONS.includes(given) ? given : '.bin'
  // Looks for the extension without its dot inside the type, so 'application/PDF' gives '.pdf'. A
  // missing or unlisted type ends as '.bin'.
  const isNamed = (extension: string) => mimeType.toLowerCase().includes(extension.slice(1))
  return FILE_TYPES.find(({ extensions }) => extensions.some(isNamed))?.extensions[0] ?? '.bin'
}

/**
 * Only the base name goes along, not the local folder. An extension outside the table, such as
 * '.ofd', is sent as application/octet-stream.
 */
async function formWithFile(filePath: string): Promise<FormData> {
  const extension = path.extname(filePath).toLowerCase()
  const known = FILE_TYPES.find(({ extensions }) => extensions.includes(extension))
  const type = known?.mimeType ?? 'application/octet-stream'
  const form = new FormData()
  form.set('file', new Blob([await readFile(filePath)], { type }), path.basename(filePath))
  return form
}

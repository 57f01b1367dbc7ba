/*
 * Tells what kind of invoice file a path holds, from its extension, its first bytes and, for a zip
 * not named `.ofd`, its entry names. The size is checked before the file is opened. The flags do
 * not exclude each other: zip bytes under a `.pdf` name set both `isPdf` and `isZipLike`, so the
 * caller's order of asking matters.
 */
import { open, stat } from 'node:fs/promises'
import path from 'node:path'
import { IMAGE_INVOICE_EXTENSIONS } from '../../../shared/invoices/files.ts'
import { visitSafeZip } from '../../app/zip/index.ts'

const MIB = 1024 * 1024
export const INVOICE_ZIP_LIMITS = {
  maxArchiveBytes: 128 * MIB,
  maxEntries: 2048,
  maxEntryBytes: 64 * MIB,
  maxTotalBytes: 512 * MIB,
}

export type InvoiceFileSniff = Awaited<ReturnType<typeof sniffInvoiceFile>>

/** What the name and the first bytes say of a file. Fails when it is missing or beyond the limits. */
export async function sniffInvoiceFile(filePath: string) {
  const { size } = await stat(filePath)
  const { maxArchiveBytes } = INVOICE_ZIP_LIMITS
  if (size > maxArchiveBytes)
    throw new Error(`发票文件过大（${inMib(size)} MB），最多允许 ${inMib(maxArchiveBytes)} MB`)
  const ext = path.extname(filePath).toLowerCase()
  const magicHex = await readFirstBytes(filePath)
  const isZipLike = /^504b(?:0304|0506|0708)/.test(magicHex)
  return {
    ext,
    magicHex,
    isPdf: ext === '.pdf' || magicHex.startsWith('25504446'),
    isZipLike,
    isOfd: ext === '.ofd' || (isZipLike && (await looksLikeOfdArchive(filePath))),
    isImage: IMAGE_INVOICE_EXTENSIONS.includes(ext) || /^(?:89504e47|ffd8ff|424d)/.test(magicHex),
  }
}

async function readFirstBytes(filePath: string): Promise<string> {
  await using file = await open(filePath)
  // The buffer starts as zeros, so a file shorter than 16 bytes still gives 32 hex digits, padded
  // at the end.
  const { buffer } = await file.read(Buffer.alloc(16), 0, 16, 0)
  return buffer.toString('hex')
}

async function looksLikeOfdArchive(filePath: string): Promise<boolean> {
  let isOfd = false
  await visitSafeZip(filePath, '发票压缩包', INVOICE_ZIP_LIMITS, ({ fileName }) => {
    // One hit is enough: `a/OFD.xml` and `Doc_0/x.xml` count, `myOFD.xml` does not.
    isOfd ||= /(?:^|\/)(?:OFD\.xml$|Doc_\d+\/)/i.test(fileName)
  })
  return isOfd
}

function inMib(bytes: number): string {
  return (bytes / MIB).toFixed(1)
}

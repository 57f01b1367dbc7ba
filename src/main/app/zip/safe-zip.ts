import { stat } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { crc32 } from 'node:zlib'
import {
  type Entry,
  fromBufferPromise,
  getFileNameLowLevel,
  openPromise,
  type ZipFile,
} from 'yauzl'
import { messageOf } from '../../../shared/text.ts'

export interface SafeZipLimits {
  maxArchiveBytes: number
  /** Directories count too. */
  maxEntries: number
  /** Of the content as declared, unpacked. */
  maxEntryBytes: number
  maxTotalBytes: number
}

export interface SafeZipEntry {
  fileName: string
  isDirectory: boolean
  compressedSize: number
  uncompressedSize: number
  modifiedAt: Date
  /** The checksum of the content as the archive declares it; `verifyZipChecksum` compares it. */
  crc32: number
}

/** Gets every entry in turn. Whoever opens one reads its stream to the end before returning. */
export type SafeZipVisitor = (
  entry: SafeZipEntry,
  open: () => Promise<Readable>,
) => void | Promise<void>

/**
 * The only way in which an archive is read: entry by entry, refusing what could fill the memory or
 * the disk or lead out of its folder. `label` names the archive in every message ("同步数据包").
 */
export async function visitSafeZip(
  source: string | Uint8Array,
  label: string,
  limits: SafeZipLimits,
  visit?: SafeZipVisitor,
): Promise<{ entries: number; totalBytes: number }> {
  const archiveBytes = typeof source === 'string' ? (await stat(source)).size : source.byteLength
  if (archiveBytes > limits.maxArchiveBytes)
    throw new Error(`${label}过大，最多允许 ${(limits.maxArchiveBytes / 1024 ** 3).toFixed(1)} GB`)

  let entries = 0
  let totalBytes = 0
  const zip = await openZip(source, label)
  for await (const rawEntry of entriesOf(zip, label)) {
    entries += 1
    if (entries > limits.maxEntries)
      throw new Error(`${label}包含的文件过多，最多允许 ${limits.maxEntries} 个条目`)
    const entry = checkedEntry(rawEntry, label, limits)
    if (!entry.isDirectory) totalBytes += entry.uncompressedSize
    if (totalBytes > limits.maxTotalBytes || !Number.isSafeInteger(totalBytes))
      throw new Error(`${label}解压后的总大小超过安全上限`)
    if (visit) await visitEntry(zip, rawEntry, entry, label, visit)
  }
  return { entries, totalBytes }
}

/** Reads an entry through and compares its checksum, which no workbook reader does by itself. */
export const verifyZipChecksum: SafeZipVisitor = async (entry, open) => {
  if (entry.isDirectory) return
  let checksum = 0
  for await (const chunk of await open()) checksum = crc32(chunk, checksum)
  if (checksum !== entry.crc32)
    throw new Error(`“${entry.fileName}”的内容已损坏，请重新取得该文件后再试`)
}

function checkedEntry(rawEntry: Entry, label: string, limits: SafeZipLimits): SafeZipEntry {
  if (rawEntry.isEncrypted()) throw new Error(`${label}包含加密条目，已拒绝读取`)
  const fileName = getFileNameLowLevel(
    rawEntry.generalPurposeBitFlag,
    rawEntry.fileNameRaw,
    rawEntry.extraFields,
    true,
  )
  if (/\\|^\/|^[a-z]:/i.test(fileName) || fileName.split('/').includes('..'))
    throw new Error(`${label}包含非法路径：${fileName}`)
  const { compressedSize, uncompressedSize, crc32 } = rawEntry
  if (!Number.isSafeInteger(uncompressedSize) || uncompressedSize > limits.maxEntryBytes)
    throw new Error(`${label}中的“${fileName}”解压后过大或大小无效`)
  return {
    fileName,
    isDirectory: fileName.endsWith('/'),
    compressedSize,
    uncompressedSize,
    modifiedAt: rawEntry.getLastModDate(),
    crc32,
  }
}

async function visitEntry(
  zip: ZipFile,
  rawEntry: Entry,
  entry: SafeZipEntry,
  label: string,
  visit: SafeZipVisitor,
) {
  let isOpened = false
  let content: Readable | undefined
  let damage: Error | undefined
  const open = async () => {
    if (entry.isDirectory) throw new Error('目录条目不能读取内容')
    if (isOpened) throw new Error(`压缩条目被重复读取：${entry.fileName}`)
    isOpened = true
    content = await zip.openReadStreamPromise(rawEntry).catch((cause) => {
      throw damagedArchive(label, cause)
    })
    return content.once('error', (error: NodeJS.ErrnoException) => {
      // A pipeline also tells the content that its target cannot be written.
      if (!error.syscall || error.syscall === 'read') damage = error
    })
  }
  try {
    await visit(entry, open)
  } catch (error) {
    throw error === damage ? damagedArchive(label, error) : error
  } finally {
    // A stream left half read would keep the archive open, and Windows could not delete it.
    content?.destroy()
  }
}

async function openZip(source: string | Uint8Array, label: string): Promise<ZipFile> {
  // Names are decoded and judged here, not by the reader, whose refusals are not for users.
  const options = { decodeStrings: false }
  try {
    const zip = await (typeof source === 'string'
      ? openPromise(source, options)
      : fromBufferPromise(Buffer.from(source.buffer, source.byteOffset, source.length), options))
    // What fails while an archive is being closed has no consequence.
    return zip.on('error', () => {})
  } catch (cause) {
    throw damagedArchive(label, cause)
  }
}

async function* entriesOf(zip: ZipFile, label: string): AsyncGenerator<Entry> {
  const entries = zip.eachEntry()
  try {
    while (true) {
      const next = await entries.next().catch((cause) => {
        throw damagedArchive(label, cause)
      })
      if (next.done) return
      yield next.value
    }
  } finally {
    await entries.return?.()
  }
}

function damagedArchive(label: string, cause: unknown): Error {
  const reason = messageOf(cause)
  return new Error(
    /strong encryption/.test(reason)
      ? `${label}包含加密条目，已拒绝读取`
      : `${label}已损坏或不是有效的压缩包（${reason}）`,
    { cause },
  )
}

import { buffer } from 'node:stream/consumers'
import { crc32, inflateRawSync } from 'node:zlib'
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl'
import { ZipFile as ZipWriter } from 'yazl'
import { ImportFileLimits } from './limits.ts'

const STORED = 0
const DEFLATED = 8
const END_RECORD = 'PK\x05\x06'
const END_RECORD_BYTES = 22

/**
 * The content of a zip-based workbook, compared with its checksums: the workbook readers never look
 * at them and would take a damaged file's other amounts for the real ones.
 */
export async function readCheckedArchive(bytes: Buffer): Promise<Map<string, Buffer>> {
  const archive = withoutTrailingBytes(bytes)
  const zip = await fromBufferPromise(archive, { decodeStrings: false })
  if (zip.entryCount > ImportFileLimits.maxArchiveEntries)
    throw new WorkbookRefusal('Excel 文件包含的压缩条目过多')
  assertEntryCount(archive, zip.entryCount)

  const entries: Entry[] = []
  let totalBytes = 0
  for await (const entry of zip.eachEntry()) {
    if (entry.isEncrypted()) throw new WorkbookRefusal('不支持加密的 Excel 文件')
    totalBytes += entry.uncompressedSize
    if (
      entry.uncompressedSize > ImportFileLimits.maxArchiveEntryBytes ||
      totalBytes > ImportFileLimits.maxArchiveTotalBytes
    )
      throw new WorkbookRefusal('Excel 文件解压后过大')
    entries.push(entry)
  }

  const contents = new Map<string, Buffer>()
  for (const entry of entries)
    contents.set(entry.fileNameRaw.toString(), await readEntry(archive, zip, entry))
  return contents
}

/** The same content as an archive that is quick to read: what was checked is what gets read. */
export function packUncompressed(contents: Map<string, Buffer>): Promise<Buffer> {
  return packArchive(contents, { compress: false })
}

export function packArchive(
  contents: Map<string, Buffer>,
  options: { compress: boolean },
): Promise<Buffer> {
  const zip = new ZipWriter()
  for (const [name, content] of contents)
    if (!name.endsWith('/')) zip.addBuffer(content, name.replaceAll('\\', '/'), options)
  zip.end()
  return buffer(zip.outputStream)
}

/** Says what is wrong in words for the user; any other failure means a damaged file. */
export class WorkbookRefusal extends Error {}

/** Web servers may send line breaks after a download; they belong to no entry. */
function withoutTrailingBytes(bytes: Buffer): Buffer {
  const end = bytes.lastIndexOf(END_RECORD)
  if (end < 0 || end + END_RECORD_BYTES > bytes.length) return bytes
  const commentBytes = bytes.readUInt16LE(end + END_RECORD_BYTES - 2)
  return bytes.subarray(0, end + END_RECORD_BYTES + commentBytes)
}

async function readEntry(archive: Buffer, zip: ZipFile, entry: Entry): Promise<Buffer> {
  // The entry's own header repeats its name, so that damage to either shows.
  const header = await zip.readLocalFileHeaderPromise(entry)
  if (!header.fileName.equals(entry.fileNameRaw)) throw new Error('entry names differ')
  const { fileDataStart } = header
  const packed = archive.subarray(fileDataStart, fileDataStart + entry.compressedSize)
  const content = unpack(packed, entry)
  if (content.length !== entry.uncompressedSize || crc32(content) !== entry.crc32)
    throw new Error('checksums differ')
  return content
}

function unpack(packed: Buffer, { compressionMethod, uncompressedSize }: Entry): Buffer {
  if (compressionMethod === STORED) return packed
  if (compressionMethod !== DEFLATED) throw new Error('unknown compression')
  return inflateRawSync(packed, { maxOutputLength: Math.max(uncompressedSize, 1) })
}

/** The number of entries stands twice; one less would silently drop a part of the workbook. */
function assertEntryCount(archive: Buffer, entryCount: number) {
  const end = archive.lastIndexOf(END_RECORD)
  const countOnDisk = archive.readUInt16LE(end + 8)
  if (countOnDisk !== 0xffff && countOnDisk !== entryCount) throw new Error('entry counts differ')
}

export function isZip(bytes: Buffer): boolean {
  return bytes.length >= 4 && bytes.toString('latin1', 0, 2) === 'PK'
}

import type { Readable } from 'node:stream'
import { crc32 } from 'node:zlib'
import { ZipFile } from 'yazl'
import { visitSafeZip } from '../../app/zip/index.ts'

/** Most of the content is encrypted, and no effort would make it smaller. */
export async function zipEntries(entries: Record<string, Buffer>): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, bytes] of Object.entries(entries))
    zip.addBuffer(bytes, name, { compressionLevel: 1 })
  zip.end()
  // Not `buffer` of the stream consumers, which holds a first sync's hundreds of megabytes thrice.
  return Buffer.concat(await (zip.outputStream as Readable).toArray())
}

/** Those of the named entries that the archive holds. */
export async function unzipEntries(
  bytes: Uint8Array,
  label: string,
  limits: Parameters<typeof visitSafeZip>[2],
  names: readonly string[],
): Promise<Map<string, Buffer>> {
  const entries = new Map<string, Buffer>()
  await visitSafeZip(bytes, label, limits, async (entry, open) => {
    if (!names.includes(entry.fileName)) return
    // The reader fails unless the content is exactly as long as declared.
    const content = Buffer.alloc(entry.uncompressedSize)
    let length = 0
    for await (const chunk of await open()) length += chunk.copy(content, length)
    // No seal covers these: one changed digit would acknowledge changes that never arrived.
    if (entry.fileName.endsWith('.json') && crc32(content) !== entry.crc32)
      throw new Error(`${label}中的“${entry.fileName}”已损坏`)
    entries.set(entry.fileName, content)
  })
  return entries
}

export function indentedJson(value: object): Buffer {
  return Buffer.from(JSON.stringify(value, null, 2))
}

import { open, stat } from 'node:fs/promises'
import { verifyZipChecksum, visitSafeZip } from '../app/zip/index.ts'

const MIB = 1024 * 1024

/** What a file from outside may cost before it is refused. */
export const ImportFileLimits = {
  maxFileBytes: 128 * MIB,
  maxArchiveEntries: 2048,
  maxArchiveEntryBytes: 64 * MIB,
  maxArchiveTotalBytes: 512 * MIB,
  readTimeoutMs: 30_000,
} as const

type ImportFileLimitOverrides = { [Name in keyof typeof ImportFileLimits]?: number }

export async function assertFileWithinImportLimit(
  filePath: string,
  label: string,
  limits: ImportFileLimitOverrides = {},
) {
  assertSize((await stat(filePath)).size, label, limits)
}

export function assertBufferWithinImportLimit(
  bytes: Uint8Array,
  label: string,
  limits: ImportFileLimitOverrides = {},
) {
  assertSize(bytes.byteLength, label, limits)
}

/** Walks a zip-based file and compares every entry's length and checksum; others pass by size. */
export async function assertSafeImportArchive(
  filePath: string,
  label: string,
  limits: ImportFileLimitOverrides = {},
) {
  await assertFileWithinImportLimit(filePath, label, limits)
  if (!(await hasZipSignature(filePath))) return
  const { maxFileBytes, maxArchiveEntries, maxArchiveEntryBytes, maxArchiveTotalBytes } = {
    ...ImportFileLimits,
    ...limits,
  }
  await visitSafeZip(
    filePath,
    label,
    {
      maxArchiveBytes: maxFileBytes,
      maxEntries: maxArchiveEntries,
      maxEntryBytes: maxArchiveEntryBytes,
      maxTotalBytes: maxArchiveTotalBytes,
    },
    verifyZipChecksum,
  )
}

/** For the steps of a long import; `startedAt` comes from `performance.now()`. */
export function assertImportNotTimedOut(
  startedAt: number,
  label: string,
  limits: ImportFileLimitOverrides = {},
) {
  if (performance.now() - startedAt > (limits.readTimeoutMs ?? ImportFileLimits.readTimeoutMs))
    throw new Error(`${label}处理超时，已停止处理该文件`)
}

function assertSize(bytes: number, label: string, limits: ImportFileLimitOverrides) {
  const maxBytes = limits.maxFileBytes ?? ImportFileLimits.maxFileBytes
  if (bytes > maxBytes)
    throw new Error(
      `${label}过大（${(bytes / MIB).toFixed(1)} MB），最多允许 ${(maxBytes / MIB).toFixed(1)} MB`,
    )
}

async function hasZipSignature(filePath: string) {
  await using file = await open(filePath)
  const { bytesRead, buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
  return bytesRead === 4 && ['504b0304', '504b0506', '504b0708'].includes(buffer.toString('hex'))
}

/** The files on which a review rests: those it was made from, and those it wrote. */

import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { sha256Hex, sha256OfFile } from '../app/digests.ts'
import { renamePatiently } from '../app/files.ts'
import { assertFileWithinImportLimit, readExternalWorkbook } from '../workbooks/index.ts'

/** Of each kind, in one run of the program. */
export const MAX_PREVIEWS = 100

/** The SHA-256 of each file under its path. */
export type FileDigests = ReadonlyMap<string, string>

const OUTPUT_REFUSALS = { unreadable: '生成文件校验失败', taken: '输出文件已存在，请重新生成' }

/** The bytes of each file under its path; what is worked out comes from these alone. */
export async function captureFiles(paths: readonly string[]): Promise<Map<string, Buffer>> {
  const captured = new Map<string, Buffer>()
  for (const file of new Set(paths))
    await readChosenFile(file, async () => {
      await assertFileWithinImportLimit(guardDevIsolatedPath(file), 'Excel 文件')
      captured.set(file, await readFile(file))
    })
  return captured
}

/** It may have been moved since it was chosen, which the system would say in English. */
export async function readChosenFile<Content>(
  file: string,
  read: (file: string) => Promise<Content>,
): Promise<Content> {
  try {
    return await read(file)
  } catch (cause) {
    if (!(cause as NodeJS.ErrnoException).code) throw cause
    throw new Error(`文件“${file}”无法读取，请确认该文件还在、没有被占用，然后重试`, { cause })
  }
}

export function digestsOfBytes(captured: ReadonlyMap<string, Buffer>): FileDigests {
  return new Map(Array.from(captured, ([file, bytes]) => [file, sha256Hex(bytes)]))
}

export function digestsOfFiles(paths: readonly string[]): FileDigests {
  return new Map(paths.map((file) => [file, sha256OfFile(file)]))
}

/** A file that can no longer be read has changed too. Waits for nothing. */
export function assertFilesUnchanged(digests: FileDigests, refusal: string) {
  let current: FileDigests
  try {
    current = digestsOfFiles([...digests.keys()])
  } catch (cause) {
    throw new Error(refusal, { cause })
  }
  for (const [file, digest] of digests) if (current.get(file) !== digest) throw new Error(refusal)
}

/**
 * Takes a writer under each final path. The files get their names only when all could be read
 * back, and never those of other files.
 */
export async function writeVerifiedOutputFiles(
  writers: Record<string, (draftPath: string) => Promise<void>>,
  refusals = OUTPUT_REFUSALS,
) {
  const files = Object.keys(writers).map((final) => ({ final, draft: draftPathOf(final) }))
  const writes = files.map(async ({ final, draft }) => {
    await writers[final](draft)
    await assertReadable(draft, refusals.unreadable)
  })
  try {
    // No writer may still be at work when the drafts are deleted.
    for (const write of await Promise.allSettled(writes))
      if (write.status === 'rejected') throw write.reason
    if (files.some(({ final }) => existsSync(final))) throw new Error(refusals.taken)
    for (const { draft, final } of files) renamePatiently(draft, final)
  } finally {
    // One that stays behind must not hide how the writing ended.
    for (const { draft } of files) await rm(draft, { force: true, maxRetries: 5 }).catch(() => {})
  }
}

/** The extension stays: it decides the kind of workbook, also for Excel. */
function draftPathOf(finalPath: string) {
  const { dir, name, ext } = path.parse(finalPath)
  return path.join(dir, `${name}.${randomUUID()}.tmp${ext}`)
}

async function assertReadable(file: string, refusal: string) {
  const { sheets } = await readExternalWorkbook(file, { sheetRows: 1 }).catch((cause) => {
    throw new Error(refusal, { cause })
  })
  if (!sheets.length) throw new Error(refusal)
}

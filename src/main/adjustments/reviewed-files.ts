/** The files on which a review rests: those it was made from, and those it wrote. */

import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { sha256OfFile } from '../app/digests.ts'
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
    try {
      await assertFileWithinImportLimit(guardDevIsolatedPath(file), 'Excel 文件')
      captured.set(file, await readFile(file))
    } catch (cause) {
      if (!(cause as NodeJS.ErrnoException).code) throw cause
      throw new Error(`文件“${file}”无法读取，请确认该文件还在、没有被占用，然后重试`, { cause })
    }
  return captured
}

export function digestsOfBytes(captured: ReadonlyMap<string, Buffer>): FileDigests {
  const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')
  return new Map(Array.from(captured, ([file, bytes]) => [file, digestOf(bytes)]))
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

/** Only a workbook that could be read back gets its name, and never that of another file. */
export async function writeVerifiedOutputFile(
  finalPath: string,
  write: (draftPath: string) => Promise<void>,
  refusals = OUTPUT_REFUSALS,
) {
  const { dir, name, ext } = path.parse(finalPath)
  // The extension decides the kind of workbook, also for Excel.
  const draft = path.join(dir, `${name}.${randomUUID()}.tmp${ext}`)
  try {
    await write(draft)
    const { sheets } = await readExternalWorkbook(draft, { sheetRows: 1 }).catch((cause) => {
      throw new Error(refusals.unreadable, { cause })
    })
    if (!sheets.length) throw new Error(refusals.unreadable)
    if (existsSync(finalPath)) throw new Error(refusals.taken)
    renamePatiently(draft, finalPath)
  } finally {
    await rm(draft, { force: true, maxRetries: 5 })
  }
}

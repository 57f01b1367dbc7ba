import { randomUUID } from 'node:crypto'
import {
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

/**
 * Puts a whole file in the place of the old one: a reader sees the old content or the new. Without
 * `modifiedAt` the file is as new as any that somebody saves now.
 */
export function replaceFile(target: string, content: string | Uint8Array, modifiedAt?: Date) {
  const { dir, base } = path.parse(target)
  const draft = path.join(dir, `.${randomUUID()}.tmp`)
  const bytes = typeof content === 'string' ? Buffer.from(content) : content
  try {
    writeFileSync(draft, bytes, { flag: 'wx', flush: true })
    if (!readFileSync(draft).equals(bytes)) throw new Error('写入后读回的内容不一致')
    if (modifiedAt) setModifiedTime(draft, modifiedAt)
    renamePatiently(draft, target)
  } catch (cause) {
    rmIfPossible(draft)
    throw new Error(`“${base}”没有保存。请确认该文件没有打开、磁盘还有空间，然后重试`, { cause })
  }
}

export function renamePatiently(from: string, to: string) {
  patiently(() => renameSync(from, to))
}

export function setModifiedTime(file: string, modifiedAt: Date) {
  patiently(() => utimesSync(file, modifiedAt, modifiedAt))
}

/** A virus scanner looks into every new file, and Windows renames nothing that is open. */
function patiently(deed: () => void) {
  for (let tries = 1; ; tries++)
    try {
      return deed()
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (tries === 20 || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100)
    }
}

/** A draft that stays behind must not hide why it was not saved. */
function rmIfPossible(draft: string) {
  try {
    rmSync(draft, { force: true })
  } catch {}
}

/** 清单.json, 清单_2.json, 清单_3.json … */
export function uniqueFilePathInDir(folder: string, fileName: string): string {
  return firstFreePath(folder, fileName, (number) => `_${number}`)
}

/** 发票.pdf, 发票_v2.pdf, 发票_v3.pdf … */
export function uniqueVersionedPath(folder: string, fileName: string): string {
  return firstFreePath(folder, fileName, (number) => `_v${number}`)
}

/** The file's own name, else the first free one with a suffix, counted from 2. */
export function firstFreePath(
  folder: string,
  fileName: string,
  suffixOf: (number: number) => string,
): string {
  const { name, ext } = path.parse(fileName)
  let file = path.join(folder, fileName)
  for (let number = 2; existsSync(file); number++)
    file = path.join(folder, name + suffixOf(number) + ext)
  return file
}

export function isFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() ?? false
}

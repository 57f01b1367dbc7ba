import { randomUUID } from 'node:crypto'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { constants, copyFile, link, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** Puts a whole file in the place of the old one: a reader sees the old content or the new. */
export function replaceFile(target: string, content: string | Uint8Array) {
  const draft = draftPath(target)
  const bytes = Buffer.from(content as string)
  try {
    writeFileSync(draft, bytes, { flag: 'wx', flush: true })
    assertWritten(target, bytes, readFileSync(draft))
    renameSync(draft, target)
  } finally {
    rmSync(draft, { force: true })
  }
}

/** Writes a file that is not there yet; fails with EEXIST when another one took the name. */
export async function writeNewFile(target: string, content: string | Uint8Array) {
  const draft = draftPath(target)
  const bytes = Buffer.from(content as string)
  await mkdir(path.dirname(target), { recursive: true })
  try {
    await writeFile(draft, bytes, { flag: 'wx', flush: true })
    assertWritten(target, bytes, await readFile(draft))
    await moveWithoutOverwriting(draft, target)
  } finally {
    await rm(draft, { force: true })
  }
}

/** Unlike a rename, never replaces a file that has appeared at the target. */
export async function moveWithoutOverwriting(source: string, target: string) {
  try {
    await link(source, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Another drive, or a file system without links.
    await copyFile(source, target, constants.COPYFILE_EXCL)
  }
  await rm(source)
}

function draftPath(target: string): string {
  return path.join(path.dirname(target), `.${randomUUID()}.tmp`)
}

function assertWritten(target: string, expected: Buffer, written: Buffer) {
  if (!written.equals(expected))
    throw new Error(`“${path.basename(target)}”写入后读回的内容不一致，没有保存。请检查磁盘后重试`)
}

import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Puts a whole file in the place of the old one: a reader sees the old content or the new. */
export function replaceFile(target: string, content: string | Uint8Array) {
  const { dir, base } = path.parse(target)
  const draft = path.join(dir, `.${randomUUID()}.tmp`)
  const bytes = Buffer.from(content as string)
  try {
    writeFileSync(draft, bytes, { flag: 'wx', flush: true })
    if (!readFileSync(draft).equals(bytes)) throw new Error('写入后读回的内容不一致')
    renamePatiently(draft, target)
  } catch (cause) {
    throw new Error(`“${base}”没有保存。请确认该文件没有打开、磁盘还有空间，然后重试`, { cause })
  } finally {
    rmSync(draft, { force: true })
  }
}

/** A virus scanner looks into every new file, and Windows renames nothing that is open. */
export function renamePatiently(from: string, to: string) {
  for (let tries = 1; ; tries++)
    try {
      return renameSync(from, to)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (tries === 20 || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100)
    }
}

export async function digestOfFile(filePath: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(filePath)) hash.update(chunk)
  return hash.digest('hex')
}

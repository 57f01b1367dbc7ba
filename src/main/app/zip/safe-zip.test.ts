import assert from 'node:assert/strict'
import { createWriteStream } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { test } from 'node:test'
import { ZipFile } from 'yazl'
import { type SafeZipVisitor, verifyZipChecksum, visitSafeZip } from './index.ts'

const LIMITS = { maxArchiveBytes: 10_000, maxEntries: 3, maxEntryBytes: 100, maxTotalBytes: 150 }

test('visits the entries in order and hands out their content once', async () => {
  const archive = await zip({ '发票/': '', '发票/一.txt': '甲', '二.txt': '乙乙' })
  const seen: string[] = []
  const result = await visitSafeZip(archive, '发票压缩包', LIMITS, async (entry, open) => {
    if (entry.isDirectory) await assert.rejects(open, /目录条目不能读取内容/)
    else {
      seen.push(`${entry.fileName}=${await text(await open())}`)
      await assert.rejects(open, { message: `压缩条目被重复读取：${entry.fileName}` })
    }
  })
  assert.deepEqual(seen, ['发票/一.txt=甲', '二.txt=乙乙'])
  assert.deepEqual(result, { entries: 3, totalBytes: 9 })
})

test('a failure of the visitor is not blamed on the archive', async () => {
  const unpack: SafeZipVisitor = async (_entry, open) =>
    pipeline(await open(), createWriteStream('/没有/这个文件夹'))
  await assert.rejects(visitSafeZip(await zip({ a: 'a' }), '包', LIMITS, unpack), {
    code: 'ENOENT',
  })
})

test('an empty archive is walked without a visit', async () => {
  assert.deepEqual(await visitSafeZip(await zip({}), '压缩包', LIMITS), {
    entries: 0,
    totalBytes: 0,
  })
})

test('an archive in a file is measured before it is opened', async (context) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'safe-zip-'))
  context.after(() => rm(folder, { recursive: true }))
  const file = path.join(folder, '包.zip')
  const archive = await zip({ 'a.txt': 'a' })
  await writeFile(file, archive)
  const limitedTo = (maxArchiveBytes: number) =>
    visitSafeZip(file, '同步数据包', { ...LIMITS, maxArchiveBytes })
  assert.equal((await limitedTo(archive.length)).entries, 1)
  await assert.rejects(limitedTo(archive.length - 1), {
    message: '同步数据包过大，最多允许 0.0 GB',
  })
})

const withByte = (archive: Buffer, signature: number, offset: number, value: number) => {
  const changed = Buffer.from(archive)
  const header = Buffer.alloc(4)
  header.writeUInt32LE(signature)
  changed[changed.indexOf(header) + offset] = value
  return changed
}
const CENTRAL_HEADER = 0x02014b50
const renamed = async (name: string) => {
  const placeholder = 'x'.repeat(name.length)
  const archive = await zip({ [placeholder]: '内容' })
  return Buffer.from(archive.toString('latin1').replaceAll(placeholder, name), 'latin1')
}

const refusals: [what: string, archive: () => Promise<Buffer>, message: RegExp][] = [
  [
    'one entry too many, a directory included',
    () => zip({ a: '', b: '', c: '', 'd/': '' }),
    /^包包含的文件过多，最多允许 3 个条目$/,
  ],
  ['an entry too large', () => zip({ a: 'a'.repeat(101) }), /^包中的“a”解压后过大或大小无效$/],
  [
    'too much together',
    () => zip({ a: 'a'.repeat(100), b: 'b'.repeat(51) }),
    /^包解压后的总大小超过安全上限$/,
  ],
  ['a path to the parent', () => renamed('../a.txt'), /^包包含非法路径：\.\.\/a\.txt$/],
  ['an absolute path', () => renamed('/etc/a'), /^包包含非法路径：\/etc\/a$/],
  ['a path on a drive', () => renamed('C:/a.txt'), /^包包含非法路径：C:\/a\.txt$/],
  ['a backslash', () => renamed('a\\b.txt'), /^包包含非法路径：a\\b\.txt$/],
  [
    'an encrypted entry',
    async () => withByte(await zip({ a: 'a' }, true), CENTRAL_HEADER, 8, 1),
    /^包包含加密条目，已拒绝读取$/,
  ],
  [
    'content longer than declared',
    async () => withByte(await zip({ a: 'a'.repeat(50) }, true), CENTRAL_HEADER, 24, 5),
    /^包已损坏或不是有效的压缩包（too many bytes/,
  ],
  ['something else', async () => Buffer.from('不是压缩包'), /^包已损坏或不是有效的压缩包（/],
  [
    'changed content',
    async () => {
      const archive = await zip({ a: '12345' })
      archive[archive.indexOf('12345')] = 0x39
      return archive
    },
    /^“a”的内容已损坏/,
  ],
]
for (const [what, archive, message] of refusals)
  test(`refuses ${what}`, async () => {
    await assert.rejects(visitSafeZip(await archive(), '包', LIMITS, verifyZipChecksum), {
      message,
    })
  })

function zip(files: Record<string, string>, compress = false): Promise<Buffer> {
  const archive = new ZipFile()
  for (const [name, content] of Object.entries(files))
    if (name.endsWith('/')) archive.addEmptyDirectory(name)
    else archive.addBuffer(Buffer.from(content), name, { compress })
  archive.end()
  return buffer(archive.outputStream)
}

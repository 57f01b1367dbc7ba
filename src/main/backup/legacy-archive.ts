/*
 * Turns an old plain zip backup into a folder of checked files, and answers the path of its
 * database and its manifest. Each file is written and compared with its CRC first; then the SQLite
 * side files go, and the database passes the damage and table checks. The first failure throws.
 * Output stays below the folder the caller gave, which the caller also has to clean up.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, readFile, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { parseJsonRecord } from '../../shared/json.ts'
import { messageOf } from '../../shared/text.ts'
import { isFile } from '../app/files.ts'
import { isInsideOrEqual } from '../app/instance/index.ts'
import { visitSafeZip } from '../app/zip/index.ts'
import { assertSoundBackupDatabase } from './damage.ts'
import { DATABASE_FILE, DATABASE_SIDE_FILES, MANIFEST_NAME } from './manifest.ts'
import { assertBackupTablesAreKnown } from './unknown-tables.ts'

const GIB = 1024 ** 3
const LIMITS = {
  maxArchiveBytes: 16 * GIB,
  maxEntries: 100_000,
  maxEntryBytes: 8 * GIB,
  maxTotalBytes: 64 * GIB,
}

/** Unpacks an earlier version's backup; fails unless every file and the database are sound. */
export async function unpackLegacyBackup(archive: string, folder: string) {
  await unpack(archive, folder)
  const database = path.join(folder, 'data', DATABASE_FILE)
  if (!isFile(database)) throw new Error('备份包无效：缺少数据库快照')
  // Only the database file itself is restored, so it must be sound without them.
  for (const name of DATABASE_SIDE_FILES)
    await rm(path.join(folder, 'data', name), { force: true, recursive: true })
  assertSoundBackupDatabase(database, path.basename(archive))
  assertBackupTablesAreKnown(database)

  // The manifest is optional: a read error becomes an empty text, and a text without a record
  // becomes {}, so callers must expect fields to be absent.
  const manifestText = await readFile(path.join(folder, MANIFEST_NAME), 'utf8').catch(() => '')
  return { database, manifest: parseJsonRecord(manifestText) ?? {} }
}

async function unpack(archive: string, folder: string) {
  await visitSafeZip(archive, '全部备份压缩包', LIMITS, async (entry, open) => {
    const { fileName, isDirectory } = entry
    const target = targetOf(fileName, folder)
    // The sum so far seeds the next chunk, so a file is checked while it streams to disk. An empty
    // file keeps 0, which is the CRC-32 of no bytes.
    let checksum = 0
    async function* summed(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        checksum = crc32(chunk, checksum)
        yield chunk
      }
    }
    try {
      await mkdir(isDirectory ? target : path.dirname(target), { recursive: true })
      if (isDirectory) return
      // With 'wx' a target that exists is an error, so two entries that lead to the same path
      // cannot silently overwrite each other.
      await pipeline(await open(), summed, createWriteStream(target, { flags: 'wx' }))
      await utimes(target, entry.modifiedAt, entry.modifiedAt)
    } catch (cause) {
      throw new Error(
        `备份包里的“${fileName}”无法解压，当前数据未改动。请确认备份完好、磁盘空间足够（${messageOf(cause)}）`,
        { cause },
      )
    }
    if (checksum !== entry.crc32)
      throw new Error(
        `备份包里的“${fileName}”已损坏，没有开始恢复，当前数据未改动。请选择另一份备份`,
      )
  })
}

function targetOf(name: string, folder: string): string {
  if (!name || name.includes('\0')) throw new Error(`备份包存在非法路径：${name}`)
  // “data/a.txt” lands in folder/data/a.txt; “../x” joins to a path beside the folder, which the
  // next line refuses.
  const target = path.join(folder, ...name.split('/'))
  if (!isInsideOrEqual(target, folder)) throw new Error(`备份包存在越界路径：${name}`)
  return target
}

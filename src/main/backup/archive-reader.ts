import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, utimes } from 'node:fs/promises'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '../../shared/text.ts'
import { visitSafeZip } from '../app/zip/index.ts'
import {
  DATABASE_FILE,
  FULL_BACKUP_FORMAT,
  type FullBackupManifest,
  MANIFEST_NAME,
  resolveBackupTarget,
  validateBackupManifestEntry,
} from './manifest.ts'

const GIB = 1024 ** 3
const LABEL = '全量备份包'
const MAX_MANIFEST_BYTES = 256 * 1024 * 1024

/** Out of reach of any office: what the program has written it must be able to read. */
export const BUSINESS_BACKUP_ZIP_LIMITS = {
  maxArchiveBytes: 256 * GIB,
  maxEntries: 1_000_000,
  maxEntryBytes: 8 * GIB,
  maxTotalBytes: 256 * GIB,
}

export async function readFullBackupManifest(archive: string): Promise<FullBackupManifest> {
  let text: string | undefined
  await visitSafeZip(archive, LABEL, BUSINESS_BACKUP_ZIP_LIMITS, async (entry, open) => {
    if (entry.fileName !== MANIFEST_NAME) return
    if (text !== undefined) throw new Error('全量备份包包含重复 manifest.json')
    if (entry.uncompressedSize > MAX_MANIFEST_BYTES) throw new Error('全量备份包清单过大')
    text = (await buffer(await open())).toString()
  })
  if (text === undefined) throw new Error('全量备份包缺少 manifest.json')
  return checkedManifest(text)
}

/** Fails unless the archive holds exactly what its manifest lists, byte for byte. */
export async function verifyFullBackupArchive(archive: string, manifest: FullBackupManifest) {
  const missing = listedFiles(manifest)
  const listed = new Set(missing.keys())
  let manifests = 0
  await visitSafeZip(archive, LABEL, BUSINESS_BACKUP_ZIP_LIMITS, async (entry, open) => {
    const { fileName, isDirectory, uncompressedSize } = entry
    if (isDirectory) return
    if (fileName === MANIFEST_NAME) {
      manifests += 1
      return
    }
    if (!listed.has(fileName)) throw new Error(`全量备份包包含清单外文件：${fileName}`)
    const file = missing.get(fileName)
    if (!file) throw new Error(`全量备份包包含重复文件：${fileName}`)
    missing.delete(fileName)
    if (uncompressedSize !== file.sizeBytes)
      throw new Error(`全量备份包文件大小校验失败：${file.relativePath}`)
    const digest = createHash('sha256')
    for await (const chunk of await open()) digest.update(chunk)
    if (digest.digest('hex') !== file.sha256)
      throw new Error(`全量备份包文件校验失败：${file.relativePath}`)
  })
  if (manifests !== 1) throw new Error('全量备份包必须且只能包含一个 manifest.json')
  for (const zipPath of missing.keys()) throw new Error(`全量备份包缺少文件：${zipPath}`)
  if (!listed.has(`data/${DATABASE_FILE}`) || manifest.contains?.database !== true)
    throw new Error('全量备份包缺少业务数据库，不能恢复')
}

/** Puts every file into its business folder and answers how many there were. */
export async function extractFullBackupFiles(
  archive: string,
  manifest: FullBackupManifest,
): Promise<number> {
  const files = new Map(manifest.files.map((file) => [file.zipPath, file]))
  let written = 0
  await visitSafeZip(archive, LABEL, BUSINESS_BACKUP_ZIP_LIMITS, async (entry, open) => {
    if (entry.isDirectory || entry.fileName === MANIFEST_NAME) return
    const file = files.get(entry.fileName)
    if (!file) throw new Error(`全量备份包包含清单外文件：${entry.fileName}`)
    const target = resolveBackupTarget(file.root, file.relativePath)
    try {
      await mkdir(path.dirname(target), { recursive: true })
      await pipeline(await open(), createWriteStream(target, { flush: true }))
      // Of two tax files the one that was saved last counts.
      await utimes(target, entry.modifiedAt, entry.modifiedAt)
    } catch (cause) {
      throw new Error(`“${target}”无法写入，请确认磁盘空间足够（${messageOf(cause)}）`, { cause })
    }
    written += 1
  })
  return written
}

function checkedManifest(text: string): FullBackupManifest {
  const manifest = parsedManifest(text)
  if (manifest?.format !== FULL_BACKUP_FORMAT) throw new Error('这不是青禾工资系统全量备份包')
  if (manifest.version !== 1) throw new Error(`不支持的全量备份版本：${manifest.version}`)
  if (!Array.isArray(manifest.files)) throw new Error('全量备份包清单无效')
  manifest.files.forEach(validateBackupManifestEntry)
  return manifest
}

function parsedManifest(text: string): FullBackupManifest | undefined {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('全量备份包清单损坏')
  }
}

/** By archive name; no two may end up in one file, however this PC's disk takes their letters. */
function listedFiles({ files }: FullBackupManifest) {
  const zipPaths = new Set<string>()
  const targets = new Set<string>()
  for (const file of files) {
    validateBackupManifestEntry(file)
    const zipPath = file.zipPath.toLowerCase()
    if (zipPaths.has(zipPath)) throw new Error(`全量备份包包含重复文件：${file.zipPath}`)
    zipPaths.add(zipPath)
    const target = resolveBackupTarget(file.root, file.relativePath).toLowerCase()
    if (targets.has(target)) throw new Error(`全量备份包包含重复目标文件：${file.relativePath}`)
    targets.add(target)
  }
  return new Map(files.map((file) => [file.zipPath, file]))
}

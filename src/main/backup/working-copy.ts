/*
 * Copies a backup into a temporary folder, checks the copy and hands it to the caller's work. From
 * then on the copy is read, not the original, also when the database is extracted from it.
 * Everything lies in one folder, so the paths handed out are valid only until `use` ends.
 */
import { createWriteStream } from 'node:fs'
import { copyFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '../../shared/text.ts'
import { shell } from '../app/environment.ts'
import { visitSafeZip } from '../app/zip/index.ts'
import {
  BUSINESS_BACKUP_ZIP_LIMITS,
  readFullBackupManifest,
  verifyFullBackupArchive,
} from './archive-reader.ts'
import { DATABASE_FILE, FULL_BACKUP_EXTENSION, type FullBackupManifest } from './manifest.ts'
import { withWorkFolder } from './work-folder.ts'

export interface VerifiedCopy {
  archive: string
  manifest: FullBackupManifest
  /** For further files; goes away with the copy. */
  folder: string
}

/**
 * Hands out a verified copy of a backup: the original often lies on a drive that may be pulled out
 * in the middle of a restore.
 */
export async function withVerifiedCopy<Result>(
  original: string,
  { purpose, tooLargeMessage }: { purpose: 'full-restore' | 'emergency'; tooLargeMessage: string },
  use: (copy: VerifiedCopy) => Promise<Result>,
): Promise<Result> {
  const { size } = await stat(original).catch((cause) => {
    throw new Error('全量备份文件不存在', { cause })
  })
  // Checked before copying, so that an oversized file takes no time or space in the temporary
  // folder.
  if (size > BUSINESS_BACKUP_ZIP_LIMITS.maxArchiveBytes) throw new Error(tooLargeMessage)
  return withWorkFolder(purpose, async (folder) => {
    const name = purpose === 'emergency' ? 'source' : 'restore-source'
    const archive = path.join(folder, name + FULL_BACKUP_EXTENSION)
    // The notice covers only copying and checking; `use` starts after both have succeeded.
    const manifest = await shell().showDuring('恢复数据', '正在校验备份，请勿关闭…', () =>
      copyAndVerify(original, archive),
    )
    return use({ archive, manifest, folder })
  })
}

/** For a look at the backup's database before anything is replaced. */
export async function extractDatabase({ archive, folder }: VerifiedCopy): Promise<string> {
  const candidate = path.join(folder, 'candidate.sqlite')
  await visitSafeZip(archive, '全量备份包', BUSINESS_BACKUP_ZIP_LIMITS, async (entry, open) => {
    if (entry.fileName !== `data/${DATABASE_FILE}`) return
    // With `wx` an existing file is never overwritten: a second extraction into the same folder
    // fails. The pipeline is awaited, so the file is complete before its path is returned.
    await pipeline(await open(), createWriteStream(candidate, { flags: 'wx' })).catch((cause) => {
      throw notCopied(folder, cause)
    })
  })
  return candidate
}

async function copyAndVerify(original: string, archive: string): Promise<FullBackupManifest> {
  await copyFile(original, archive).catch((cause) => {
    throw notCopied(path.dirname(archive), cause)
  })
  // Reads the copy, not the original, so that an error made while copying is found too. The
  // manifest comes first because the archive is verified against it.
  const manifest = await readFullBackupManifest(archive)
  await verifyFullBackupArchive(archive, manifest)
  return manifest
}

/**
 * The text promises that the current data is unchanged, so this error fits only steps that run
 * before anything is replaced.
 */
function notCopied(folder: string, cause: unknown): Error {
  return new Error(
    `备份无法复制到临时文件夹“${folder}”，当前数据未改动。请确认磁盘空间足够后重试（${messageOf(cause)}）`,
    { cause },
  )
}

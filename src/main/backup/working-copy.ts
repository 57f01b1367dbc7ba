import { copyFile, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { messageOf } from '../../shared/text.ts'
import {
  BUSINESS_BACKUP_ZIP_LIMITS,
  readFullBackupManifest,
  verifyFullBackupArchive,
} from './archive-reader.ts'
import { FULL_BACKUP_EXTENSION, type FullBackupManifest } from './manifest.ts'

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
  { folderPrefix, tooLargeMessage }: { folderPrefix: string; tooLargeMessage: string },
  use: (copy: VerifiedCopy) => Promise<Result>,
): Promise<Result> {
  const { size } = await stat(original)
  if (size > BUSINESS_BACKUP_ZIP_LIMITS.maxArchiveBytes) throw new Error(tooLargeMessage)
  const folder = await mkdtemp(path.join(tmpdir(), folderPrefix))
  try {
    const archive = path.join(folder, `source${FULL_BACKUP_EXTENSION}`)
    await copyFile(original, archive).catch((cause) => {
      throw new Error(
        `备份无法复制到临时文件夹“${folder}”，当前数据未改动。请确认磁盘空间足够后重试（${messageOf(cause)}）`,
        { cause },
      )
    })
    const manifest = await readFullBackupManifest(archive)
    await verifyFullBackupArchive(archive, manifest)
    return await use({ archive, manifest, folder })
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 })
  }
}

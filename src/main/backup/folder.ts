import { mkdirSync } from 'node:fs'
import { readdir, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import type { BackupFileEntry } from '../../shared/backup/backups.ts'
import { now } from '../app/clock.ts'
import { renamePatiently } from '../app/files.ts'
import { dataRootPath } from '../app/instance/index.ts'

/** A backup that is still being written; only a kill leaves one behind. */
export const DRAFT_ENDING = '.part'

/** Where snapshots and full backups lie; no restore ever empties it. */
export function getBackupFolder(): string {
  const folder = dataRootPath('backups')
  mkdirSync(folder, { recursive: true })
  return folder
}

/** The current time as a part of a file name: 2025-03-01T08-30-05-123Z. */
export function backupStamp(): string {
  return now().toISOString().replace(/[:.]/g, '-')
}

/** The newest first. */
export async function listBackupFolder(
  isWanted: (fileName: string) => boolean,
): Promise<BackupFileEntry[]> {
  const folder = getBackupFolder()
  const names = (await readdir(folder)).filter(isWanted)
  const entries = await Promise.all(names.map((name) => describeBackup(path.join(folder, name))))
  return entries.sort((a, b) => b.createdAt.localeCompare(a.createdAt))
}

/** Gives a finished backup its name, and the program's time, by which its age is judged. */
export async function publishBackup(draft: string, target: string): Promise<BackupFileEntry> {
  await utimes(draft, now(), now())
  renamePatiently(draft, target)
  return describeBackup(target)
}

export async function describeBackup(filePath: string): Promise<BackupFileEntry> {
  const { size, mtime } = await stat(filePath)
  return {
    fileName: path.basename(filePath),
    filePath,
    sizeBytes: size,
    createdAt: mtime.toISOString(),
  }
}

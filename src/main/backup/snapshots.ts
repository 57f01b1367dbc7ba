import { existsSync } from 'node:fs'
import { copyFile, open, rm } from 'node:fs/promises'
import path from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import type { BackupFileEntry } from '../../shared/backup/backups.ts'
import { now } from '../app/clock.ts'
import { getDatabase, getDatabasePath } from '../app/database/index.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { DamagedDatabaseError, isDamage, isSoundDatabaseInWorker } from './damage.ts'
import {
  backupStamp,
  DRAFT_ENDING,
  getBackupFolder,
  listBackupFolder,
  publishBackup,
} from './folder.ts'
import { removeLeftovers } from './leftovers.ts'
import { withWorkFolder } from './work-folder.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const ALL_PAGES = 2 ** 31 - 1

export interface SnapshotOptions {
  /** For the way back from a restore: what is there is kept as it is, even damaged. */
  acceptsDamage?: boolean
}

/** Hands out a consistent copy of the live database, which exists only as long as `use` runs. */
export async function withDatabaseSnapshot<Result>(
  use: (snapshot: string) => Promise<Result>,
  options: SnapshotOptions = {},
): Promise<Result> {
  await openForSnapshot(options)
  const database = getDatabasePath()
  if (!existsSync(database)) throw new Error('数据库尚未初始化，无法备份')
  return withWorkFolder('database-snapshot', async (folder) => {
    const snapshot = guardDevIsolatedPath(path.join(folder, 'salary-system.sqlite'))
    await copyDatabase(database, snapshot)
    if (!options.acceptsDamage && !(await isSoundDatabaseInWorker(snapshot)))
      throw new DamagedDatabaseError()
    return use(snapshot)
  })
}

export async function openForSnapshot({ acceptsDamage }: SnapshotOptions) {
  await getDatabase().catch((error) => {
    if (!acceptsDamage || !isDamage(error)) throw error
  })
}

export function createBackup(): Promise<BackupFileEntry> {
  return createBackupNamed(`salary-system-${backupStamp()}.sqlite`)
}

export function createBackupNamed(fileName: string): Promise<BackupFileEntry> {
  return withDatabaseSnapshot(async (snapshot) => {
    const target = path.join(getBackupFolder(), fileName)
    const draft = target + DRAFT_ENDING
    await copyFile(snapshot, draft)
    await flushFile(draft)
    return publishBackup(draft, target)
  })
}

export function listBackups(): Promise<BackupFileEntry[]> {
  return listBackupFolder((name) => name.endsWith('.sqlite'))
}

/** Takes a snapshot when the newest is more than a day old, and keeps only the newest ones. */
export async function runDailyAutoBackup(keep = 14): Promise<BackupFileEntry | undefined> {
  await removeLeftovers().catch((error) => console.warn('中断的备份没有清理干净', error))
  const created = (await listBackups()).some(isOfToday) ? undefined : await createDailyBackup()
  if (created) console.info(`每日自动备份完成：${created.fileName}`)
  for (const { filePath } of (await listBackups()).slice(keep))
    await rm(filePath).catch((error) => console.warn('旧的数据库快照没有删除', filePath, error))
  return created
}

/** Fails on a damaged database, so that no older snapshot is removed. */
async function createDailyBackup(): Promise<BackupFileEntry> {
  try {
    return await createBackup()
  } catch (error) {
    if (error instanceof DamagedDatabaseError)
      await shell().showErrorBox(
        '每日自动备份失败',
        `${error.message}。\n\n备份文件夹：${getBackupFolder()}`,
      )
    throw error
  }
}

/** A snapshot taken while the clock was wrong may lie years ahead; it says nothing about today. */
function isOfToday({ createdAt }: BackupFileEntry): boolean {
  return Math.abs(now().getTime() - Date.parse(createdAt)) <= DAY_MS
}

/**
 * Through a connection of its own, which sees only what is committed: the shared one would copy half
 * of a transaction that is just open. All pages in one step, or every write would start it afresh.
 */
async function copyDatabase(database: string, target: string) {
  const source = new DatabaseSync(database, { readOnly: true })
  try {
    await backup(source, target, { rate: ALL_PAGES })
  } finally {
    source.close()
  }
}

async function flushFile(file: string) {
  const handle = await open(file, 'r+')
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

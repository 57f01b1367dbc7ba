import { once } from 'node:events'
import { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'

/** A copy of a damaged database is damaged too, and must never take the place of a sound backup. */
export class DamagedDatabaseError extends Error {
  constructor() {
    super(
      '当前数据库已损坏，本次没有备份，原有备份都未改动。请停止录入，恢复最近一份完好的全量备份，或请维护人员用备份文件夹里的每日快照修复',
    )
  }
}

/** The full check also compares every index with its table, and takes several times as long. */
export function isSoundDatabase(
  file: string,
  check: 'quick_check' | 'integrity_check' = 'quick_check',
): boolean {
  try {
    using database = new DatabaseSync(file, { readOnly: true })
    return database.prepare(`PRAGMA ${check}(1)`).get()?.[check] === 'ok'
  } catch (error) {
    if (isDamage(error)) return false
    throw error
  }
}

/** The quick check reads every page: meanwhile the core must go on answering its window. */
export async function isSoundDatabaseInWorker(file: string): Promise<boolean> {
  const worker = new Worker(new URL('./damage-worker.ts', import.meta.url), { workerData: file })
  const [isSound] = await once(worker, 'message')
  return isSound
}

export function assertSoundBackupDatabase(file: string, backupName: string) {
  if (!isSoundDatabase(file))
    throw new Error(
      `“${backupName}”里的数据库已损坏，没有开始恢复，当前数据未改动。请选择另一份备份`,
    )
}

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

/** Not a full disk or a lock, which say nothing about the data. */
export function isDamage(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number }
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff)
}

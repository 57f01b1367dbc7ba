import { existsSync } from 'node:fs'
import { mkdir, rename, stat } from 'node:fs/promises'
import path from 'node:path'
import { getDatabase, transact } from '../app/database/index.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { digestOfFile } from '../app/digests.ts'
import { uniqueVersionedPath } from '../app/files.ts'

/**
 * Tells a file by place, size, time and content. The import stores it with the rows it writes, and
 * it stays there until the file has been moved away: so a file that is open in Excel, or that was
 * left behind when the program ended, is never imported twice.
 */
export async function readFileReceipt(filePath: string): Promise<string> {
  const { size, mtimeMs } = await stat(filePath)
  return JSON.stringify([filePath, size, mtimeMs, await digestOfFile(filePath)])
}

export async function isImported(receipt: string): Promise<boolean> {
  const db = await getDatabase()
  return !!db.get('SELECT 1 FROM import_batches WHERE waiting_file = ?', [receipt])
}

export async function keepReceipt(batchId: number, receipt: string) {
  await transact((db) =>
    db.run('UPDATE import_batches SET waiting_file = ? WHERE id = ?', [receipt, batchId]),
  )
}

export async function forgetReceipt(receipt: string) {
  await transact((db) =>
    db.run('UPDATE import_batches SET waiting_file = NULL WHERE waiting_file = ?', [receipt]),
  )
}

/** For the start: a file that has left the folder since may come again and be imported. */
export async function forgetReceiptsOfMovedFiles() {
  const rows = (await getDatabase()).all<{ waiting_file: string }>(
    'SELECT DISTINCT waiting_file FROM import_batches WHERE waiting_file IS NOT NULL',
  )
  for (const { waiting_file } of rows)
    if (!existsSync(JSON.parse(waiting_file)[0])) await forgetReceipt(waiting_file)
}

/** Answers false when the file has to stay because another program holds it. */
export async function moveWatchedImportFile(filePath: string, folder: string): Promise<boolean> {
  try {
    await mkdir(guardDevIsolatedPath(folder), { recursive: true })
    const target = uniqueVersionedPath(folder, path.basename(filePath))
    // Not by way of a second link: Windows could then remove neither name of an open file.
    await rename(guardDevIsolatedPath(filePath), target)
    return true
  } catch {
    return !existsSync(filePath)
  }
}

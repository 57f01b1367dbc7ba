/*
 * Answers the import log, newest first, from the database, or from a short list in memory while
 * the table is empty. The two are never mixed: a single stored row is enough to hide the whole
 * list in memory, which ends with the program.
 */
import type { ImportWatcherLogEntry } from '../../shared/import-folder/import-watcher.ts'
import { parseJsonList } from '../../shared/json.ts'
import { now } from '../app/clock.ts'
import { getDatabase, transact } from '../app/database/index.ts'

const KEPT_IN_MEMORY = 20
const SHOWN = 50

let importWatcherMemoryLog: ImportWatcherLogEntry[] = []

/** Keeps what happened to a file for the time in which the import log holds nothing. */
export function remember(event: Omit<ImportWatcherLogEntry, 'createdAt'>): ImportWatcherLogEntry {
  const entry = { ...event, createdAt: now().toISOString() }
  // Makes a new array, so a list handed out earlier does not change. The 21st entry pushes out the
  // oldest.
  importWatcherMemoryLog = [entry, ...importWatcherMemoryLog].slice(0, KEPT_IN_MEMORY)
  return entry
}

export async function listImportLogs(): Promise<ImportWatcherLogEntry[]> {
  const rows = (await getDatabase()).all<{
    file_name: string | null
    worksheet_name: string | null
    ok: number
    imported_rows: number
    message: string | null
    warnings: string | null
    batch_id: number | null
    created_at: string | null
  }>(`
    SELECT file_name, worksheet_name, ok, imported_rows, message, warnings, batch_id, created_at
    FROM import_logs
    ORDER BY id DESC
    LIMIT ${SHOWN}`)
  if (!rows.length) return importWatcherMemoryLog
  // Empty optional columns leave their field out, while a missing name, message or time becomes an
  // empty text.
  return rows.map((row) => ({
    fileName: row.file_name ?? '',
    ...(row.worksheet_name && { worksheetName: row.worksheet_name }),
    ok: row.ok === 1,
    importedRows: row.imported_rows,
    message: row.message ?? '',
    ...(row.warnings && { warnings: parseJsonList(row.warnings).map(String) }),
    ...(row.batch_id && { batchId: row.batch_id }),
    createdAt: row.created_at ?? '',
  }))
}

/** Once the log has been emptied: it would bring back what has long been told. */
export function forgetImports() {
  importWatcherMemoryLog = []
}

export async function clearImportLogs() {
  // Done before waiting for the database, so that an event remembered during the deletion is kept.
  forgetImports()
  await transact((db) => db.run('DELETE FROM import_logs'))
}

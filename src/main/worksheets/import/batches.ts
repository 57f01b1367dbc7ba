import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../../app/database/index.ts'

interface FinishedBatch {
  rowCount: number
  message: string
}

/** Begins the record of an import into one worksheet, inside the import's transaction. */
export function startBatch(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  createdAt: string,
): number {
  return insertRow(db, 'import_batches', {
    source_name: fileName,
    worksheet_id: worksheet.worksheetId,
    worksheet_name: worksheet.name,
    status: 'pending',
    created_at: createdAt,
  })
}

export function finishBatch(db: Connection, batchId: number, { rowCount, message }: FinishedBatch) {
  const changes = { status: 'imported', row_count: rowCount, message }
  updateRow(db, 'import_batches', batchId, changes)
}

export function markWaitingFile(db: Connection, batchId: number, waitingFile: string) {
  updateRow(db, 'import_batches', batchId, { waiting_file: waitingFile })
}

/** The trace of an import whose rows were rolled back. */
export function recordFailedBatch(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  message: string,
) {
  const batchId = startBatch(db, fileName, worksheet, now().toISOString())
  updateRow(db, 'import_batches', batchId, { status: 'failed', message })
}

/** Records that an import changed a row; `previousValues` only where the row was there before. */
export function recordImportedRow(
  db: Connection,
  batchId: number,
  worksheetName: string,
  recordId: number,
  previousValues?: Row,
) {
  db.run(
    `
    INSERT INTO import_batch_rows (batch_id, worksheet_name, record_id, action, previous_values)
    VALUES (?, ?, ?, ?, ?)`,
    [
      batchId,
      worksheetName,
      recordId,
      previousValues ? 'update' : 'insert',
      previousValues && JSON.stringify(previousValues),
    ],
  )
}

/** A line of the import log that the pages show; a failed attempt has no batch. */
export function logImport(
  db: Connection,
  entry: {
    fileName: string
    worksheetName?: string
    importedRows?: number
    message: string
    /** Stand in the message too; the pages show them as such. */
    warnings?: readonly string[]
    batchId?: number
  },
) {
  insertRow(db, 'import_logs', {
    file_name: entry.fileName,
    worksheet_name: entry.worksheetName,
    ok: entry.batchId !== undefined,
    imported_rows: entry.importedRows ?? 0,
    message: entry.message,
    warnings: entry.warnings?.length ? JSON.stringify(entry.warnings) : null,
    batch_id: entry.batchId,
    created_at: now().toISOString(),
  })
}

/** Never fails itself: why the import has failed matters more. */
export async function logFailedImport(failure: {
  fileName: string
  worksheetName?: string
  message: string
}) {
  try {
    await transact((db) => logImport(db, failure))
  } catch (error) {
    console.error('[import] 导入失败记录未能写入', error)
  }
}

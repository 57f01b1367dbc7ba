/*
 * Writes one log row per file operation, combining what the caller reports with what the disk
 * shows at that moment. `logFileOperation` inspects the file through `statFileForLog`, which
 * answers with a result instead of throwing, and then inserts both.
 */
import { statSync } from 'node:fs'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'
import { sha256OfFile } from '../../app/digests.ts'

type FileOperationAction =
  | 'move-to-archive'
  | 'skip-delete-generated'
  | 'delete-generated'
  | 'delete-generated-failed'
  | 'delete-archive-copy'
  | 'delete-archive-copy-failed'
  | 'delete-partial-archive'

interface FileOperation {
  batchId: number
  action: FileOperationAction
  filePath: string
  targetPath?: string
  /** Where the file can be inspected when it no longer lies at `filePath`. */
  snapshotPath?: string
  fileLabel?: string
  error?: unknown
}

interface FileInspection {
  existed: boolean
  size?: number
  sha256?: string
  error?: string
}

/** Records what an operation did to a file; a file that cannot be read is recorded as such. */
export function logFileOperation(db: Connection, operation: FileOperation) {
  const { batchId, action, filePath, targetPath, snapshotPath, fileLabel, error } = operation
  // After a move the original path is empty, so the snapshot is inspected, while `file_path` still
  // records where the file used to be.
  const file = statFileForLog(snapshotPath || filePath)
  insertRow(db, 'file_operation_logs', {
    batch_id: batchId,
    action,
    file_path: filePath,
    target_path: targetPath,
    file_label: fileLabel,
    existed: file.existed,
    file_size: file.size,
    sha256: file.sha256,
    error: error ? messageOf(error) : file.error,
  })
}

function statFileForLog(path: string): FileInspection {
  try {
    const stats = statSync(path)
    // A folder exists but has no content to hash, so it is logged with its size and a marker.
    if (!stats.isFile()) return { existed: true, size: stats.size, error: 'not-a-file' }
    return { existed: true, size: stats.size, sha256: sha256OfFile(path) }
  } catch (error) {
    // The failure becomes part of the log row, so a missing file does not stop the operation being
    // logged.
    return { existed: false, error: messageOf(error) }
  }
}

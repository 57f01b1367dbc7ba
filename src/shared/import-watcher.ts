/** What became of one file that lay in the watched import folder. */
export interface ImportWatcherLogEntry {
  fileName: string
  /** Absent when the import failed. */
  worksheetName?: string
  ok: boolean
  importedRows: number
  message: string
  batchId?: number
  createdAt: string
}

export interface ImportWatcherStatus {
  folderPath: string
  templateFolderPath: string
  running: boolean
  /** Newest first. */
  logs: ImportWatcherLogEntry[]
}

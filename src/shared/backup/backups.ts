/** One file of the backups folder. */
export interface BackupFileEntry {
  fileName: string
  filePath: string
  sizeBytes: number
  createdAt: string
}

export interface FullBackupResult extends BackupFileEntry {
  /** Files written, or restored. */
  includedFiles: number
  databaseIncluded: boolean
  importFolderIncluded: boolean
  exchangeFolderIncluded: boolean
}

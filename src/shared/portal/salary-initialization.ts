export interface PortalSalaryExportFile {
  filename: string
  base64: string
}

export interface SalaryInitializationResult {
  /** The snapshot of the database from before the import. */
  backupPath: string
  sourceFiles: number
  clearedRows: number
  importedRows: number
  worksheets: { worksheetName: string; importedRows: number }[]
}

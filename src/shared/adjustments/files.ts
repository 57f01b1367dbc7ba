/**
 * Describes a request to choose Excel files and a chosen file.
 */
export interface ExcelFileRequest {
  title?: string
  multi?: boolean
}

export interface ExcelFileChoice {
  filePath: string
  fileName: string
}

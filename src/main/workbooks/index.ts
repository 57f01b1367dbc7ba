export {
  assertBufferWithinImportLimit,
  assertFileWithinImportLimit,
  assertImportNotTimedOut,
  assertSafeImportArchive,
  ImportFileLimits,
  withImportReadTimeout,
} from './limits.ts'
export { readExternalWorkbook, readWorkbookBuffer, readWorkbookModel } from './read.ts'
export {
  cellValue,
  excelCellToValue,
  findSheet,
  type Workbook,
  type WorkbookSheet,
} from './workbook.ts'
export {
  buildSheetRowsXlsx,
  sanitizeSheetName,
  saveWorkbook,
  writeSheetRowsXlsx,
  writeXlsxTable,
} from './write.ts'

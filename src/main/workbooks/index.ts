export { editXlsxSheet } from './edit.ts'
export type { CellEdit } from './edit-cells.ts'
export {
  assertBufferWithinImportLimit,
  assertFileWithinImportLimit,
  assertImportNotTimedOut,
  assertSafeImportArchive,
} from './limits.ts'
export { hasLostDigits } from './lost-digits.ts'
export {
  fillWorkbookTemplate,
  readCapturedWorkbook,
  readExternalWorkbook,
  readWorkbookBuffer,
  readWorkbookModel,
} from './read.ts'
export type { TemplateFill } from './templates.ts'
export {
  assertRangeFits,
  cellValue,
  excelCellToValue,
  findSheet,
  type Workbook,
  type WorkbookSheet,
} from './workbook.ts'
export {
  buildSheetRowsXlsx,
  buildWorkbook,
  sanitizeSheetName,
  saveWorkbook,
  workbookExtensionOf,
  writeSheetRowsXlsx,
} from './write.ts'
export { unescapeXml } from './xml.ts'

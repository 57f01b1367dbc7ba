export {
  findWorksheetColumn,
  getWorksheetLocalColumns,
  requireWorksheetColumn,
  worksheetColumnType,
} from '../../../shared/worksheets.ts'
export { quoteIdentifier } from '../../app/database/identifiers.ts'
export { loadWorksheetDefinitions, saveWorksheetDefinitions } from './file.ts'
export {
  findWorksheetByName,
  getWorksheetById,
  getWorksheetByName,
  tableNameOf,
} from './lookup.ts'
export { LOOKUP_WORKSHEET_NAMES } from './seeds.ts'
export { addMissingWorksheetColumns } from './tables.ts'
export { listWorksheetViews, personnelViewFilterSql } from './views.ts'

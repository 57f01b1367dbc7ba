export { loadWorksheetDefinitions, saveWorksheetDefinitions } from './file.ts'
export {
  findWorksheetByName,
  getWorksheetById,
  getWorksheetByName,
  tableNameOf,
} from './lookup.ts'
export { LOOKUP_WORKSHEET_NAMES, seedLookupWorksheets } from './seeds.ts'
export { readAppSummary } from './summary.ts'
export { addMissingWorksheetColumns, createWorksheetTables } from './tables.ts'
export { listWorksheetViews, personnelViewFilterSql } from './views.ts'

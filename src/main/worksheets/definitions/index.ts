export { loadWorksheetDefinitions, saveWorksheetDefinitions } from './file.ts'
export { readInstallerData } from './installer-data.ts'
export {
  findWorksheetByName,
  getWorksheetById,
  getWorksheetByName,
  tableNameOf,
  worksheetNames,
} from './lookup.ts'
export { seedLookupWorksheets } from './seeds.ts'
export { readAppSummary } from './summary.ts'
export { addMissingWorksheetColumns, createWorksheetTables } from './tables.ts'
export { personnelViewFilterSql } from './views.ts'

export {
  fingerprintReportSheets,
  fingerprintSalaryScopeSheets,
  fingerprintSalaryTableRows,
  fingerprintSalaryTables,
} from './fingerprints.ts'
export { listPeriodPushFileResults } from './push-results.ts'
export { loadSalaryImportTemplateRow, salaryImportHeaders } from './salary-import-template.ts'

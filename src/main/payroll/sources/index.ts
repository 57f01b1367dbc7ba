export { parseSocialSecurityWorkbook } from './declaration.ts'
export { amountCell, readFirstSheet, readWorkbookForParsing, sheetToRowArrays } from './grid.ts'
export { registerPayrollSourcesIpc } from './ipc.ts'
export {
  assertCurrentPayrollPeriod,
  assertIntegratedTablesMatchPeriod,
  summarizeSalaryTablePeriods,
} from './periods.ts'
export { parseSalaryWorkbook } from './salary-workbook.ts'
export { parseTaxWorkbook } from './tax-file.ts'
export { hashSourceFile } from './version-copies.ts'
export { listMonthlyPayrollSourceVersions, registerMonthlyPayrollSources } from './versions.ts'

export { parseSocialSecurityWorkbook } from './declaration.ts'
export { importMonthlyDetailTables } from './details.ts'
export {
  amountCell,
  cellNumber,
  findFailedCell,
  findHeaderColumn,
  findHeaderRowContainingAll,
  findMergedRange,
  type Grid,
  readAmount,
  readFirstSheet,
  readWorkbookForParsing,
  sheetToRowArrays,
} from './grid.ts'
export { registerPayrollSourcesIpc } from './ipc.ts'
export {
  assertIntegratedTablesMatchPeriod,
  assertProcessablePeriod,
  inspectMonthlyPayrollSourcePeriods,
} from './periods.ts'
export { parseSalaryWorkbook, parseSalaryWorkbookToPay } from './salary-workbook.ts'
export { isFileOfVersion } from './same-source.ts'
export { isSwitchedBackFrom, monthsWithoutSourceFile } from './set-aside.ts'
export { parseTaxWorkbook, readFurtherTaxLists } from './tax-file.ts'
export { writeTaxBackIntoSalaryWorkbook } from './tax-write-back.ts'
export { isAlsoTitledForMonth, isStillTitledForMonth } from './title-months.ts'
export { hashSourceFile, isIntactCopy, isOwnCopy } from './version-copies.ts'
export {
  listMonthlyPayrollSourceVersions,
  registerMonthlyPayrollSources,
  setMonthlyPayrollSourceVersionCurrent,
} from './versions.ts'

export {
  aggregateActiveSalary,
  listRetiredHousingRows,
  sumActiveHousingFund,
  sumActiveInsurance,
  sumActiveTransportAllowanceBatch002,
  sumActualPayByBatch,
  sumRetiredHousingTotals,
  sumSalaryTableTotals,
} from './aggregates.ts'
export {
  loadConfirmedInsuranceArrears,
  loadSalaryTable,
  loadSalaryTablePeople,
  loadSalaryTableRowsCache,
} from './tables.ts'

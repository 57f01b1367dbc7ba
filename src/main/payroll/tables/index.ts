export {
  aggregateActiveSalary,
  buildActiveBackpayRows,
  buildRetiredBackpayRows,
  listRetiredHousingRows,
  sumActiveInsurance,
  sumActiveTransportAllowanceBatch002,
  sumActualPayByBatch,
  sumRetiredHousingTotals,
  sumSalaryTableTotals,
} from './aggregates.ts'
export {
  buildActiveIdCardResolver,
  loadIdentityAliases,
  saveConfirmedIdentityAliases,
} from './aliases.ts'
export {
  loadArchivedRecords,
  loadHistoryActiveSalary,
  loadHistoryRetiredHousing,
  loadSealedRecords,
} from './archive.ts'
export {
  loadConfirmedInsuranceArrears,
  loadSalaryTable,
  loadSalaryTablePeople,
  loadSalaryTableRowsCache,
} from './tables.ts'

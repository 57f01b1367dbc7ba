export { fingerprintSalaryTableRows, fingerprintSalaryTables } from './fingerprint.ts'
export {
  markMonthlyPayrollRunsOutdatedWhere,
  outdateRestoredRuns,
  outdateRunsByIds,
  outdateRunsForPeriods,
  outdateRunsForTouchedSalaryRows,
  RUN_REGENERATED_REASON,
} from './outdating.ts'
export {
  detectCurrentSalaryTablesPeriod,
  findPrevailingSalaryPeriod,
  findSalaryTablesPeriod,
} from './period.ts'
export { recomputeSalaryTotalsForUpdate } from './totals.ts'

export {
  LOCAL_SALARY_CHANGED_REASON,
  markMonthlyPayrollRunsOutdatedWhere,
  outdateRunsByIds,
  outdateRunsForPeriods,
  outdateRunsForTouchedSalaryRows,
  SALARY_IMPORTED_REASON,
} from './outdating.ts'
export { detectCurrentSalaryTablesPeriod, EmptySalaryTablesError } from './period.ts'
export { recomputeSalaryTotalsForUpdate } from './totals.ts'

export {
  LOCAL_SALARY_CHANGED_REASON,
  markMonthlyPayrollRunsOutdatedWhere,
  outdateRunsByIds,
  outdateRunsForPeriods,
  outdateRunsForTouchedSalaryRows,
} from './outdating.ts'
export { detectCurrentSalaryTablesPeriod, EmptySalaryTablesError } from './period.ts'
export { recomputeSalaryTotalsForUpdate } from './totals.ts'

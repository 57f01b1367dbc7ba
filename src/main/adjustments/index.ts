export { findSalaryBriefHeaderRow } from './salary-brief.ts'
export {
  applyTownshipAllowanceYearlyIncrement,
  incrementTownshipAllowanceForImportBatch,
} from './township-increment.ts'

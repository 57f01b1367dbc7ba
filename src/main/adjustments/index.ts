export {
  applyTownshipAllowanceYearlyIncrement,
  incrementTownshipAllowanceForImportBatch,
} from './township-increment.ts'

export {
  applyTownshipAllowanceYearlyIncrement,
  incrementTownshipAllowanceForImportBatch,
} from './yearly-increment.ts'

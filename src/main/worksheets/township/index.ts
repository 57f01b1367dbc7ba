export {
  applyTownshipAllowanceYearlyIncrement,
  incrementTownshipAllowanceForImportBatch,
  readLastIncreaseYear,
} from './yearly-increment.ts'

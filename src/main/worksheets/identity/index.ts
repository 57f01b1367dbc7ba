export {
  findIdentityKeyColumn,
  listIdentityDuplicateIssues,
  PERSONNEL_CHILD_WORKSHEET_IDS,
} from './duplicates.ts'
export { createIdentityAndStatusIndexes, createIdentityUniqueIndexes } from './indexes.ts'
export { isPerson, mayNamePersonSql, personPattern } from './one-person.ts'
export { listPayRows, payKeyOf } from './pay.ts'
export {
  applyPersonnelStatusToRows,
  refreshAllPersonnelStatuses,
  refreshPersonnelStatusesIn,
  refreshStatusesOf,
} from './status.ts'
export { listIdCards, readWorksheetIdentityRows } from './status-index.ts'

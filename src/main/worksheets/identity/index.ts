import type { PersonnelIdentitySets } from '../../../shared/personnel.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { findIdentityDuplicateIssues, type IdentityDuplicateIssue } from './duplicates.ts'
import { refreshPersonnelStatusesIn } from './status.ts'
import { rebuildPersonnelStatusIndex } from './status-index.ts'

export { PERSONNEL_CHILD_WORKSHEET_IDS } from './duplicates.ts'
export { createIdentityAndStatusIndexes, createIdentityUniqueIndexes } from './indexes.ts'
export { isPerson, mayNamePersonSql, personPattern } from './one-person.ts'
export {
  applyPersonnelStatusToRows,
  refreshPersonnelStatusesIn,
  refreshWorksheetPersonnelStatus,
} from './status.ts'
export { readWorksheetIdentityRows } from './status-index.ts'

/** For after a change of who is listed where; inside a transaction `refreshPersonnelStatusesIn`. */
export function refreshAllPersonnelStatuses(): Promise<void> {
  return transact(refreshPersonnelStatusesIn)
}

export function loadPersonnelStatusIdentitySets(): Promise<PersonnelIdentitySets> {
  return transact(rebuildPersonnelStatusIndex)
}

export async function listIdentityDuplicateIssues(): Promise<IdentityDuplicateIssue[]> {
  return findIdentityDuplicateIssues(await getDatabase())
}

/*
 * Lists the registrations the unit holds, after taking in whatever the service has just delivered.
 * A pull is stored first and the list is then read from the database, so online and offline
 * answers are built the same way. Filtering happens on the finished list, and the reimbursed mark
 * is added to the result without being stored.
 */
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { messageOf } from '../../../shared/text.ts'
import {
  matchesTravelListFilter,
  type SettingsBySchool,
  type TravelApplications,
  type TravelListFilter,
  type TravelListResult,
  type TravelRegistration,
} from '../../../shared/travel-mobile/registration.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { findActiveReimbursementSource } from '../../reimbursement/index.ts'
import { type MasterCopy, registrationOf, storedSettingsOf } from './master-copy.ts'
import { backfillTravelRegistrationsFromCache, cacheTravelApplications } from './receiving.ts'

/** The service only brings new registrations; what is listed is always the unit's own copy. */
export async function loadTravelApplicationsWithFallback(
  filter: TravelListFilter,
  queryService: () => Promise<TravelApplications>,
): Promise<TravelListResult> {
  // Turns a failed query into data, so the local list can still be shown. An error while storing
  // the pull is not caught here and fails the request.
  const { pull, offlineReason } = await queryService().then(
    (pull) => ({ pull, offlineReason: undefined }),
    (error) => ({ pull: undefined, offlineReason: messageOf(error) }),
  )
  if (pull) await transact((db) => cacheTravelApplications(db, pull))
  const held = await transact(listLocalTravelRegistrations)
  // Being offline is an error only if there is nothing to show. The unfiltered list is tested, so
  // a filter without matches still gives an empty list.
  if (!pull && !held.applications.length) throw new Error(offlineReason || '本机尚未接收差旅登记')
  return {
    ...held,
    applications: held.applications.filter((row) => matchesTravelListFilter(row, filter)),
    source: pull ? 'server' : 'cache',
    offlineReason,
  }
}

export function markReimbursedTravelApplications(
  db: Connection,
  list: TravelListResult,
): TravelListResult {
  const applications = list.applications.map((registration) => {
    const line = findActiveReimbursementSource(db, 'travel', registration.id)
    return line ? { ...registration, status: 'reimbursed', batch_no: line.batchNo } : registration
  })
  return { ...list, applications }
}

/** Newest first. One unreadable row fails it: left out, it would never be paid. */
export function listLocalTravelRegistrations(db: Connection) {
  // Has to run before the SELECT, since registrationOf throws for a row without its original.
  backfillTravelRegistrationsFromCache(db)
  const copies = db.all<MasterCopy>('SELECT * FROM travel_application_edit ORDER BY server_id DESC')
  const settingsBySchool: SettingsBySchool = {}
  const applications = copies.map((copy) => {
    const registration = registrationOf(copy)
    if (registration.school_id != null && copy.settings_json)
      settingsBySchool[registration.school_id] ??= storedSettingsOf(copy)
    return registration
  })
  const latest = db.get<{ pulledAt: string | null }>(
    'SELECT MAX(pulled_at) AS pulledAt FROM travel_application_cache',
  )
  return {
    applications: applications.sort(newestFirst),
    settingsBySchool,
    cachePulledAt: latest?.pulledAt ?? undefined,
  }
}

function newestFirst(a: TravelRegistration, b: TravelRegistration): number {
  const [timeA, timeB] = [textOf(a.created_at), textOf(b.created_at)]
  // With equal times the higher id comes first: for a = 7 and b = 9 the result is 2, which puts 9
  // ahead.
  if (timeA === timeB) return b.id - a.id
  return timeA < timeB ? 1 : -1
}

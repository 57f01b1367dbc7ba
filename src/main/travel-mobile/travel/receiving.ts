/** How a registration becomes the unit's own. The version first received is never replaced. */

import { parseJsonRecord } from '../../../shared/json.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import {
  schoolSettingsOf,
  type TravelApplications,
  type TravelRegistration,
  type TravelSchoolSettings,
} from '../../../shared/travel-mobile/registration.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow, updateRow } from '../../app/database/index.ts'
import { findMasterCopy } from './master-copy.ts'

/**
 * Ten letters give 20 hexadecimal digits; the padded id adds 12, which makes 32 for ids below 16
 * to the power of 12.
 */
const SYNC_UID_PREFIX = Buffer.from('traveledit').toString('hex')

export function cacheTravelApplications(db: Connection, pull: TravelApplications) {
  // Has to come before the loop, which overwrites cached payloads. A registration that only the
  // cache holds would otherwise lose its earlier version to the newly pulled one.
  backfillTravelRegistrationsFromCache(db)
  const pulledAt = now().toISOString()
  for (const registration of pull.applications) {
    // One invalid id refuses the whole pull. An id sent as text passes if it reads as a positive
    // whole number.
    if (!isServerId(Number(registration?.id))) throw new Error('差旅登记编号无效，无法接收')
    const settings = schoolSettingsOf(registration, pull.settingsBySchool)
    receiveTravelRegistration(db, registration, settings)
    cacheRegistration(db, registration, settings, pulledAt)
  }
}

export function backfillTravelRegistrationsFromCache(db: Connection) {
  // The LEFT JOIN finds two cases with one condition: no own row at all, and an own row whose
  // original is still null.
  const rows = db.all<{ payload_json: string; settings_json: string }>(`
    SELECT cache.payload_json, cache.settings_json
    FROM travel_application_cache AS cache
    LEFT JOIN travel_application_edit AS own USING (server_id)
    WHERE own.registration_json IS NULL`)
  for (const row of rows) {
    const registration = parseJsonRecord(row.payload_json) as TravelRegistration | undefined
    // An unreadable row waits for the next pull, which could never replace it if this failed.
    if (registration)
      receiveTravelRegistration(db, registration, parseJsonRecord(row.settings_json))
  }
}

function receiveTravelRegistration(
  db: Connection,
  registration: TravelRegistration,
  settings: TravelSchoolSettings = {},
) {
  const serverId = Number(registration.id)
  const held = findMasterCopy(db, serverId)
  // This keeps the first version: a later pull changes only the cache.
  if (held?.registration_json) return
  const received = {
    registration_json: JSON.stringify(registration),
    settings_json: JSON.stringify(settings),
  }
  // A row that lacks its original gets just these two columns, so its correction and its void stay
  // in force.
  if (held) return updateRow(db, 'travel_application_edit', held.id, received)
  // A new row takes the creation time as edited_at, so receiving it does not look like a fresh
  // edit; the current time is used only if that is missing.
  insertRow(db, 'travel_application_edit', {
    server_id: serverId,
    application_no: textOf(registration.application_no),
    ...received,
    base_server_updated_at: registration.updated_at,
    edited_at: registration.created_at || now().toISOString(),
    sync_uid: travelEditSyncUid(serverId),
  })
}

function cacheRegistration(
  db: Connection,
  registration: TravelRegistration,
  settings: TravelSchoolSettings,
  pulledAt: string,
) {
  // There is one cache row for each server_id. On a conflict the payload, settings and times are
  // replaced, while school_id and application_no keep their first values.
  db.run(
    `
    INSERT INTO travel_application_cache (server_id, school_id, application_no, server_updated_at,
      payload_json, settings_json, pulled_at)
    VALUES (?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (server_id) DO UPDATE SET
      server_updated_at = excluded.server_updated_at,
      payload_json = excluded.payload_json,
      settings_json = excluded.settings_json,
      pulled_at = excluded.pulled_at`,
    [
      Number(registration.id),
      registration.school_id,
      textOf(registration.application_no),
      registration.updated_at,
      JSON.stringify(registration),
      JSON.stringify(settings),
      pulledAt,
    ],
  )
}

/** The same on both PCs, which receive a registration each by itself. */
function travelEditSyncUid(serverId: number): string {
  if (!isServerId(serverId)) throw new Error('差旅登记编号无效')
  // For id 255 the ending is 0000000000ff. It depends on nothing but the id, so no PC has to ask
  // the other. A longer id is not cut, so different ids never share a value.
  return SYNC_UID_PREFIX + serverId.toString(16).padStart(12, '0')
}

function isServerId(id: number): boolean {
  // Refuses NaN, fractions, zero and negative numbers, and also numbers so large that two
  // different ids could be rounded to the same value.
  return Number.isSafeInteger(id) && id > 0
}

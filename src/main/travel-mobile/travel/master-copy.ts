/** Reads the unit's own copy of a registration. */

import { isRecord, parseJsonRecord } from '../../../shared/json.ts'
import { applyLocalTravelEdit, type TravelEditContent } from '../../../shared/travel-mobile/edit.ts'
import type {
  TravelRegistration,
  TravelSchoolSettings,
} from '../../../shared/travel-mobile/registration.ts'
import type { Connection } from '../../app/database/index.ts'

export interface MasterCopy {
  id: number
  server_id: number
  /** Null only where an older installation wrote the row. */
  registration_json: string | null
  settings_json: string | null
  edited_json: string | null
  edited_at: string
  voided_at: string | null
}

export function findMasterCopy(db: Connection, serverId: number): MasterCopy | undefined {
  return db.get('SELECT * FROM travel_application_edit WHERE server_id = ?', [serverId])
}

/** As it counts for list, paper and payment: with its correction and its void. */
export function registrationOf(copy: MasterCopy): TravelRegistration {
  const received = receivedVersionOf(copy)
  const corrected = copy.edited_json ? correctedVersionOf(copy, received) : received
  return copy.voided_at ? { ...corrected, status: 'voided', voided_at: copy.voided_at } : corrected
}

export function storedSettingsOf(copy: MasterCopy): TravelSchoolSettings {
  return parseJsonRecord(copy.settings_json) ?? refuseDamaged(copy)
}

function receivedVersionOf(copy: MasterCopy): TravelRegistration {
  if (!copy.registration_json)
    throw new Error(`差旅登记 ${copy.server_id} 缺少填报原件，请联网刷新接收原件后重试`)
  const received = parseJsonRecord(copy.registration_json) ?? refuseDamaged(copy)
  // It is stored as the service sent it, which may be without lines or with its id as text.
  const lines: unknown[] = Array.isArray(received.lines) ? received.lines.filter(isRecord) : []
  return { ...received, id: copy.server_id, lines } as TravelRegistration
}

function correctedVersionOf(copy: MasterCopy, received: TravelRegistration): TravelRegistration {
  const edited = parseJsonRecord(copy.edited_json) as TravelEditContent | undefined
  if (!Array.isArray(edited?.lines)) refuseDamaged(copy)
  const corrected = applyLocalTravelEdit(received, { edited, editedAt: copy.edited_at })
  return { ...corrected, registration_original: received }
}

function refuseDamaged({ server_id }: MasterCopy): never {
  throw new Error(`差旅登记 ${server_id} 的本地内容损坏，请恢复备份，不能退回网页旧值`)
}

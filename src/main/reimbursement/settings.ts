/*
 * Reads and writes a fixed list of settings, the unit's identity and the print choices, for
 * callers that name a key. Reads and saves alike put the key through the whitelist, so an unlisted
 * one throws before any value is read or written. A save then picks the permission by the kind of
 * key and writes inside a transaction.
 */
import { REIMBURSEMENT_PRINT_SETTING_KEYS } from '../../shared/reimbursement/print-settings.ts'
import { TRAVEL_PRINT_SETTING_KEYS } from '../../shared/travel-mobile/print-settings.ts'
import { requirePermission } from '../app/auth/index.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { getSetting, setSetting } from '../app/settings/index.ts'
import { assertUnitIsNotLocked } from '../unit/index.ts'

const LOCKED_UNIT_KEYS = ['unit_name', 'unit_code']
const UNIT_KEYS = [...LOCKED_UNIT_KEYS, 'unit_short']
const PRINT_KEYS = [
  ...Object.values(REIMBURSEMENT_PRINT_SETTING_KEYS),
  ...Object.values(TRAVEL_PRINT_SETTING_KEYS),
]
const SETTINGS_WHITELIST = [...UNIT_KEYS, ...PRINT_KEYS]

export async function readReimbursementSetting(key: string): Promise<string> {
  return getSetting(await getDatabase(), allowedKey(key))
}

export async function readReimbursementSettings(keys: string[]): Promise<Record<string, string>> {
  if (!Array.isArray(keys) || keys.length > SETTINGS_WHITELIST.length)
    throw new Error('设置键列表无效')
  const db = await getDatabase()
  return Object.fromEntries(keys.map(allowedKey).map((key) => [key, getSetting(db, key)]))
}

/** Whoever may print may choose the printer; the unit is the administrator's. */
export async function saveReimbursementSetting(key: string, value: string) {
  await requirePermission(UNIT_KEYS.includes(allowedKey(key)) ? 'core.write' : 'reimbursement.view')
  if (typeof value !== 'string') throw new Error('设置值必须是文本')
  await transact((db) => {
    // The lock is asked about only when the trimmed value differs from the stored one, so sending
    // back an unchanged name still works. unit_short is not held by the lock.
    if (LOCKED_UNIT_KEYS.includes(key) && value.trim() !== getSetting(db, key))
      assertUnitIsNotLocked(db)
    setSetting(db, key, value)
  })
}

function allowedKey(key: string): string {
  if (!SETTINGS_WHITELIST.includes(key)) throw new Error('该设置不允许通过通用接口访问')
  return key
}

import { parseJsonRecord } from '../../../shared/json.ts'
import type { Connection } from '../database/index.ts'

export const SYNCED_SETTING_KEYS: ReadonlySet<string> = new Set([
  'unit',
  'unit_code',
  'unit_name',
  'unit_short',
  'auto-voucher-generate-rules',
  'voucher-check-rules',
  'monthly-payroll',
  'external-site-urls',
])
export const SYNCED_SETTING_KEY_PREFIXES = [
  'monthly-payroll.salary-import-scope.',
  'invoice_config.',
]

/** Keys that name the unit live inside its record; here the members that answer for them. */
const UNIT_KEYS: ReadonlyMap<string, readonly string[]> = new Map([
  ['unit_name', ['unitFullName']],
  ['unit_code', ['unitImportCode']],
  ['unit_short', ['unitShort', 'unitFullName']],
])

/** The paired PC gets these; all others stay on the PC that wrote them. */
export function isSyncedSettingKey(key: string): boolean {
  return (
    SYNCED_SETTING_KEYS.has(key) ||
    SYNCED_SETTING_KEY_PREFIXES.some((prefix) => key.startsWith(prefix))
  )
}

/** An absent setting reads as an empty text. */
export function getSetting(db: Connection, key: string): string {
  const members = UNIT_KEYS.get(key)
  if (members) {
    const unit = readJsonSetting(db, 'unit')
    const text = members.map((member) => trimmedText(unit?.[member])).find(Boolean)
    if (text) return text
  }
  return readValue(db, key)
}

export function setSetting(db: Connection, key: string, value: string) {
  const [member] = UNIT_KEYS.get(key) ?? []
  if (member)
    writeJsonSetting(db, 'unit', { ...readJsonSetting(db, 'unit'), [member]: value.trim() })
  else writeValue(db, key, value)
}

/** Nothing when the setting is absent or unreadable. */
export function readJsonSetting(db: Connection, key: string): Record<string, unknown> | undefined {
  return parseJsonRecord(readValue(db, key))
}

export function writeJsonSetting(db: Connection, key: string, value: object) {
  writeValue(db, key, JSON.stringify(value))
}

function readValue(db: Connection, key: string): string {
  const row = db.get<{ value: string | null }>('SELECT value FROM app_settings WHERE key = ?', [
    key,
  ])
  return row?.value ?? ''
}

function writeValue(db: Connection, key: string, value: string) {
  db.run(
    `
    INSERT INTO app_settings (key, value, updated_at)
    VALUES (?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = CURRENT_TIMESTAMP`,
    [key, value],
  )
}

function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

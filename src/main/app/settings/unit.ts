import { DEFAULT_UNIT_SETTINGS, type UnitSettings } from '../../../shared/app/settings.ts'
import type { Connection } from '../database/index.ts'
import { readJsonSetting } from './store.ts'

export function readUnitSettings(db: Connection): UnitSettings {
  return {
    ...structuredClone(DEFAULT_UNIT_SETTINGS),
    ...membersWithValue(readJsonSetting(db, 'unit')),
  }
}

/** Also those that only a later version knows: the record travels between the paired PCs. */
export function membersWithValue(record: object | undefined): Partial<UnitSettings> {
  const members = Object.entries(record ?? {})
  return Object.fromEntries(members.filter(([, value]) => value !== null && value !== undefined))
}

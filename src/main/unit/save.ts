import { isDeepStrictEqual } from 'node:util'
import {
  DEFAULT_UNIT_SETTINGS,
  UNIT_PAYMENT_MEMBERS,
  type UnitSettings,
  withPlainAccounts,
} from '../../shared/app/settings.ts'
import type { Connection } from '../app/database/index.ts'
import { membersWithValue, readUnitSettings, writeJsonSetting } from '../app/settings/index.ts'
import { assertUnitIsNotLocked, getUnitSettingsLockState } from './lock.ts'

/** The forms send these only at times, so a save without them keeps what is stored. */
const KEPT_WHEN_ABSENT = [
  'schoolHireUnitName',
  'schoolHireBudgetProjectCode',
  'insuranceDepositAccountTail',
] as const

const UNIT_EDITABLE_WHEN_LOCKED: ReadonlySet<string> = new Set<keyof UnitSettings>([
  ...UNIT_PAYMENT_MEMBERS,
  'hasTemporaryStaff',
  'largeMedicalMonthlyRate',
  ...KEPT_WHEN_ABSENT,
])

/** Answers what is stored from now on; once business data exists, the unit stays who it is. */
export function saveUnitSettings(db: Connection, input: Partial<UnitSettings>): UnitSettings {
  const current = readUnitSettings(db)
  const given: Partial<UnitSettings> = {
    ...pick(current, (member) => KEPT_WHEN_ABSENT.some((kept) => kept === member)),
    ...membersWithValue(input),
  }
  const wanted = withPlainAccounts({ ...structuredClone(DEFAULT_UNIT_SETTINGS), ...given })

  if (!isSameIdentity(current, given)) assertUnitIsNotLocked(db)
  const settings = getUnitSettingsLockState(db).locked
    ? { ...current, ...pick(wanted, (member) => UNIT_EDITABLE_WHEN_LOCKED.has(member)) }
    : wanted
  writeJsonSetting(db, 'unit', settings)
  return settings
}

function isSameIdentity(current: UnitSettings, given: Partial<UnitSettings>): boolean {
  return Object.keys(DEFAULT_UNIT_SETTINGS)
    .filter((member) => !UNIT_EDITABLE_WHEN_LOCKED.has(member))
    .every((member) =>
      isDeepStrictEqual(
        comparable(current[member as keyof UnitSettings]),
        comparable(given[member as keyof UnitSettings]),
      ),
    )
}

/** Salary types stored before they had the flag are the same as ones sent with false. */
function comparable(value: UnitSettings[keyof UnitSettings]) {
  if (!Array.isArray(value)) return value ?? ''
  return value.map((type) => ({ ...type, onlyFirstBatch: type.onlyFirstBatch ?? false }))
}

function pick(settings: UnitSettings, isWanted: (member: string) => boolean) {
  return Object.fromEntries(Object.entries(settings).filter(([member]) => isWanted(member)))
}

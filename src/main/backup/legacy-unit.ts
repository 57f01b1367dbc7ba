/*
 * Finds out which unit the present data and a backup belong to, and refuses a restore when they
 * differ or cannot be compared. Both sides pass through the same reading of the settings table, so
 * old and new forms of the settings end up as one identity. For a backup the manifest is asked
 * first and its database fills the gaps.
 */
import { DatabaseSync } from 'node:sqlite'
import { isRecord, parseJsonRecord } from '../../shared/json.ts'
import { toTrimmedText, withoutBlanks } from '../../shared/text.ts'
import { getDatabase } from '../app/database/index.ts'

/**
 * Trimmed texts; an empty one means that the value is not known.
 */
export interface LegacyUnitIdentity {
  unitName: string
  unitCode: string
  unitShort: string
}

const UNIT_SETTINGS = `
  SELECT key, value
  FROM app_settings
  WHERE key IN ('unit', 'unit_name', 'unit_code', 'unit_short')`

export async function readCurrentUnit(): Promise<LegacyUnitIdentity> {
  return unitOfSettings((await getDatabase()).all(UNIT_SETTINGS))
}

/** As the manifest names it; what that leaves open, the backup's database tells. */
export function readBackupUnit(manifestUnit: unknown, databaseFile: string): LegacyUnitIdentity {
  const unit = isRecord(manifestUnit) ? manifestUnit : {}
  // An empty text in the first spelling must fall through to the second, which `||` does and `??`
  // would not.
  const named = identity(
    unit.unitName || unit.unit_name,
    unit.unitCode || unit.unit_code,
    unit.unitShort || unit.unit_short,
  )
  // Name and code are enough to compare and describe a unit, so the database is not opened for a
  // missing short name alone.
  if (named.unitName && named.unitCode) return named
  const stored = unitOfDatabase(databaseFile)
  return {
    unitName: named.unitName || stored.unitName,
    unitCode: named.unitCode || stored.unitCode,
    unitShort: named.unitShort || stored.unitShort,
  }
}

/** The codes decide; the names only where one side has no code. */
export function assertSameUnit(current: LegacyUnitIdentity, backup: LegacyUnitIdentity) {
  const units = `当前单位：${describeUnit(current)}；备份单位：${describeUnit(backup)}`
  // Picks the first field that both sides have. If both have codes that differ, equal names do not
  // help.
  const member = (['unitCode', 'unitName'] as const).find((name) => current[name] && backup[name])
  if (!member) throw new Error(`无法确认同单位，禁止恢复。${units}`)
  // “AB12” and “ab 12” both become “ab12” and match.
  if (withoutBlanks(current[member]).toLowerCase() !== withoutBlanks(backup[member]).toLowerCase())
    throw new Error(`单位不一致，禁止恢复。${units}`)
}

function unitOfDatabase(file: string): LegacyUnitIdentity {
  using database = new DatabaseSync(file, { readOnly: true })
  // For a missing table this yields no row, where selecting from the table itself would throw.
  const hasSettings = database.prepare(`SELECT 1 FROM pragma_table_info('app_settings')`).get()
  return unitOfSettings(hasSettings ? database.prepare(UNIT_SETTINGS).all() : [])
}

function unitOfSettings(rows: Record<string, unknown>[]): LegacyUnitIdentity {
  const settings = Object.fromEntries(rows.map(({ key, value }) => [key, toTrimmedText(value)]))
  const { unitFullName, unitImportCode, unitShort } = parseJsonRecord(settings.unit) ?? {}
  const unit = identity(unitFullName, unitImportCode, unitShort || unitFullName)
  // The JSON under `unit` wins as soon as it gives one value; the three separate keys are used
  // only if it gives none, and the two forms are never mixed.
  return Object.values(unit).some(Boolean)
    ? unit
    : identity(settings.unit_name, settings.unit_code, settings.unit_short)
}

function identity(name: unknown, code: unknown, short: unknown): LegacyUnitIdentity {
  return {
    unitName: toTrimmedText(name),
    unitCode: toTrimmedText(code),
    unitShort: toTrimmedText(short),
  }
}

function describeUnit({ unitName, unitCode }: LegacyUnitIdentity): string {
  return `${unitName || '无单位名称'}（${unitCode ? `代码 ${unitCode}` : '无单位代码'}）`
}

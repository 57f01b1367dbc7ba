/*
 * Keeps the print settings as one JSON record under a single key. Saving reads, merges, normalizes
 * and writes inside one transaction, so a stored text that does not parse stops the save before
 * anything is written.
 */
import { printRecord } from '../../shared/print/profiles.ts'
import {
  assertPrintSettingsRecord,
  DEFAULT_PRINT_SETTINGS,
  normalizeMonthlyPayrollPrintSettings,
  type PrintSettings,
} from '../../shared/print/settings.ts'
import { type Connection, transact } from '../app/database/index.ts'
import { getSetting, writeJsonSetting } from '../app/settings/index.ts'

const PRINT_SETTINGS_KEY = 'monthlyPayrollPrintSettings'

/** A damaged record is refused and kept: defaults would misprint every calibrated form. */
export function readPrintSettings(db: Connection): PrintSettings {
  const text = getSetting(db, PRINT_SETTINGS_KEY)
  // A missing or empty text means the defaults.
  return normalizeMonthlyPayrollPrintSettings(text ? parseStored(text) : DEFAULT_PRINT_SETTINGS)
}

/** Profiles are merged key by key; every other field replaces the stored one. */
export async function saveMonthlyPayrollPrintSettings(
  patch: Partial<PrintSettings>,
): Promise<PrintSettings> {
  assertPrintSettingsRecord(patch)
  return transact((db) => {
    const current = readPrintSettings(db)
    const merged = (map: 'reportProfiles' | 'voucherProfiles', label: string) => ({
      ...current[map],
      ...printRecord(patch[map] ?? {}, label),
    })
    // The merged maps come after the patch, whose own maps would otherwise replace the stored
    // ones: with profiles A and B stored, a patch that holds only B leaves A as it was.
    const changed = {
      ...current,
      ...patch,
      printProfileVersion: 1,
      reportProfiles: merged('reportProfiles', '报表配置'),
      voucherProfiles: merged('voucherProfiles', '凭证配置'),
    }
    const next = normalizeMonthlyPayrollPrintSettings(changed, true)
    writeJsonSetting(db, PRINT_SETTINGS_KEY, next)
    return next
  })
}

function parseStored(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error('本机打印设置内容损坏，原配置已保留，未自动重置打印校准', { cause })
  }
}

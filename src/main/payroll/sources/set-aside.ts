/**
 * After a switch back the month's current version counts, although the import folder still holds the
 * file that it was preferred to. That very file is remembered here, for its month and on this PC.
 */

import type { SourceVersionKind } from '../../../shared/payroll/sources/sources.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import type { Connection } from '../../app/database/index.ts'
import { readJsonSetting, writeJsonSetting } from '../../app/settings/index.ts'

export interface ImportFile {
  path: string
  /** Changes whenever the file does. */
  signature: string
}

const SETTING = 'payroll-sources-set-aside'

/** Without a file, whatever lies in the folder counts again. */
export function setSourceFileAside(
  db: Connection,
  period: Period,
  kind: SourceVersionKind,
  file?: ImportFile,
) {
  const stored = readJsonSetting(db, SETTING)
  writeJsonSetting(db, SETTING, { ...stored, [keyOf(period, kind)]: file && markOf(file) })
}

/**
 * The months in which the file does not count, as month keys. Where no version is left to take its
 * place, as after a wipe, it counts.
 */
export function monthsWithoutSourceFile(
  db: Connection,
  kind: SourceVersionKind,
  file: ImportFile,
): string[] {
  const stored = readJsonSetting(db, SETTING) ?? {}
  const sql = `
    SELECT year, month
    FROM monthly_payroll_source_versions
    WHERE kind = ? AND status = 'current'`
  return db
    .all<Period>(sql, [kind])
    .filter((period) => stored[keyOf(period, kind)] === markOf(file))
    .map(payrollPeriodKey)
}

/** Whether this file was set aside in the month and has changed since, so that it counts again. */
export function isSwitchedBackFrom(
  db: Connection,
  period: Period,
  kind: SourceVersionKind,
  filePath: string,
): boolean {
  const mark = readJsonSetting(db, SETTING)?.[keyOf(period, kind)]
  return typeof mark === 'string' && mark.endsWith(` ${filePath}`)
}

function keyOf(period: Period, kind: SourceVersionKind) {
  return `${payrollPeriodKey(period)} ${kind}`
}

function markOf({ path, signature }: ImportFile) {
  return `${signature} ${path}`
}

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
  const key = `${payrollPeriodKey(period)} ${kind}`
  writeJsonSetting(db, SETTING, { ...stored, [key]: file && [file.path, file.signature] })
}

/** The months in which the file does not count, as month keys. */
export function monthsWithoutSourceFile(
  db: Connection,
  kind: SourceVersionKind,
  { path, signature }: ImportFile,
): string[] {
  const file = JSON.stringify([path, signature])
  return Object.entries(readJsonSetting(db, SETTING) ?? {})
    .filter(([key, value]) => key.endsWith(` ${kind}`) && JSON.stringify(value) === file)
    .map(([key]) => key.split(' ')[0])
}

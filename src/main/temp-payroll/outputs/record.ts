/** Files and the row that records them come about together, or not at all. */

import { rmSync } from 'node:fs'
import { basename } from 'node:path'
import { utcTimestamp } from '../../../shared/dates.ts'
import { sixDigitMonth } from '../../../shared/periods.ts'
import type {
  SchoolHirePushStatus,
  TemporaryOutputFormat,
} from '../../../shared/temp-payroll/outputs.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'
import { sha256OfFile } from '../../app/digests.ts'
import { replaceFile } from '../../app/files.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { getTemporaryPayrollVersion } from '../ledger/index.ts'
import { assertOutputUsesCurrentVersion, type LoadedOutput } from './load.ts'

/** Empty for every output but an accounting package. */
export interface TemporaryPayrollVoucherState {
  accounting?: boolean
  /**
   * Compared with NUMBERING_VERSION before a package is reused; records without it count as
   * numbered the old way.
   */
  numberingVersion?: number
  pushStatus?: SchoolHirePushStatus
  /**
   * SHA-256 of the voucher file when it was recorded. Reuse and push both compare the file with
   * it.
   */
  fileHash?: string
  attemptId?: string
  updatedAt?: string
}

interface OutputFiles {
  filePath?: string
  /** With it the output is an accounting package, and `filePath` its voucher. */
  salaryFilePath?: string
  /** Of the package that this one replaces: what may have arrived stays known. */
  previousPushStatus?: SchoolHirePushStatus
}

/** Since this numbering the school-hired voucher is number 2. */
export const NUMBERING_VERSION = 2

/**
 * Writes the output row, then one path row per file, and returns the new output's id. The
 * accounting package calls it inside a transaction, so that a failing path row takes the output
 * row with it.
 */
export function saveTemporaryPayrollOutputRecord(
  db: Connection,
  loaded: LoadedOutput,
  format: TemporaryOutputFormat,
  files: OutputFiles = {},
): number {
  const { request, periodId, snapshot } = loaded
  const { reportPeriod, document, includeEmployer } = request
  // Read again because the ledger may have moved on since loading: the version must still be the
  // same row and, if the request demands it, still the current one.
  const version = getTemporaryPayrollVersion(db, request.period, request.version)
  if (version.id !== periodId) throw new Error('临时工资所属版本发生变化，输出未保存')
  assertOutputUsesCurrentVersion(request, version.is_current === 1)

  const outputOptions = {
    format,
    reportPeriod,
    ...(document !== 'ledger' && { document }),
    includeEmployer,
  }
  // A version that is no longer current can be saved only when requireCurrent is false, and is
  // then marked outdated from the start. The name is kept without its folder; the full path goes
  // into the local files table.
  const id = insertRow(db, 'temporary_payroll_outputs', {
    period_id: periodId,
    kind: `ledger-${format}`,
    outdated: Number(version.is_current !== 1),
    report_json: JSON.stringify({ ...snapshot, outputOptions }),
    voucher_json: JSON.stringify(voucherStateOf(files)),
    output_file_name: basename(files.filePath ?? ''),
  })
  // The keys become the role prefixes that list.ts looks up, so output 12 gets `output:12` and, in
  // a package, `salary-output:12`.
  const roles = { output: files.filePath, 'salary-output': files.salaryFilePath }
  for (const [role, path] of Object.entries(roles))
    if (path)
      insertRow(db, 'temporary_payroll_local_files', {
        period_id: periodId,
        role: `${role}:${id}`,
        absolute_path: path,
      })
  return id
}

/** Such as 报账202406_工资202405_v1_20240610-010203; the time is UTC. */
export function outputNameEnding({
  request: { period, reportPeriod, version },
}: LoadedOutput): string {
  const salary = sixDigitMonth(period)
  // Without a report month, as for a plain ledger, only the salary month leads:
  // 202405_v1_20240610-010203.
  const months = reportPeriod ? `报账${sixDigitMonth(reportPeriod)}_工资${salary}` : salary
  const stamp = utcTimestamp(now(), '-')
  return `${months}_v${version}_${stamp}`
}

export function writeDataOutputFile(name: string, bytes: Uint8Array): string {
  const path = dataOutputFilePath(name)
  replaceFile(path, bytes)
  return path
}

/** What `work` has written is removed again when it fails. */
export async function withNewFiles<Result>(
  work: (write: typeof writeDataOutputFile) => Promise<Result>,
  whenLeftOver: (paths: string[]) => string,
): Promise<Result> {
  const written: string[] = []
  try {
    return await work((name, bytes) => {
      const path = writeDataOutputFile(name, bytes)
      // Noted only once the write has returned, so the cleanup deals with finished files alone.
      written.push(path)
      return path
    })
  } catch (cause) {
    // The filter does the removing as it goes, and since tryRemove doesn't throw, one stubborn
    // file doesn't keep the others from being tried.
    const leftOver = written.filter((path) => !tryRemove(path))
    // The original error passes through unchanged when the cleanup succeeded. Otherwise the
    // caller's message about leftovers replaces it and carries it as the cause.
    throw leftOver.length ? new Error(whenLeftOver(leftOver), { cause }) : cause
  }
}

function tryRemove(path: string) {
  try {
    // With `force`, a file that is already gone counts as removed.
    rmSync(path, { force: true })
    return true
  } catch (error) {
    console.warn('[temporary-payroll]', error)
    return false
  }
}

/**
 * Only an output with both files is an accounting package; the rest get an empty state, which push
 * refuses. The hash is taken from the written file, so the files must exist before the record is
 * saved.
 */
function voucherStateOf({
  filePath,
  salaryFilePath,
  previousPushStatus,
}: OutputFiles): TemporaryPayrollVoucherState {
  if (!filePath || !salaryFilePath) return {}
  return {
    accounting: true,
    numberingVersion: NUMBERING_VERSION,
    pushStatus: previousPushStatus ?? 'pending',
    fileHash: sha256OfFile(filePath),
  }
}

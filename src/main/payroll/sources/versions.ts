/*
 * Keeps a history of the source files of each month, with one current version per kind.
 * Registering a file hashes it, makes sure an intact copy of its content exists, and then makes
 * that content current in a transaction; a known content revives its row instead of adding one.
 * Switching back makes an older version current after its copy has been checked. Both outdate the
 * month's payroll runs when the version in use changes, except for the first social security
 * declaration. File work comes before the transaction, which therefore reads the rows again.
 */
import path from 'node:path'
import { parseJsonRecord } from '../../../shared/json.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import {
  normalizeSourceVersionKind,
  type ParsedMonthlySources,
  receivedFileName,
  type SourceFileVersion,
  type SourceVersionKind,
  sourceVersionKindLabel,
} from '../../../shared/payroll/sources/sources.ts'
import type { Period } from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../../app/database/index.ts'
import { setModifiedTime } from '../../app/files.ts'
import { markMonthlyPayrollRunsOutdatedWhere } from '../../worksheets/salary/index.ts'
import { type ImportFile, isSwitchedBackFrom, setSourceFileAside } from './set-aside.ts'
import {
  archiveSourceVersionCopy,
  hashSourceFile,
  isIntactCopy,
  isOwnCopy,
} from './version-copies.ts'
import {
  collectMonthlyPayrollSourceEntries,
  type MonthlyPayrollSourceEntry,
} from './version-entries.ts'

const TABLE = 'monthly_payroll_source_versions'

/** Makes the content of each file the month's current version of its kind, one after another. */
export async function registerMonthlyPayrollSources(
  input: MonthlyPayrollInput,
  parsed: ParsedMonthlySources,
) {
  const period = { year: Number(input.year), month: Number(input.month) }
  // A missing year or month becomes NaN here, and nothing is registered.
  if (!Number.isInteger(period.year) || !Number.isInteger(period.month)) return
  // Each file has its own transaction, so if a later one fails, the earlier ones stay registered.
  for (const entry of collectMonthlyPayrollSourceEntries(input, parsed))
    await registerSource(period, entry)
}

/** From then on it counts in its month instead of the file that is the folder's newest of its kind. */
export async function setMonthlyPayrollSourceVersionCurrent(
  id: number,
  newestFiles: Partial<Record<SourceVersionKind, ImportFile>> = {},
): Promise<SourceFileVersion> {
  const { kind, archivePath, filePath, sha256 } = getVersion(await getDatabase(), id)
  // A version without a copy of its own is read from where the file was found.
  const copy = await hashSourceFile(archivePath || filePath).catch((cause) => {
    throw new Error(`本机读不到该版本的副本，不能切回：${messageOf(cause)}`, { cause })
  })
  if (copy.sha256 !== sha256) throw new Error('源文件版本副本已被修改或损坏，不能切回')

  const newest = newestFiles[kind]
  // Where the folder's newest file has this very content, it is not passed on to be set aside.
  const isInFolder = newest && (await hashSourceFile(newest.path)).sha256 === sha256

  return transact((db) => {
    // Read again, as the version may have changed while the files were being hashed.
    const version = getVersion(db, id)
    setSourceFileAside(db, version, kind, isInFolder ? undefined : newest)
    // Comes after the setting aside, which is thus done for a current version too; the runs stay
    // as they are.
    if (version.status === 'current') return version
    // Has to come before the update: it replaces whatever is current, and would undo the switch if
    // it ran second.
    replaceCurrentVersions(db, version, kind)
    updateRow(db, TABLE, id, { status: 'current', replaced_at: null })
    const reason = `${sourceVersionKindLabel(kind)}源文件已切回历史版本`
    markPeriodRunsOutdatedForSource(db, version, reason)
    return getVersion(db, id)
  })
}

/** By kind; within a kind the current version, then the others from the newest down. */
export function listMonthlyPayrollSourceVersions(
  db: Connection,
  { year, month }: Period,
): SourceFileVersion[] {
  // The status sorts by the alphabet, which puts current before replaced. The id decides between
  // versions created at the same time.
  const sql = `
    SELECT *
    FROM ${TABLE}
    WHERE year = ? AND month = ?
    ORDER BY kind, status, created_at DESC, id DESC`
  return db.all(sql, [year, month]).map(toMonthlyPayrollSourceVersion)
}

/**
 * After a switch back the month works on our own copy. Before that file is changed, its version
 * gets another copy.
 */
export async function releaseArchiveCopy(period: Period, filePath: string) {
  const version = listMonthlyPayrollSourceVersions(await getDatabase(), period).find(
    ({ archivePath }) => archivePath === filePath,
  )
  // Nothing to do for a file that is no version's copy, or whose content already differs from the
  // version's digest.
  if (!version || !(await isIntactCopy(filePath, version.sha256))) return
  // The old path is taken, so the new copy gets a name of its own, and the row points to it before
  // the caller changes the file.
  const copy = await archiveSourceVersionCopy(period, version.kind, filePath, version.sha256)
  await transact((db) => updateRow(db, TABLE, version.id, { archive_path: copy }))
}

async function registerSource(period: Period, entry: MonthlyPayrollSourceEntry) {
  const { kind, filePath } = entry
  const { size, modifiedAt, sha256 } = await hashSourceFile(filePath)
  const knownCopy = findVersions(await getDatabase(), period, kind, sha256).known?.archivePath
  // A copy that was lost or altered is made anew from the file; an intact one is used again.
  const archivePath =
    knownCopy && (await isIntactCopy(knownCopy, sha256))
      ? knownCopy
      : await archiveSourceVersionCopy(period, kind, filePath, sha256)
  // The same content may have come again: whatever was saved before this file is older than it.
  setModifiedTime(archivePath, modifiedAt)

  await transact((db) => {
    if (isSwitchedBackFrom(db, period, kind, filePath)) setSourceFileAside(db, period, kind)
    // Looked up a second time, for the rows may have changed since the copy was chosen.
    const { current, known } = findVersions(db, period, kind, sha256)
    // Content that is already current outdates no run; at most the row is pointed to a new copy.
    if (current?.sha256 === sha256) {
      if (current.archivePath !== archivePath)
        updateRow(db, TABLE, current.id, { archive_path: archivePath })
      return
    }
    // Must precede the writing of the row below, or the version just made current would be
    // replaced at once.
    replaceCurrentVersions(db, period, kind)
    const row = { ...currentRowOf(entry), archive_path: archivePath, file_size: size }
    // The tax was written into our own copy; the workbook still has its place in the folder.
    if (current && isOwnCopy(filePath)) row.file_path = current.filePath
    // Reviving the known row keeps its id and avoids a second version with the same content in
    // this month and kind.
    if (known) updateRow(db, TABLE, known.id, row)
    else insertRow(db, TABLE, { ...period, kind, sha256, ...row })
    // A run from before the month's first declaration is completed by the next generation.
    if (current || kind !== 'social')
      markPeriodRunsOutdatedForSource(db, period, `本月${sourceVersionKindLabel(kind)}源文件已更新`)
  })
}

/** The version in use, and the one that has this content. */
function findVersions(db: Connection, period: Period, kind: SourceVersionKind, sha256: string) {
  // Both may be the same version, and either is undefined where there is none.
  const versions = listMonthlyPayrollSourceVersions(db, period).filter(
    (version) => version.kind === kind,
  )
  return {
    current: versions.find(({ status }) => status === 'current'),
    known: versions.find((version) => version.sha256 === sha256),
  }
}

function getVersion(db: Connection, id: number): SourceFileVersion {
  const row = db.get(`SELECT * FROM ${TABLE} WHERE id = ?`, [id])
  if (!row) throw new Error('未找到源文件版本')
  return toMonthlyPayrollSourceVersion(row)
}

function replaceCurrentVersions(db: Connection, { year, month }: Period, kind: SourceVersionKind) {
  db.run(
    `
    UPDATE ${TABLE}
    SET status = 'replaced', replaced_at = ?
    WHERE year = ? AND month = ? AND kind = ? AND status = 'current'`,
    [now().toISOString(), year, month, kind],
  )
}

function markPeriodRunsOutdatedForSource(db: Connection, { year, month }: Period, reason: string) {
  // Runs already outdated are included so that their successful pushes are marked for repeating as
  // well; their first reason stays.
  markMonthlyPayrollRunsOutdatedWhere(db, 'year = ? AND month = ?', [year, month], reason, {
    includesOutdated: true,
  })
}

/**
 * Clears replaced_at as well, because the row may be written over a version that had been
 * replaced.
 */
function currentRowOf({ filePath, rowCount, totalAmount, summary }: MonthlyPayrollSourceEntry) {
  return {
    file_path: filePath,
    file_name: receivedFileName(path.basename(filePath)),
    row_count: rowCount,
    total_amount: totalAmount,
    summary_json: JSON.stringify(summary),
    status: 'current',
    replaced_at: null,
  }
}

/**
 * A status other than replaced reads as current, and a summary that cannot be had becomes an empty
 * record.
 */
function toMonthlyPayrollSourceVersion(row: Row): SourceFileVersion {
  return {
    id: Number(row.id),
    year: Number(row.year),
    month: Number(row.month),
    kind: normalizeSourceVersionKind(row.kind),
    filePath: String(row.file_path ?? ''),
    archivePath: row.archive_path as string | null,
    fileName: String(row.file_name),
    fileSize: Number(row.file_size),
    sha256: String(row.sha256),
    rowCount: Number(row.row_count),
    totalAmount: Number(row.total_amount),
    summary: parseJsonRecord(row.summary_json as string | null) ?? {},
    status: row.status === 'replaced' ? 'replaced' : 'current',
    replacedAt: row.replaced_at as string | null,
    createdAt: String(row.created_at ?? ''),
  }
}

/** The two steps of an import. The commit stores what its preview showed, or nothing. */

import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { distinct } from '../../../shared/lists.ts'
import {
  diffTemporaryPayrollPeople,
  type TemporaryImportConfirmation,
  type TemporaryImportPreview,
  type TemporaryImportResult,
} from '../../../shared/temp-payroll/import.ts'
import { countTemporaryPeople } from '../../../shared/temp-payroll/people.ts'
import { stampTemporaryAmountSources } from '../../../shared/temp-payroll/sources.ts'
import { summarizeTemporaryPayrollLedger } from '../../../shared/temp-payroll/totals.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { sha256OfFile, sha256OfJson } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import {
  guessCurrentTemporaryPayrollPeriod,
  readTemporaryPayrollUnitContext,
  saveTemporaryPayrollVersion,
} from '../ledger/index.ts'
import { type ImportReview, reviewImport } from './review.ts'
import { chooseSheet } from './sheet-choice.ts'
import {
  parseTemporaryPayrollSheet,
  readTemporaryPayrollWorkbook,
  type TemporaryPayrollSheetParse,
} from './workbook.ts'

/** The same file and the same target give the same rows, so the rows need not be kept. */
type ShownPreview = ReturnType<typeof fingerprintsOf> & {
  path: string
  sheetName: string
  unitKey: string
  /**
   * Null means there was no file at the path when it was hashed. Null is compared like any hash,
   * so a file that turns up later counts as a change.
   */
  fileHash: string | null
}

/**
 * Past this count the preview remembered first is dropped, and committing it is refused just like
 * an unknown one.
 */
const PREVIEWS_KEPT = 100
const FILE_CHANGED = '来源文件已变化，请重新预览'

const temporaryImportPreviewCache = new Map<string, ShownPreview>()

/**
 * Ends by remembering fingerprints under a random id and returning that id with the description.
 * The commit has to name the id, because it compares its own reading with these fingerprints.
 */
export async function previewTemporaryPayrollImport(
  path: string,
  targetPeriod?: string,
): Promise<TemporaryImportPreview> {
  assertStaffIsEnabled(await getDatabase())
  // Hashed before the workbook is read and compared again afterwards, so that the rows and the
  // hash belong to the same bytes.
  const fileHash = sha256OfFileOrNull(path)
  const sheets = await readUnchanged(path, fileHash)
  const db = await getDatabase()
  // The guessed month only helps to pick the sheet. The review below gets targetPeriod as it was
  // given, so a month stated in the sheet can still take precedence over the guess.
  const chosen = chooseSheet(sheets, targetPeriod || guessCurrentTemporaryPayrollPeriod(db))
  const sheet = parseTemporaryPayrollSheet(chosen.sheet)
  const review = reviewImport(db, sheet, chosen.others, targetPeriod)
  const fingerprints = fingerprintsOf(sheet, review, fileHash)
  const { unitKey } = review.unit
  const { sheetName } = sheet
  return {
    previewId: remember({ ...fingerprints, path, sheetName, unitKey, fileHash }),
    sourceContentHash: fingerprints.contentHash,
    existingVersion: fingerprints.version,
    ...describe(sheet, review),
  }
}

/**
 * Trusts nothing but the remembered fingerprints: the file is read and reviewed afresh, and the
 * result must match them before anything is saved. A targetPeriod that leads to another month than
 * in the preview fails too, since the month is part of the content hash.
 */
export function commitTemporaryPayrollImport(
  path: string,
  targetPeriod: string | undefined,
  confirmation: TemporaryImportConfirmation,
): Promise<TemporaryImportResult> {
  return runExclusiveOperation('导入临时工资台账', async () => {
    const shown = temporaryImportPreviewCache.get(confirmation?.previewId)
    // An id that is unknown, dropped or already used gives undefined, which equals no path, so one
    // comparison refuses both a missing preview and the preview of another file.
    if (shown?.path !== path) throw new Error('请先预览完整差异并确认；旧预览或无预览不可提交')
    if (readTemporaryPayrollUnitContext(await getDatabase()).unitKey !== shown.unitKey)
      throw new Error('单位已变化，请重新预览')
    assertFileIs(path, shown.fileHash, FILE_CHANGED)
    const sheets = await readUnchanged(path, shown.fileHash)
    // The sheet is found by the name remembered from the preview and not chosen again, because
    // that choice may hang on a guessed month.
    const sheet = parseTemporaryPayrollSheet(
      sheets.find(({ name }) => name === shown.sheetName) ?? sheets[0],
    )

    // The review is repeated inside the transaction, so the fingerprints compared and the rows
    // saved come from the same state of the database. The file is checked on both sides of the
    // save; a late change makes the callback throw instead of returning a result.
    const result = await transact((db) => {
      assertStaffIsEnabled(db)
      // The other sheets' names only feed warnings, which no fingerprint covers, so an empty list
      // here cannot cause a mismatch.
      const review = reviewImport(db, sheet, [], targetPeriod)
      assertIsAsConfirmed(sheet, review, shown, confirmation)
      assertFileIs(path, shown.fileHash, FILE_CHANGED)
      const saved = saveImport(db, review, shown)
      assertFileIs(path, shown.fileHash, FILE_CHANGED)
      return saved
    })
    // Reached only after success: a failed commit leaves its preview usable, while a second commit
    // of the same preview is refused.
    temporaryImportPreviewCache.delete(confirmation.previewId)
    return result
  })
}

function describe(sheet: TemporaryPayrollSheetParse, review: ImportReview) {
  const { period, current, existing, rows, warnings, blockers, issues } = review
  const totals = summarizeTemporaryPayrollLedger(rows)
  const personDifferences = diffTemporaryPayrollPeople(existing, rows)
  return {
    period,
    unitName: sheet.unitName,
    preparedBy: sheet.preparedBy,
    hasManualEdits: current?.has_manual_edits === 1,
    // Rows that could not be merged lack the month's other people; nobody is removed by that.
    personDifferences: personDifferences.filter(({ kind }) => kind !== 'removed'),
    existingPeopleCount: existing.length,
    rowCount: totals.rowCount,
    peopleCount: totals.peopleCount,
    skippedBlankRows: sheet.skippedBlankRows,
    grossPay: totals.grossPay,
    deductionTotal: totals.deductionTotal,
    netPay: totals.netPay,
    employerTotal: totals.employerTotal,
    personalTax: totals.personalTax,
    addedPeople: personDifferences
      .filter(({ kind }) => kind === 'added')
      .map(({ name, idCard }) => `${name}|${idCard}`),
    removedPeople: [],
    rowsWithoutIdCard: totals.rowsWithoutIdCard,
    warnings,
    blockers: distinct(blockers),
    issues,
  }
}

/**
 * Blockers come first, then what the user confirmed, then what this process remembered. With
 * expectedVersion 3 and the month now at version 4, the second check refuses.
 */
function assertIsAsConfirmed(
  sheet: TemporaryPayrollSheetParse,
  review: ImportReview,
  shown: ShownPreview,
  confirmation: TemporaryImportConfirmation,
) {
  if (review.blockers.length)
    throw new Error(`临时人员工资表不能导入：${review.blockers.join('；')}`)
  const found = fingerprintsOf(sheet, review, shown.fileHash)
  if (confirmation.expectedVersion !== found.version)
    throw new Error('临时工资版本已变化，请刷新并重新预览后导入')
  if (confirmation.sourceContentHash !== found.contentHash)
    throw new Error('临时工资导入内容已变化，请重新预览并确认')
  if (review.current?.has_manual_edits && confirmation.confirmReplaceManualEdits !== true)
    throw new Error('本月含人工修改，请先预览差异并明确确认增量更新')
  // The version number alone would miss some changes. The target hash also covers the month's own
  // record and its stored rows, so an edit that leaves the version as it was is still noticed.
  if (shown.contentHash !== found.contentHash || shown.targetHash !== found.targetHash)
    throw new Error('预览来源或目标工资已变化，请重新预览')
}

function saveImport(
  db: Connection,
  review: ImportReview,
  shown: ShownPreview,
): TemporaryImportResult {
  const { period, unit, existing } = review
  // The flag for manual edits below is derived from these stamped rows: a single amount marked
  // 'manual' in one row is enough to set it for the month.
  const rows = stampTemporaryAmountSources(review.rows, 'imported', existing)
  // The replacement of manual edits is passed as confirmed because assertIsAsConfirmed has already
  // demanded that confirmation wherever the month has such edits.
  const { importVersion, replacedVersion } = saveTemporaryPayrollVersion(db, {
    period,
    expectedVersion: shown.version,
    unit,
    rows,
    versionSource: 'import',
    hasManualEdits: rows.some((row) => Object.values(row.amountSources).includes('manual')),
    sourceFileName: basename(shown.path),
    sourceContentHash: shown.contentHash,
    sourceFilePath: shown.path,
    confirmReplaceManualEdits: true,
  })
  const peopleCount = countTemporaryPeople(rows)
  return { period, importVersion, rowCount: rows.length, peopleCount, replacedVersion }
}

/**
 * Preview and commit both use this, so equal input gives equal hashes. The content hash takes the
 * rows as parsed from the workbook, before merging; the stored rows go into the target hash.
 */
function fingerprintsOf(
  { unitName, preparedBy, reviewedBy, rows }: TemporaryPayrollSheetParse,
  { period, current, existing, issues }: ImportReview,
  bytes: string | null,
) {
  // A month that is not stored yet has version 0, which the confirmation must then expect.
  return {
    version: current?.import_version ?? 0,
    contentHash: sha256OfJson({ period, unitName, preparedBy, reviewedBy, rows, issues, bytes }),
    targetHash: sha256OfJson({ period: current, rows: existing }),
  }
}

function remember(preview: ShownPreview): string {
  const previewId = randomUUID()
  temporaryImportPreviewCache.set(previewId, preview)
  // A Map yields its keys in the order of insertion, so the first is the oldest. The new entry is
  // already in, so the 101st preview pushes out the first and not itself.
  const [oldest] = temporaryImportPreviewCache.keys()
  if (temporaryImportPreviewCache.size > PREVIEWS_KEPT) temporaryImportPreviewCache.delete(oldest)
  return previewId
}

function assertStaffIsEnabled(db: Connection) {
  if (!readTemporaryPayrollUnitContext(db).enabled)
    throw new Error('本单位未启用临时人员，不能预览或导入临时工资。')
}

async function readUnchanged(path: string, fileHash: string | null) {
  const sheets = await readTemporaryPayrollWorkbook(path)
  assertFileIs(path, fileHash, '来源文件读取期间变化，请重新预览')
  return sheets
}

function assertFileIs(path: string, fileHash: string | null, refusal: string) {
  if (sha256OfFileOrNull(path) !== fileHash) throw new Error(refusal)
}

function sha256OfFileOrNull(path: string) {
  return existsSync(path) ? sha256OfFile(path) : null
}

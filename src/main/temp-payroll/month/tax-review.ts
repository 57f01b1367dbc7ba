/** The tax check before a month is reimbursed. A review holds only for the ledger and files it saw. */

import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { validateMonthlyPayrollSourcePeriods } from '../../../shared/payroll/sources/source-periods.ts'
import { isMonthKey, periodOfKey, sixDigitMonth } from '../../../shared/periods.ts'
import type { TemporaryPayrollOutputRequest } from '../../../shared/temp-payroll/outputs.ts'
import type { TemporaryPayrollRow } from '../../../shared/temp-payroll/row.ts'
import { stampTemporaryAmountSources } from '../../../shared/temp-payroll/sources.ts'
import {
  compareTaxes,
  comparisonWithoutTaxFile,
  emptyTaxComparison,
  needsAcknowledgement,
  type TaxComparison,
  type TemporaryTaxConfirmation,
  type TemporaryTaxReview,
  withTax,
} from '../../../shared/temp-payroll/tax-review.ts'
import { messageOf } from '../../../shared/text.ts'
import { requirePermission } from '../../app/auth/index.ts'
import { now } from '../../app/clock.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { sha256OfFile, sha256OfJson } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { parseTaxWorkbook } from '../../payroll/sources/index.ts'
import {
  getTemporaryPayrollLedgerView,
  readTemporaryPayrollUnitContext,
  saveTemporaryPayrollVersion,
} from '../ledger/index.ts'
import { generateSchoolHireAccountingPackage } from '../outputs/index.ts'
import {
  listTaxFilesOf,
  listUnreadableWorkbooks,
  type TaxFile,
  validateTemporaryPayrollTaxFile,
} from './tax-files.ts'

/**
 * What the main process remembers of a preview. The confirmation sends back little more than the
 * review's id, so unit, ledger hash and file hashes are kept here to be compared with the state at
 * that moment.
 */
interface KeptReview {
  review: TemporaryTaxReview
  unitKey: string
  ledgerHash: string
  files: TaxFile[]
  expiresAtMs: number
}

/**
 * Ten minutes in milliseconds: 10 * 60,000 = 600,000.
 */
const KEPT_MS = 10 * 60_000
const MOST_REVIEWS = 20

/**
 * Held in memory only, so a restart ends every review. A Map keeps its entries in the order they
 * were added, which keep() relies on.
 */
const temporaryTaxReviews = new Map<string, KeptReview>()

export function previewTemporaryPayrollTax(
  request: TemporaryPayrollOutputRequest,
): Promise<TemporaryTaxReview> {
  return runExclusiveOperation('核对校聘个税', async () => {
    const { period, version, reportPeriod } = request ?? {}
    const db = await getDatabase()
    const { enabled, unitKey } = readTemporaryPayrollUnitContext(db)
    if (!enabled) throw new Error('校聘工资功能已停用')
    const view = getTemporaryPayrollLedgerView(db, { period })
    // Only the current version of an editable ledger with at least one row can be reviewed,
    // because confirming may save a new version on top of it.
    if (view.readOnlyReason || view.importVersion !== version || !view.rows.length)
      throw new Error('校聘工资版本已变化或不可修改，请刷新后核对')
    if (!isMonthKey(reportPeriod)) throw new Error('请选择有效报账月份')

    const files = await listTaxFilesOf(reportPeriod)
    const comparison = await compareWithFiles(view.rows, files, reportPeriod)
    // The hashes were taken before the files were parsed. Listing them again makes sure the
    // comparison belongs to the hashes that are kept.
    if (await haveChanged(files, reportPeriod))
      throw new Error('核对期间个税文件发生变化，请重新核对')
    const sourceFileName = files.map(({ fileName }) => fileName).join('、')
    const review = {
      reviewId: randomUUID(),
      period: view.period,
      reportPeriod,
      version,
      sourceFileName,
      ...comparison,
    }
    // The hash covers the whole ledger view and not just its rows, so any other change in the view
    // ends the review as well.
    keep({
      review,
      unitKey,
      ledgerHash: sha256OfJson(view),
      files,
      expiresAtMs: now().getTime() + KEPT_MS,
    })
    return review
  })
}

/** A version that was saved stays, also when the package then fails. */
export function confirmTemporaryPayrollTaxAndGenerate(request: TemporaryTaxConfirmation) {
  return runExclusiveOperation('校聘个税确认及报账', async () => {
    const kept = await findConfirmedReview(request)
    // An empty selection is valid: no version is saved, and the package is made from the requested
    // version with the taxes it has.
    const taxes = chosenTaxes(kept.review, request.selectedTaxRowIndexes)
    // The right to edit is asked for only when a tax is going to be written.
    if (taxes.size) await requirePermission('payroll.edit')
    const saved = taxes.size ? await transact((db) => saveTaxes(db, kept, taxes)) : undefined
    // A review serves once. It goes before the package is made, so after a failure there the user
    // has to preview again, possibly on the version just saved.
    temporaryTaxReviews.delete(request.taxReviewId)
    try {
      return await generateSchoolHireAccountingPackage({
        ...request,
        version: saved ?? request.version,
      })
    } catch (cause) {
      // The message names the saved version, as the new taxes remain although no package came of
      // it.
      throw new Error(
        `${saved ? `个税已保存第${saved}版；` : ''}报表生成失败：${messageOf(cause)}`,
        { cause },
      )
    }
  })
}

async function compareWithFiles(
  rows: TemporaryPayrollRow[],
  files: TaxFile[],
  reportPeriod: string,
): Promise<TaxComparison> {
  const blocked = (reason: string) => ({ ...emptyTaxComparison(), blockers: [reason] })
  // Without a tax file the unreadable workbooks are passed on, since the missing one may be among
  // them.
  if (!files.length) return comparisonWithoutTaxFile(rows, await listUnreadableWorkbooks())
  // Nothing tells which of several files is the declared one, so none is picked.
  if (files.length > 1)
    return blocked(
      '导入目录存在多份个税表，请只保留本次申报使用的一份后重新核对。税额分在几份里时，请先把所有行放进同一份清单，再移出其余文件。',
    )
  try {
    // This must come before parsing: the parser would turn a text into 0, and the comparison would
    // offer that 0 as the new tax.
    await validateTemporaryPayrollTaxFile(files[0].path)
    const tax = await parseTaxWorkbook(files[0].path)
    validateMonthlyPayrollSourcePeriods(periodOfKey(reportPeriod), undefined, tax)
    return compareTaxes(rows, tax)
  } catch (error) {
    // A bad file becomes a blocker in the review instead of failing the request, so the user sees
    // the reason there and the confirmation is refused later.
    return blocked(messageOf(error))
  }
}

async function haveChanged(files: TaxFile[], reportPeriod: string) {
  // Both lists are hashed with names, paths and contents, so a file that was added, removed,
  // renamed or edited counts as a change.
  return sha256OfJson(await listTaxFilesOf(reportPeriod)) !== sha256OfJson(files)
}

function keep(kept: KeptReview) {
  // Oldest first, so the expired ones go before any that is still good.
  for (const [id, { expiresAtMs }] of temporaryTaxReviews)
    if (expiresAtMs <= now().getTime() || temporaryTaxReviews.size >= MOST_REVIEWS)
      temporaryTaxReviews.delete(id)
  temporaryTaxReviews.set(kept.review.reviewId, kept)
}

/**
 * Lets a review through only if nothing it was based on has moved: its age, the request's month
 * and version, unit and ledger, and the files. Nothing is written here, so a refusal leaves the
 * review in place.
 */
async function findConfirmedReview(request: TemporaryTaxConfirmation) {
  const kept = temporaryTaxReviews.get(request?.taxReviewId)
  if (!kept || kept.expiresAtMs <= now().getTime()) throw new Error('个税核对已失效，请重新核对')
  const { review } = kept
  if (review.blockers.length) throw new Error(review.blockers.join('\n'))
  if ((['period', 'version', 'reportPeriod'] as const).some((key) => request[key] !== review[key]))
    throw new Error('报账期间或版本已变化，请重新核对')
  // Called for its checks alone; the rows are read again when they are saved.
  readReviewedLedger(await getDatabase(), kept)
  if (await haveChanged(kept.files, review.reportPeriod))
    throw new Error('个税来源文件已变化，请重新核对')
  // Only a literal true counts as consent to keep the old tax of unmatched records.
  if (needsAcknowledgement(review) && request.confirmUnmatched !== true)
    throw new Error('请确认未匹配记录保留原个税后继续')
  return kept
}

/**
 * Runs once before the confirmation goes ahead and once inside the transaction, since the ledger
 * could change between the two.
 */
function readReviewedLedger(db: Connection, { review, unitKey, ledgerHash }: KeptReview) {
  const unit = readTemporaryPayrollUnitContext(db)
  const view = getTemporaryPayrollLedgerView(db, { period: review.period })
  if (!unit.enabled || unit.unitKey !== unitKey || sha256OfJson(view) !== ledgerHash)
    throw new Error('单位或校聘工资已变化，请重新核对')
  return { unit, view }
}

/** The file's tax by row index. */
function chosenTaxes({ differences }: TemporaryTaxReview, selection: unknown): Map<number, number> {
  // Filtering the differences finds each row at most once, so the lengths agree only for known
  // rows without repeats. With a difference in row 1, [1] passes, while [1, 1] and [1, 7] each
  // find one entry for two and are refused.
  const chosen =
    Array.isArray(selection) && differences.filter(({ rowIndex }) => selection.includes(rowIndex))
  if (!chosen || chosen.length !== selection.length) throw new Error('个税差异选择无效，请重新核对')
  return new Map(chosen.map(({ rowIndex, newTax }) => [rowIndex, newTax]))
}

function saveTaxes(db: Connection, kept: KeptReview, taxes: ReadonlyMap<number, number>): number {
  const { period, version, reportPeriod, sourceFileName } = kept.review
  // Read again inside the transaction, so the new version is built on exactly the rows that the
  // user reviewed.
  const { unit, view } = readReviewedLedger(db, kept)
  const rows = view.rows.map((row) => {
    // Compared with undefined because a chosen tax of 0 is a real value. Rows that were not chosen
    // are passed on unchanged.
    const tax = taxes.get(row.rowIndex)
    return tax === undefined ? row : withTax(row, tax)
  })
  const note = `个税核对：${sourceFileName}；报账月份${sixDigitMonth(reportPeriod)}；确认${taxes.size}行`
  // The expected version guards the save, and the old rows go along so that the sources of changed
  // amounts can be stamped as manual. The note is added below the ledger's earlier remark.
  const { importVersion } = saveTemporaryPayrollVersion(db, {
    period,
    expectedVersion: version,
    unit,
    rows: stampTemporaryAmountSources(rows, 'manual', view.rows),
    versionSource: 'manual',
    hasManualEdits: true,
    remark: [view.remark, note].filter(Boolean).join('\n'),
  })
  // The last look at the files comes after the save but still inside the transaction, so throwing
  // here cancels the version just written. It uses the synchronous hash because this callback does
  // not wait.
  if (kept.files.some(({ path, sha256 }) => !existsSync(path) || sha256OfFile(path) !== sha256))
    throw new Error('个税文件已变化，保存已取消')
  return importVersion
}

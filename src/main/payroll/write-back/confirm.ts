/**
 * Tax and the workbook's amounts reach the salary tables in two calls. The first stops with every
 * difference and a token; the second presents the token and writes, if nothing at all has changed.
 */

import { randomUUID } from 'node:crypto'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import type { SalaryTableRowsCache } from '../../../shared/payroll/tables/salary-people.ts'
import type {
  AmountsByIdCard,
  SalaryWriteBackOptions,
  SalaryWriteBackPlan,
  SalaryWriteBackPreview,
  SalaryWriteBackTotals,
} from '../../../shared/payroll/write-back/write-back.ts'
import {
  changedItemFieldsByRow,
  salaryImportScopeFromChanges,
} from '../../../shared/payroll/write-back/write-back-summary.ts'
import {
  computeActiveUpdates,
  computePlannedUpdates,
  previewRowsOf,
  type SalaryRowUpdate,
} from '../../../shared/payroll/write-back/write-back-updates.ts'
import { type Period, payrollPeriodKey, samePeriod } from '../../../shared/periods.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { sha256OfJson } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'
import { outdateRunsForTouchedSalaryRows } from '../../worksheets/salary/index.ts'
import {
  loadConfirmedInsuranceArrears,
  loadIdentityAliases,
  loadSalaryTable,
  loadSalaryTableRowsCache,
} from '../tables/index.ts'
import { saveSalaryImportScope } from './import-scope.ts'
import { writeSalaryRowUpdates } from './recompute.ts'
import { snapshotPayrollWriteBackState, sourceFilesFingerprint } from './state.ts'

/**
 * What the caller brings from its workflow. Any explicit write needs it, and both calls must bring
 * an equal one except for the token.
 */
export interface WriteBackConfirmContext {
  input: MonthlyPayrollInput
  /** `sourceFilesFingerprint`, taken before the workflow read the files. */
  sourceHash: string
  /**
   * Absent when only tax is written; then the import scope is left alone.
   */
  activeWriteBackPlan?: SalaryWriteBackPlan
}

/** No failure: nothing is written until the user has seen these differences. */
export class SalaryDifferencePreviewError extends Error {
  override name = 'SalaryDifferencePreviewError'
  readonly preview: SalaryWriteBackPreview

  constructor(preview: SalaryWriteBackPreview) {
    super('请核对全部个税及工资合计差异后确认写入')
    this.preview = preview
  }
}

interface WriteBackRequest {
  taxes: AmountsByIdCard
  options: SalaryWriteBackOptions
  deductions: AmountsByIdCard
  context?: WriteBackConfirmContext
}

const SOURCES_CHANGED = '来源文件已变化，请重新预览'

/** Token → the fingerprint of everything that its preview was made from, and of what it showed. */
const pendingSalaryWriteBackPreviews = new Map<string, string>()

/** Without tax, options and plan it only recomputes the totals of 在职工资, and asks nothing. */
export function confirmSalaryDifferences(
  taxes: AmountsByIdCard,
  options: SalaryWriteBackOptions = {},
  deductions: AmountsByIdCard = {},
  context?: WriteBackConfirmContext,
): Promise<SalaryWriteBackTotals> {
  // The exclusive operation encloses the transaction and the dropping of the token, so two
  // confirmations cannot use one token side by side.
  return runExclusiveOperation('确认工资差异', async () => {
    const request = { taxes, options, deductions, context }
    const totals = await transact((db) => recomputeActiveSalaryWithTax(db, request))
    // Reached only when the transaction has succeeded, so a failed write can be tried again with
    // the same token. The empty string matches no entry, as the keys are UUIDs.
    pendingSalaryWriteBackPreviews.delete(context?.input.payrollReviewToken ?? '')
    return totals
  })
}

/** Reading, checking and writing share one transaction, so no table can change in between. */
function recomputeActiveSalaryWithTax(db: Connection, request: WriteBackRequest) {
  const { context } = request
  // One reading of the tables serves both the computation and the state fingerprint, so the
  // differences shown belong to the state that is checked.
  const cache = loadSalaryTableRowsCache()
  const { updates, totals } = computeUpdates(request, cache)
  // The plain recompute writes at once, without looking at period or files. A token always leads
  // to the full checks, even when the request asks for nothing explicit.
  if (!isExplicit(request) && !context?.input.payrollReviewToken) {
    writeSalaryRowUpdates(db, updates)
    return totals
  }

  const { period, sealed, fingerprint } = snapshotPayrollWriteBackState(db, cache)
  if (!period || sealed) throw new Error('当前工资期为空或已封存，禁止回写')
  if (!context) throw new Error('外部个税回写必须先预览确认，旧接口不能直接写入')
  assertSourcesUnchanged(context, SOURCES_CHANGED)
  // A missing year or month is taken from the current period: month 4 alone, with 2025-03 open,
  // becomes 2025-04 and is refused.
  const { year = period.year, month = period.month } = context.input
  if (!samePeriod(period, { year, month })) throw new Error('工资期间已变化，请重新预览')

  const token = context.input.payrollReviewToken
  const shown = fingerprintOfPreview(fingerprint, { ...request, context }, updates)
  // Must come before the check for empty updates, or a used token would pass as soon as the tables
  // match.
  if (token && pendingSalaryWriteBackPreviews.get(token) !== shown)
    throw new Error('来源、工资原值、单位、期间或预览已变化，请重新预览')
  // Nothing differs, so there is nothing to confirm and no run to outdate.
  if (!updates.length) return totals
  // The preview leaves the transaction as an exception, before anything has been written.
  if (!token) throw openPreview(shown, period, updates)
  writeConfirmed(db, period, updates, context)
  return totals
}

/**
 * Deductions alone do not make a request explicit. An option does, even with no tax at all,
 * because it can clear or rebuild stored deductions.
 */
function isExplicit({ taxes, options, context }: WriteBackRequest) {
  return Boolean(
    context?.activeWriteBackPlan?.changes.length ||
      Object.keys(taxes).length ||
      options.clearTaxWhenMissing ||
      options.recomputeBackpayInTaxCol,
  )
}

function computeUpdates(request: WriteBackRequest, cache: SalaryTableRowsCache) {
  const { taxes, options, deductions, context } = request
  const changes = context?.activeWriteBackPlan?.changes ?? []
  // Aliases matter only when backpay is rebuilt from the workbook's deductions, which are keyed by
  // the workbook's numbers.
  const { updates, totals } = computeActiveUpdates(loadSalaryTable('在职工资', cache), {
    ...options,
    taxes,
    deductions,
    changes,
    aliases: options.recomputeBackpayInTaxCol ? activeAliasesOf(context) : undefined,
    arrears: loadConfirmedInsuranceArrears(cache),
  })
  // The cache holds the defined salary tables, so a change for any other table stops the whole
  // request instead of being dropped silently.
  if (changes.some(({ worksheetName }) => !cache.has(worksheetName)))
    throw new Error('确认计划包含不支持的工资表')
  const others = ['退休工资', '其他工资'].flatMap((name) =>
    computePlannedUpdates(loadSalaryTable(name, cache), changes),
  )
  // The other tables add only their updates; the totals remain those of 在职工资.
  return { updates: [...updates, ...others], totals }
}

/** The matches by name that this call confirms are stored only after it has succeeded. */
function activeAliasesOf(context?: WriteBackConfirmContext) {
  const aliases = new Map(loadIdentityAliases('在职工资'))
  // Without the user's confirmation only stored aliases apply, and the plan's open matches are
  // ignored.
  if (!context?.input.confirmIdentityFallback) return aliases
  for (const review of context.activeWriteBackPlan?.identityReviews ?? [])
    if (review.worksheetName === '在职工资' && review.confirmable && review.targetIdCard)
      aliases.set(review.sourceIdCard, review.targetIdCard)
  return aliases
}

/**
 * Ties a token to the stored state, the request, the context with its file fingerprint, and the
 * new values of each row. A difference in any of them makes the token stale.
 */
function fingerprintOfPreview(
  stateFingerprint: string,
  { context, ...request }: Required<WriteBackRequest>,
  updates: readonly SalaryRowUpdate[],
) {
  // The token itself is blanked: the first call has none and the second has one, so the two would
  // otherwise never agree.
  return sha256OfJson([
    stateFingerprint,
    request,
    { ...context, input: { ...context.input, payrollReviewToken: undefined } },
    updates.map(({ worksheetName, before, values }) => [worksheetName, before.id, values]),
  ])
}

function openPreview(fingerprint: string, period: Period, updates: readonly SalaryRowUpdate[]) {
  const token = randomUUID()
  // Kept in memory only, so a token does not outlive the process.
  pendingSalaryWriteBackPreviews.set(token, fingerprint)
  const rows = previewRowsOf(updates)
  return new SalaryDifferencePreviewError({ token, period: payrollPeriodKey(period), rows })
}

function writeConfirmed(
  db: Connection,
  period: Period,
  updates: readonly SalaryRowUpdate[],
  context: WriteBackConfirmContext,
) {
  // The database transaction does not hold the files still, so they are compared again right
  // before the first write.
  assertSourcesUnchanged(context, '工资或文件已变化，请重新预览')
  const plan = context.activeWriteBackPlan
  // The scope tells which fields and people the workbook changed. A write of tax alone has no plan
  // and adds nothing to it.
  if (plan)
    saveSalaryImportScope(db, period, {
      ...salaryImportScopeFromChanges(plan),
      rows: changedItemFieldsByRow(updates),
    })
  writeSalaryRowUpdates(db, updates)
  // One call for each table, with its row ids as a single JSON parameter such as `[1,2]`, so the
  // number of rows does not change the SQL.
  for (const [name, rows] of Map.groupBy(updates, ({ worksheetName }) => worksheetName))
    outdateRunsForTouchedSalaryRows(
      db,
      getWorksheetByName(name),
      'id IN (SELECT value FROM json_each(?))',
      [JSON.stringify(rows.map(({ before }) => before.id))],
    )
  // A file replaced during the writes still stops the call; throwing here rolls everything back.
  assertSourcesUnchanged(context, SOURCES_CHANGED)
}

function assertSourcesUnchanged({ input, sourceHash }: WriteBackConfirmContext, message: string) {
  if (sourceFilesFingerprint(input) !== sourceHash) throw new Error(message)
}

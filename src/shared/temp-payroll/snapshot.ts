/** The first output of a version freezes it; every later one is made from that record. */

import { normalizeAccount } from '../identity.ts'
import { isRecord, parseJsonRecord } from '../json.ts'
import { fileNameOf } from '../text.ts'
import {
  fieldPath,
  isLedgerAmount,
  TEMPORARY_AMOUNT_FIELDS,
  TEMPORARY_TEXT_KEYS,
} from './fields.ts'
import type { TemporaryPayrollLedgerView } from './ledger.ts'
import type { TemporaryDocument, TemporaryOutputFormat } from './outputs.ts'
import { TEMPORARY_AMOUNT_SOURCES } from './row.ts'
import { TEMPORARY_TOTAL_KEYS } from './totals.ts'

/**
 * These members keep the names and types they have in the ledger view. The version and the
 * reconciliation are declared separately below because the view calls them importVersion and
 * lastReconciliation.
 */
type Taken =
  | 'period'
  | 'unitName'
  | 'versionSource'
  | 'sourceFileName'
  | 'sourceContentHash'
  | 'remark'
  | 'rows'
  | 'totals'
  | 'funding'

export interface TemporaryPayrollOutputSnapshot extends Pick<TemporaryPayrollLedgerView, Taken> {
  /**
   * isSnapshot accepts no other number, so raising it makes the stored snapshots unreadable unless
   * that check still takes 1.
   */
  schemaVersion: 1
  version: number
  capturedAt: string
  reconciliation: TemporaryPayrollLedgerView['lastReconciliation']
  /** Of the output with which it is stored. */
  outputOptions?: {
    format: TemporaryOutputFormat
    reportPeriod?: string
    document?: TemporaryDocument
    includeEmployer: boolean
  }
}

/**
 * A snapshot must hold a finite number under each of these. The two added here have no flag under
 * complete, so areTotals looks for flags under the shorter list alone.
 */
export const TEMPORARY_SUM_KEYS = [
  ...TEMPORARY_TOTAL_KEYS,
  'personalInsuranceTotal',
  'otherDeductionTotal',
] as const

/**
 * The paths are worked out once, as isRow needs each of them again for every row.
 */
const FIELDS = TEMPORARY_AMOUNT_FIELDS.map((field) => ({ ...field, path: fieldPath(field) }))
const SOURCES: ReadonlySet<unknown> = new Set(TEMPORARY_AMOUNT_SOURCES)

export function buildTemporaryPayrollOutputSnapshot(
  view: TemporaryPayrollLedgerView,
  capturedAt: Date,
): TemporaryPayrollOutputSnapshot {
  // The deep copy cuts the rows and totals loose from the view, so a later change to the view
  // cannot alter the frozen record. Of the source file's path only the last part is kept.
  return structuredClone({
    schemaVersion: 1,
    period: view.period,
    version: view.importVersion,
    capturedAt: capturedAt.toISOString(),
    unitName: view.unitName,
    versionSource: view.versionSource,
    sourceFileName: fileNameOf(view.sourceFileName),
    sourceContentHash: view.sourceContentHash,
    remark: view.remark,
    rows: view.rows,
    totals: view.totals,
    funding: view.funding,
    reconciliation: view.lastReconciliation,
  })
}

export function parseTemporaryPayrollOutputSnapshot(json: string, period: string, version: number) {
  return checkedSnapshot(parseJsonRecord(json), period, version)
}

export function checkedSnapshot(
  value: unknown,
  period: string,
  version: number,
): TemporaryPayrollOutputSnapshot {
  // A well-formed snapshot of another month or version is refused too, so a reissue cannot print
  // figures other than those asked for.
  if (!isSnapshot(value) || value.period !== period || value.version !== version)
    throw new Error('临时工资输出快照无效或版本不匹配，无法重出')
  // This changes the given value in place, and only after the checks have shown that each row is a
  // record with the texts it needs.
  for (const row of value.rows) {
    // Older snapshots have it as it was typed, and lack the two members below; the totals take only
    // null for "not stated".
    row.bankAccount = normalizeAccount(row.bankAccount)
    row.preTaxNetPay ??= null
    row.netHousingIncluded ??= null
  }
  return value
}

/**
 * Nothing is repaired here; one bad row rejects the whole snapshot. An empty list of rows is
 * rejected as well. Period and version are left to checkedSnapshot, which knows the expected ones.
 */
function isSnapshot(value: unknown): value is TemporaryPayrollOutputSnapshot {
  if (!isRecord(value)) return false
  const { schemaVersion, versionSource, rows, funding, totals } = value
  return (
    schemaVersion === 1 &&
    hasTexts(value, ['unitName', 'capturedAt']) &&
    (versionSource === 'manual' || versionSource === 'import') &&
    isRecord(funding) &&
    [funding.salary, funding.insurance, funding.housing].every((part) =>
      hasTexts(part, ['fundNature', 'budgetProject', 'paymentChannel']),
    ) &&
    areTotals(totals) &&
    Array.isArray(rows) &&
    rows.length > 0 &&
    rows.every(isRow)
  )
}

function isRow(row: unknown) {
  if (!isRecord(row)) return false
  const { amountSources, preTaxNetPay, netHousingIncluded } = row
  // The two members that older snapshots lack are tested with a stand-by value, so undefined and
  // null pass. A wrong type, such as the text "true" for the flag, still fails.
  return (
    Number.isInteger(row.rowIndex) &&
    isRecord(amountSources) &&
    isRecord(row.coverage) &&
    isRecord(row.bases) &&
    hasTexts(row, TEMPORARY_TEXT_KEYS) &&
    isLedgerAmount(preTaxNetPay ?? 0) &&
    typeof (netHousingIncluded ?? false) === 'boolean' &&
    areTotals(row.totals) &&
    FIELDS.every(({ group, key, path }) => isAmount(row[group], key, amountSources[path]))
  )
}

/**
 * An amount and its source must fit together. Null needs the source missing or legacy, so null
 * marked manual fails; a finite number passes with any listed source.
 */
function isAmount(group: unknown, key: string, source: unknown) {
  if (!isRecord(group) || !SOURCES.has(source)) return false
  const amount = group[key] ?? null
  return amount === null ? source === 'missing' || source === 'legacy' : Number.isFinite(amount)
}

/**
 * Serves the month's totals and those of each row. Number.isFinite converts nothing, so an amount
 * stored as the text "12" fails.
 */
function areTotals(totals: unknown) {
  if (!isRecord(totals)) return false
  const { complete } = totals
  return (
    TEMPORARY_SUM_KEYS.every((key) => Number.isFinite(totals[key])) &&
    isRecord(complete) &&
    TEMPORARY_TOTAL_KEYS.every((key) => typeof complete[key] === 'boolean')
  )
}

/**
 * An empty text passes; only an absent member or one of another type fails.
 */
function hasTexts(value: unknown, keys: readonly string[]) {
  return isRecord(value) && keys.every((key) => typeof value[key] === 'string')
}

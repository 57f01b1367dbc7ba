/** The checks of a month that was closed together with the regular payroll. Others pass through. */

import { canonicalJson, isRecord, parseJsonRecord } from '../../../shared/json.ts'
import {
  type HistoryFieldConfig,
  parseHistoryFieldConfigs,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import { findHistoryFieldConfig } from '../../../shared/payroll/history/history-categories.ts'
import { hasSchoolHireCloses } from '../../../shared/payroll/history/school-hire-closes.ts'
import { nextPeriod, type Period, payrollPeriodKey, samePeriod } from '../../../shared/periods.ts'
import {
  combinedCloseValues,
  parseTemporaryMonthCloseReceipt,
  type TemporaryMonthCloseReceipt,
} from '../../../shared/temp-payroll/close-receipt.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import { findHistoryPeriod } from '../../payroll/history/index.ts'
import { loadTemporaryPayrollRecords } from './records.ts'
import {
  findTemporaryPayrollPeriod,
  fundingOf,
  listTemporaryPayrollPeriodVersions,
  readTemporaryPayrollUnitContext,
  type TemporaryPayrollPeriodRow,
} from './versions.ts'

/**
 * Columns that say nothing about the content of a version. Superseding, for instance, touches
 * updated_at, which must not alter a fingerprint. The status is not among them and does count.
 */
const SYSTEM_COLUMNS = /^(id|period_id|sync_uid|created_at|updated_at|md_.*)$/
/**
 * Table names without their temporary_payroll_ prefix. A row for the carried version in any of
 * them blocks the reversal.
 */
const DEPENDENT_TABLES = ['declaration_rows', 'reconciliations', 'outputs', 'local_files']

/**
 * The receipt in the history month is the one written before the carry, so it must not be marked
 * as advanced. If a close batch holds an advanced receipt with the same token, that one is
 * returned instead, since it describes the later state.
 */
function findTemporaryMonthCloseReceipt(
  db: Connection,
  period: Period,
): TemporaryMonthCloseReceipt | undefined {
  const configs = readHistoryConfigs(db, period)
  const entry = findHistoryFieldConfig(configs, TEMPORARY_SALARY_TYPE_ID)
  const value = entry?.columns[0]?.raw.temporaryMonthClose
  // Without a temporary entry there is no receipt to check. An entry lacking one is accepted only
  // if the configs hold school-hire closes; otherwise the undefined value goes on to the parser.
  if (!entry || (value === undefined && hasSchoolHireCloses(configs))) return undefined
  const stored = parseTemporaryMonthCloseReceipt(value)
  const { unitKey } = readTemporaryPayrollUnitContext(db)
  const isOfMonth = (receipt: TemporaryMonthCloseReceipt) =>
    receipt.unitKey === unitKey && samePeriod(receipt.period, period)
  if (stored.advanced || !isOfMonth(stored)) throw new Error('临时月结留痕单位或月份不匹配')

  // Batches with another token belong to a different close and are skipped. The newest advanced
  // match ends the search, so older batches are not compared.
  for (const logged of receiptsOfCloseBatches(db, period)) {
    if (!isRecord(logged) || logged.token !== stored.token) continue
    const receipt = parseTemporaryMonthCloseReceipt(logged)
    // Both receipts must describe the same source, or it would be unclear which state of the month
    // to check against.
    if (!isOfMonth(receipt) || canonicalJson(receipt.source) !== canonicalJson(stored.source))
      throw new Error('临时月结恢复留痕相互冲突')
    if (receipt.advanced) return receipt
  }
  return stored
}

/** Answers the month's receipt, if it has one, with the version that it names. */
export function assertTemporaryMonthCloseCanReverse(db: Connection, period: Period) {
  const receipt = findTemporaryMonthCloseReceipt(db, period)
  return receipt && { receipt, current: assertTemporaryMonthCloseConsistent(db, receipt) }
}

/** The school-hired rows of the sealed month, as the ledger would give them now. */
export function currentTemporaryMonthCloseHistoryRecords(db: Connection, period: Period) {
  // There is no current version either when the month has no receipt or when it was closed without
  // a temporary ledger. Both give an empty list.
  const { receipt, current } = assertTemporaryMonthCloseCanReverse(db, period) ?? {}
  if (!current) return []
  // Archiving has changed the status since the close, so the recorded one is put back before the
  // values are combined.
  const version = stripTemporaryPeriodSystemColumns({
    ...current,
    status: receipt?.source?.status ?? current.status,
  })
  return loadTemporaryPayrollRecords(db, current.id).map((row) => ({
    idCard: row.idCard,
    values: combinedCloseValues(row, version),
  }))
}

/**
 * Hashes the period's columns together with its rows. The status can be replaced: a month closed
 * as draft and archived since gives its old fingerprint when 'draft' is passed.
 */
export function fingerprintTemporaryPayrollPeriod(
  db: Connection,
  version: TemporaryPayrollPeriodRow,
  status: string = version.status,
): string {
  // Damaged funding is refused, not fingerprinted.
  fundingOf(version)
  const period = stripTemporaryPeriodSystemColumns({ ...version, status })
  return sha256Hex(canonicalJson({ period, rows: loadTemporaryPayrollRecords(db, version.id) }))
}

export function stripTemporaryPeriodSystemColumns(row: Row): Row {
  return Object.fromEntries(Object.entries(row).filter(([column]) => !SYSTEM_COLUMNS.test(column)))
}

/** Read leniently, a damaged list would hide what an earlier close has left in it. */
export function readHistoryConfigs(db: Connection, period: Period): HistoryFieldConfig[] {
  const text = findHistoryPeriod(db, period)?.field_configs_json ?? '[]'
  // The column's default, in months stored before it was filled.
  if (text === '{}') return []
  // The text is wrapped in an object because the parser answers records, not lists. A stored
  // object such as {"a":1} then fails the array test and is refused.
  if (!Array.isArray(parseJsonRecord(`{"list":${text}}`)?.list))
    throw new Error('历史工资字段配置损坏')
  return parseHistoryFieldConfigs(text)
}

/**
 * A close without a source requires that the month still has no ledger. One with a source requires
 * the same version number, the status that fits how far the close got, and the same fingerprint.
 */
function assertTemporaryMonthCloseConsistent(db: Connection, receipt: TemporaryMonthCloseReceipt) {
  const { unitKey, period, advanced, source } = receipt
  const current = findTemporaryPayrollPeriod(db, unitKey, payrollPeriodKey(period))
  if (!source && current) throw new Error('保存历史后新增了临时工资，不能继续本次月结或反月结')
  if (source) {
    const isUnchanged =
      current?.import_version === source.version &&
      current.status === (advanced ? 'archived' : source.status) &&
      fingerprintTemporaryPayrollPeriod(db, current, source.status) === source.fingerprint
    if (!isUnchanged) throw new Error('临时工资源版本或内容已变化，不能继续本次月结或反月结')
  }
  assertNextMonthUntouched(db, receipt)
  return current
}

function assertNextMonthUntouched(
  db: Connection,
  { unitKey, period, next }: TemporaryMonthCloseReceipt,
) {
  // Any second version counts as a change, even one with equal content. If the carry made version
  // 1 and a user saved version 2, the reversal is refused.
  const [carried, ...later] = listTemporaryPayrollPeriodVersions(db, unitKey, nextPeriod(period))
  if (!next) {
    if (carried) throw new Error('下月已有临时工资，不能覆盖或自动删除')
    return
  }
  // The fingerprint uses the carried version's present status, so archiving the next month also
  // counts as a change.
  const isUnchanged =
    !later.length &&
    carried?.import_version === next.version &&
    carried.is_current === 1 &&
    fingerprintTemporaryPayrollPeriod(db, carried) === next.fingerprint
  if (!isUnchanged) throw new Error('下月临时工资已修改或新增版本，不能反月结')
  const hasRowsIn = (table: string) =>
    db.get(`SELECT 1 FROM temporary_payroll_${table} WHERE period_id = ?`, [carried.id])
  if (DEPENDENT_TABLES.some(hasRowsIn))
    throw new Error('下月临时工资已有申报、核对或输出记录，不能反月结')
}

/** Newest first. */
function receiptsOfCloseBatches(db: Connection, period: Period): unknown[] {
  const batches = db.all<{ meta: string | null }>(
    `
    SELECT meta_json AS meta
    FROM operation_batches
    WHERE kind = 'monthly-payroll.archive-month' AND target_name = ?
    ORDER BY id DESC`,
    [payrollPeriodKey(period)],
  )
  // A batch whose meta holds no receipt yields undefined, which the caller skips.
  return batches.map(({ meta }) => parseJsonRecord(meta)?.temporaryMonthClose)
}

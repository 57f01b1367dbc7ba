/*
 * Seals a month's salary rows when the month is closed, and undoes that on request. Sealing
 * collects the rows from the worksheets, takes their fingerprint and stores the month with a
 * receipt in the app settings. The fingerprint is later computed again from the stored records, to
 * prove the receipt or to show that the worksheets have changed since. Records added by a
 * school-hired close share the month but stay out of the fingerprint, and they survive when the
 * snapshot is removed.
 */
import { parseJsonRecord } from '../../../shared/json.ts'
import { computeLocalReconcileFingerprint } from '../../../shared/payroll/history/fingerprint.ts'
import {
  type HistoryFieldConfig,
  parseHistoryFieldConfigs,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import {
  hasSchoolHireCloses,
  SCHOOL_HIRE_CLOSE_BATCH_PREFIX,
} from '../../../shared/payroll/history/school-hire-closes.ts'
import { formatPeriodZh, type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { type Connection, runInTransaction, updateRow } from '../../app/database/index.ts'
import { readJsonSetting, writeJsonSetting } from '../../app/settings/index.ts'
import { logTableSnapshot } from '../../worksheets/operations/index.ts'
import {
  currentHistoryUnitKey,
  findHistoryPeriod,
  type HistoryPeriodRow,
  isSealedSnapshot,
  refreshHistorySalaryPeriodSummary,
} from './periods.ts'
import { savePeriod } from './save.ts'
import { collectLocalSalarySnapshot, type LocalSalarySnapshot } from './snapshot.ts'

export interface AutomaticHistoryResult {
  enabled: true
  /**
   * True when this call has sealed the month; alreadySealed is then false, and the other way
   * round.
   */
  created: boolean
  alreadySealed: boolean
  /**
   * For a month sealed earlier, rowCount comes from the stored month, and perWorksheet and
   * warnings are empty because nothing was collected anew.
   */
  result: { period: Period; rowCount: number } & Pick<
    LocalSalarySnapshot,
    'perWorksheet' | 'warnings'
  >
}

/** Proves that this installation sealed the month, and that nothing in it has changed since. */
interface MonthCloseReceipt {
  unitKey: string
  periodId: number
  /**
   * Covers identity numbers and values, so a change to another column of a record doesn't affect
   * it.
   */
  fingerprint: string
}

interface FingerprintedRecord {
  idCard: string
  values: Record<string, unknown>
}

/** The records of a month, except those that a school-hired close has added. */
const SNAPSHOT_RECORDS_SQL = `
  period_id = ? AND NOT (
    salary_type_id = '${TEMPORARY_SALARY_TYPE_ID}'
    AND batch_id GLOB '${SCHOOL_HIRE_CLOSE_BATCH_PREFIX}*'
  )`

/** Seals the month's salary rows together with their receipt; a resumed close finds them sealed. */
export function saveAutomaticMonthCloseHistory(
  db: Connection,
  period: Period,
  tablesAlreadyAdvanced = false,
  /** What an older close sealed of the school-hired ledger, as that ledger gives it now. */
  schoolHiredRecords: readonly FingerprintedRecord[] = [],
): AutomaticHistoryResult {
  const stored = findHistoryPeriod(db, period)
  const month = formatPeriodZh(period)
  if (stored && isSealedSnapshot(stored)) {
    // Once the worksheets have moved on to the next month they can't match any more, so a resumed
    // close relies on the seal alone.
    if (!tablesAlreadyAdvanced) assertTablesMatchSnapshot(db, stored, schoolHiredRecords)
    const result = { period, rowCount: stored.row_count, perWorksheet: [], warnings: [] }
    return { enabled: true, created: false, alreadySealed: true, result }
  }
  // Sealing now would find the next month's rows in the worksheets, so the close has to stop here.
  if (tablesAlreadyAdvanced)
    throw new Error(
      `三张工资表已经推进到下月，但 ${month} 的历史工资没有成功保存。为避免丢失本月历史，不能继续月结，请从月结前备份恢复后重试。`,
    )
  // Reached when the month is sealed but its source isn't local. An unsealed month passes and is
  // replaced by the snapshot.
  if (stored?.sealed === 1) throw new Error(`${month} 已有封存的历史工资，不能用本次月结自动覆盖。`)
  return { enabled: true, created: true, alreadySealed: false, result: sealMonth(db, period) }
}

export function hasAutomaticMonthCloseReceipt(db: Connection, period: Period): boolean {
  const receipt = readJsonSetting(db, receiptKey(period))
  const stored = receipt && findHistoryPeriod(db, period)
  if (!stored || !isSealedSnapshot(stored)) return false
  // The receipt counts only if the unit, the stored row and the content all agree. An edit to a
  // stored value is enough to make it fail.
  return (
    receipt.unitKey === currentHistoryUnitKey(db) &&
    receipt.periodId === stored.id &&
    receipt.fingerprint === fingerprintStoredMonth(db, stored)
  )
}

/** Takes the month's snapshot and its receipt back; false when it has none. */
export function removeAutomaticMonthCloseHistory(
  db: Connection,
  period: Period,
  batchId?: number,
): boolean {
  const stored = findHistoryPeriod(db, period)
  // The source alone decides here; neither the seal nor a matching receipt is asked for.
  if (stored?.snapshot_source !== 'local') return false
  // Runs before the transaction, so damaged configurations stop the removal while everything is
  // still in place.
  const configs = readIntactConfigs(stored)
  runInTransaction(db, () => {
    // A month that also holds school-hired rows can't be deleted whole. In either case the receipt
    // goes in the same transaction, so none is left behind for a snapshot that is gone.
    if (hasSchoolHireCloses(configs)) keepOnlySchoolHired(db, stored, configs, batchId)
    else deleteMonth(db, stored, batchId)
    db.run('DELETE FROM app_settings WHERE key = ?', [receiptKey(period)])
  })
  return true
}

function sealMonth(db: Connection, period: Period): AutomaticHistoryResult['result'] {
  const { records, fieldConfigs, perWorksheet, warnings } = collectLocalSalarySnapshot(db, period)
  if (!records.length)
    throw new Error(
      `三张工资表中没有 ${formatPeriodZh(period)} 的数据，无法自动结转到历史工资信息表。`,
    )
  const unitKey = currentHistoryUnitKey(db)
  // Taken from the collected rows, while later checks read the stored JSON. The two agree only as
  // long as saving leaves identity numbers and values unchanged.
  const fingerprint = fingerprintOf(records)
  savePeriod(db, unitKey, period, records, fieldConfigs, 'local', true, {
    // The receipt needs the id of the saved month, hence the callback. If writing it fails, the
    // month isn't kept either.
    onSaved: (periodId) => {
      const receipt: MonthCloseReceipt = { unitKey, periodId, fingerprint }
      writeJsonSetting(db, receiptKey(period), receipt)
    },
  })
  return { period, rowCount: records.length, perWorksheet, warnings }
}

function assertTablesMatchSnapshot(
  db: Connection,
  stored: HistoryPeriodRow,
  schoolHiredRecords: readonly FingerprintedRecord[],
) {
  const { records } = collectLocalSalarySnapshot(db, stored)
  const month = formatPeriodZh(stored)
  // An empty worksheet side proves nothing about the stored month, so it gets its own message
  // instead of being reported as a later change.
  if (!records.length)
    throw new Error(`三张工资表中没有 ${month} 的数据，不能确认已保存的历史工资与当前数据一致。`)
  // The ledger's records are added to the worksheet side because an older close sealed them inside
  // the snapshot; without them an unchanged month would look modified.
  if (fingerprintOf([...records, ...schoolHiredRecords]) !== fingerprintStoredMonth(db, stored))
    throw new Error(
      `${month} 的历史工资已经保存，但三张工资表后来又被修改，不能直接月结。请在工资报账历史中撤销未完成月结，再核对并重新生成报表；旧记录缺少恢复留痕时请保留备份交维护处理。`,
    )
}

function fingerprintStoredMonth(db: Connection, stored: HistoryPeriodRow): string {
  const rows = db.all<{ idCard: string; valuesJson: string }>(
    `
    SELECT id_card AS idCard, values_json AS valuesJson
    FROM history_salary_records
    WHERE ${SNAPSHOT_RECORDS_SQL}`,
    [stored.id],
  )
  // Values that don't parse to an object enter the fingerprint as empty, so the check doesn't stop
  // on them.
  return fingerprintOf(
    rows.map(({ idCard, valuesJson }) => ({ idCard, values: parseJsonRecord(valuesJson) ?? {} })),
  )
}

/** Read leniently, damaged configurations would hide a school-hired close and lose its rows. */
function readIntactConfigs(stored: HistoryPeriodRow): HistoryFieldConfig[] {
  try {
    // The parsed value is thrown away; this line is here to fail on broken JSON before the
    // configurations are read below.
    JSON.parse(stored.field_configs_json)
  } catch (cause) {
    throw new Error('历史工资字段配置损坏', { cause })
  }
  return parseHistoryFieldConfigs(stored.field_configs_json)
}

function deleteMonth(db: Connection, { id }: HistoryPeriodRow, batchId?: number) {
  // Both tables are logged before either delete, while the rows can still be read.
  logRemoval(db, batchId, 'history_salary_periods', 'id = ?', id)
  logRemoval(db, batchId, 'history_salary_records', 'period_id = ?', id)
  db.run('DELETE FROM history_salary_records WHERE period_id = ?', [id])
  db.run('DELETE FROM history_salary_periods WHERE id = ?', [id])
}

function keepOnlySchoolHired(
  db: Connection,
  { id }: HistoryPeriodRow,
  configs: readonly HistoryFieldConfig[],
  batchId?: number,
) {
  // Log and delete use the same condition, so the rows recorded are the rows removed.
  logRemoval(db, batchId, 'history_salary_records', SNAPSHOT_RECORDS_SQL, id)
  db.run(`DELETE FROM history_salary_records WHERE ${SNAPSHOT_RECORDS_SQL}`, [id])
  const kept = configs.filter(({ salaryTypeId }) => salaryTypeId === TEMPORARY_SALARY_TYPE_ID)
  // Without its snapshot the month is an ordinary unsealed one again, so imports can write to it.
  // Only the school-hired configurations stay, and with them the marker of that close.
  updateRow(db, 'history_salary_periods', id, {
    snapshot_source: 'integrated',
    sealed: 0,
    field_configs_json: JSON.stringify(kept),
  })
  // Has to follow the delete, as it recounts the rows that are left: four rows with one
  // school-hired become a count of 1.
  refreshHistorySalaryPeriodSummary(db, id)
}

function logRemoval(
  db: Connection,
  batchId: number | undefined,
  tableName: string,
  whereSql: string,
  periodId: number,
) {
  // Without a batch there is nothing to file the rows under, so the removal goes unlogged.
  if (batchId)
    logTableSnapshot(db, {
      batchId,
      tableName,
      action: 'cancel-archive',
      whereSql,
      params: [periodId],
    })
}

function receiptKey(period: Period): string {
  // March 2025 gives local.month-close-receipt.2025-03, so a month has one receipt and sealing it
  // again writes to the same key.
  return `local.month-close-receipt.${payrollPeriodKey(period)}`
}

function fingerprintOf(records: readonly FingerprintedRecord[]) {
  return computeLocalReconcileFingerprint(
    records.map(({ idCard, values }) => ({ identity: idCard, values })),
  )
}

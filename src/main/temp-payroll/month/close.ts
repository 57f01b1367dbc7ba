/** Closes a salary month into the history of its report month. Nothing reverses this. */

import { canonicalJson, parseJsonRecord } from '../../../shared/json.ts'
import { isPositiveInteger } from '../../../shared/numbers.ts'
import {
  type HistoryFieldConfig,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import { findHistoryFieldConfig } from '../../../shared/payroll/history/history-categories.ts'
import {
  SCHOOL_HIRE_CLOSE_BATCH_PREFIX,
  type SchoolHireCloseMarker,
  schoolHireCloseReceipts,
} from '../../../shared/payroll/history/school-hire-closes.ts'
import { isMonthKey, monthAfter, periodOfKey, sixDigitMonth } from '../../../shared/periods.ts'
import type { SchoolHireCloseResult } from '../../../shared/temp-payroll/outputs.ts'
import { schoolHireReportRows } from '../../../shared/temp-payroll/report-totals.ts'
import type { TemporaryPayrollOutputSnapshot } from '../../../shared/temp-payroll/snapshot.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow, transact, updateRow } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import {
  findHistoryPeriod,
  refreshHistorySalaryPeriodSummary,
} from '../../payroll/history/index.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import {
  archiveTemporaryPayrollVersion,
  getTemporaryPayrollLedgerView,
  getTemporaryPayrollVersion,
  readHistoryConfigs,
  readTemporaryPayrollUnitContext,
} from '../ledger/index.ts'
import { findTemporaryPayrollOutput } from '../outputs/index.ts'

type Close = ReturnType<typeof prepareClose>
/**
 * The fields that the live ledger view and an output's snapshot have in common, so both can go
 * through the same hash.
 */
type LedgerContent = Pick<TemporaryPayrollOutputSnapshot, 'period' | 'rows' | 'funding' | 'remark'>

/**
 * Part of the stored history values. assertClosedAlike compares those with freshly built ones, so
 * a changed text would make months closed earlier fail that comparison.
 */
const CATEGORY = '校聘工资'

/**
 * Checks and writes run in one transaction inside an exclusive operation, so the ledger that was
 * checked is the one that gets closed. prepareClose gathers what both branches need. A month not
 * yet archived is written; for an archived one nothing is written, and the request succeeds with
 * alreadyClosed true if history matches exactly what this output would have written.
 */
export async function closeTemporaryPayrollMonth(request: {
  outputId: number
}): Promise<SchoolHireCloseResult> {
  if (!isPositiveInteger(request?.outputId)) throw new Error('请选择有效的校聘报表再月结')
  return runExclusiveOperation('校聘工资独立月结', () =>
    transact((db) => {
      const close = prepareClose(db, request.outputId)
      const alreadyClosed = close.view.status === 'archived'
      if (alreadyClosed) assertClosedAlike(db, close)
      else writeClose(db, close)
      const { period, reportPeriod, nextPeriod, ledgerVersion: version } = close.marker
      return {
        period,
        reportPeriod,
        nextPeriod,
        nextReportPeriod: monthAfter(reportPeriod),
        version,
        alreadyClosed,
      }
    }),
  )
}

function prepareClose(db: Connection, outputId: number) {
  const unit = readTemporaryPayrollUnitContext(db)
  if (!unit.enabled) throw new Error('本单位未启用校聘工资')
  const output = findTemporaryPayrollOutput(db, outputId)
  if (!output || output.isOutdated)
    throw new Error('校聘报表已过期或不属于当前单位，请重新生成后月结')
  if (output.voucher.accounting !== true)
    throw new Error('请先生成完整的校聘工资报账报表和记账凭证')
  if (output.voucher.pushStatus === 'queued')
    throw new Error('校聘凭证正在推送，请核实结果后再月结')
  const { period, version } = output
  const snapshot = output.readSnapshot()
  const reportPeriod = snapshot.outputOptions?.reportPeriod
  if (!isMonthKey(reportPeriod)) throw new Error('本报表缺少报账月份，请重新生成后月结')
  // Without a version this reads the current one, so a save made after the report shows up as a
  // different importVersion. Empty ledgers stop here because configsWithMarker takes its column
  // names from the first record.
  const view = getTemporaryPayrollLedgerView(db, { period })
  if (view.importVersion !== version || !view.rows.length)
    throw new Error('校聘工资版本已变化，请重新生成报表')
  // Equal version numbers do not prove equal content, so the figures themselves are compared
  // through a hash.
  const sourceHash = temporaryLedgerContentHash(view, version)
  if (temporaryLedgerContentHash(snapshot, version) !== sourceHash)
    throw new Error('校聘报表金额与当前台账不一致，请重新生成')

  // Here version belongs to the marker's own format and ledgerVersion to the ledger. For period
  // 2024-12 nextPeriod is 2025-01, which guessCurrentTemporaryPayrollPeriod later offers as the
  // month to work on. closedAt differs at each attempt, so assertClosedAlike leaves it out.
  const marker: SchoolHireCloseMarker = {
    version: 1,
    period,
    reportPeriod,
    ledgerVersion: version,
    sourceHash,
    nextPeriod: monthAfter(period),
    closedAt: now().toISOString(),
  }
  // Receipts are kept with the report month, not the salary month. A close of the same period into
  // another report month is therefore not found as earlier.
  const configs = readHistoryConfigs(db, periodOfKey(reportPeriod))
  return {
    unit,
    view,
    marker,
    configs,
    earlier: schoolHireCloseReceipts(configs).find((one) => one.period === period),
    batchId: `${SCHOOL_HIRE_CLOSE_BATCH_PREFIX}${period}:v${version}`,
    records: historyValuesOf(snapshot, reportPeriod),
  }
}

/**
 * Picks the fields by name because the view carries others that a snapshot lacks. The hash is
 * stored in the close marker, so changing its fields or their form would stop months closed
 * earlier from matching.
 */
function temporaryLedgerContentHash(
  { period, rows, funding, remark }: LedgerContent,
  version: number,
) {
  return sha256Hex(canonicalJson({ period, version, rows, funding, remark }))
}

/**
 * The keys become the column names in the history month, and the values are stored as JSON. Salary
 * of 2024-12 reported in 2025-01 gets 业务年度 2024, 报账月份 202501 and 工资所属月份 202412. The last field
 * keeps the whole row with funding and remark, so details without a column of their own survive.
 */
function historyValuesOf(snapshot: LedgerContent, reportPeriod: string) {
  const { period, funding, remark } = snapshot
  return schoolHireReportRows(snapshot).map((row) => ({
    姓名: row.name,
    证件号码: row.idCard,
    银行账号: row.bankAccount,
    岗位: row.jobTitle,
    业务年度: periodOfKey(period).year,
    报账月份: sixDigitMonth(reportPeriod),
    工资所属月份: sixDigitMonth(period),
    工资类别名称: CATEGORY,
    应发工资: row.reportGrossPay,
    个人代扣: row.reportPersonalDeduction,
    实发工资: row.totals.netPay,
    基本工资: row.earnings.basicSalary,
    其他工资: row.earnings.otherSalary,
    个税: row.otherDeductions.personalTax,
    单位承担合计: row.totals.employerTotal,
    校聘工资完整快照: canonicalJson({ row, funding, remark }),
  }))
}

/**
 * With no earlier receipt each key compares undefined with a real value, so an archived month
 * without one is refused too.
 */
function assertClosedAlike(db: Connection, { marker, earlier, batchId, records }: Close) {
  if (
    (['ledgerVersion', 'sourceHash', 'reportPeriod'] as const).some(
      (key) => earlier?.[key] !== marker[key],
    )
  )
    throw new Error('本月已归档但缺少匹配的独立月结留痕，不能重复结转')
  // If the report month is not in history, period_id = NULL matches no row, and the empty result
  // then fails the comparison. The sort restores the order in which the records were written, as
  // they are compared by position.
  const stored = db.all<{ values: string; raw: string }>(
    `
    SELECT values_json AS "values", raw_json AS raw
    FROM history_salary_records
    WHERE period_id = ? AND salary_type_id = ? AND batch_id = ?
    ORDER BY row_index, id`,
    [
      findHistoryPeriod(db, periodOfKey(marker.reportPeriod))?.id ?? null,
      TEMPORARY_SALARY_TYPE_ID,
      batchId,
    ],
  )
  const differs = (column: 'values' | 'raw') =>
    canonicalJson(stored.map((row) => parseJsonRecord(row[column]))) !== canonicalJson(records)
  if (differs('values') || differs('raw'))
    throw new Error('校聘历史明细与月结留痕不一致，请保留数据核查')
}

/** Not through `savePeriod`: these rows join the month even after the regular close has sealed it. */
function writeClose(db: Connection, close: Close) {
  const { unit, view, marker, configs, records } = close
  // A receipt for a ledger that is not archived means history and ledger disagree; writing on
  // would add the month a second time.
  if (close.earlier || view.readOnlyReason)
    throw new Error('本月校聘历史或归档状态存在冲突，不能覆盖')
  if (
    findHistoryFieldConfig(configs, TEMPORARY_SALARY_TYPE_ID)?.columns[0]?.raw.temporaryMonthClose
  )
    throw new Error('报账月份存在旧统一月结校聘留痕，不能自动混入独立月结，请保留数据核查')
  // Inserted first because archiving the version at the end needs the operation's id.
  const operationId = insertOperationBatch(db, {
    kind: 'schoolhire.close-month',
    targetType: 'schoolhire',
    targetName: marker.period,
    reason: '校聘工资独立月结',
    meta: { unitKey: unit.unitKey, schoolHireClose: marker },
  })

  const periodId = findOrCreateHistoryMonth(db, close)
  for (const [index, values] of records.entries())
    insertRow(db, 'history_salary_records', {
      period_id: periodId,
      salary_type_id: TEMPORARY_SALARY_TYPE_ID,
      salary_category: CATEGORY,
      batch_id: close.batchId,
      batch_name: `${sixDigitMonth(marker.period)}校聘工资`,
      unit_code: unit.unitCode,
      unit_name: unit.unitName,
      name: values.姓名,
      id_card: values.证件号码,
      row_index: index,
      values_json: JSON.stringify(values),
      raw_json: JSON.stringify(values),
    })
  updateRow(db, 'history_salary_periods', periodId, {
    field_configs_json: JSON.stringify(configsWithMarker(close)),
  })
  // Has to follow the inserts: a month created just now still has row_count 0 and no categories.
  refreshHistorySalaryPeriodSummary(db, periodId)
  // The archived status is what sends a repeated request to the comparison instead of a second
  // write.
  archiveTemporaryPayrollVersion(
    db,
    getTemporaryPayrollVersion(db, marker.period, marker.ledgerVersion),
    operationId,
  )
}

/** Left unsealed, for the regular close of that month. */
function findOrCreateHistoryMonth(db: Connection, { unit, marker }: Close): number {
  const month = periodOfKey(marker.reportPeriod)
  return (
    findHistoryPeriod(db, month)?.id ??
    insertRow(db, 'history_salary_periods', {
      unit_key: unit.unitKey,
      unit_code: unit.unitCode,
      unit_name: unit.unitName,
      ...month,
      row_count: 0,
      raw_complete: 1,
      salary_categories: '[]',
      field_configs_json: '[]',
    })
  )
}

function configsWithMarker({ configs, marker, records }: Close): HistoryFieldConfig[] {
  // A copy, so the configs read earlier stay unchanged. Existing columns keep their place and
  // missing names are appended: after three columns the next gets order 3, then 4.
  const columns = [...(findHistoryFieldConfig(configs, TEMPORARY_SALARY_TYPE_ID)?.columns ?? [])]
  for (const name of Object.keys(records[0]))
    if (!columns.some((column) => column.name === name))
      columns.push({ code: name, name, order: columns.length, raw: {} })
  // Several salary months may be reported in the same month, so earlier receipts are kept and this
  // one is added. They sit in the raw data of the first column, which exists by now because the
  // loop above has added the record's names to an empty list.
  const schoolHireCloses = [...schoolHireCloseReceipts(configs), marker]
  columns[0] = { ...columns[0], raw: { ...columns[0].raw, schoolHireCloses } }
  // Replaces this category's entry and puts it last; entries of other salary types pass through
  // unchanged.
  return [
    ...configs.filter(({ salaryTypeId }) => salaryTypeId !== TEMPORARY_SALARY_TYPE_ID),
    { salaryTypeId: TEMPORARY_SALARY_TYPE_ID, salaryCategory: CATEGORY, columns },
  ]
}

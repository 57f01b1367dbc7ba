/*
 * Reads the stored outputs of temporary payroll for the current unit, as a list or one by id, and
 * deletes them by set. Both ways of reading go through one query that ties rows to the unit and
 * merges in what the other PC knows about pushes, so list, lookup and deletion judge the same
 * voucher state. File paths come from a separate table of this PC, keyed by role and output id.
 * Deletion works on the list's items, logs the rows and then removes them within one transaction.
 */
import { existsSync } from 'node:fs'
import { isRecord, parseJsonRecord } from '../../../shared/json.ts'
import { isPositiveInteger } from '../../../shared/numbers.ts'
import { isMonthKey, monthAfter, type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import {
  isTemporaryDocument,
  joinVoucherPushes,
  type TemporaryOutputFormat,
  type TemporaryPayrollOutputListItem,
} from '../../../shared/temp-payroll/outputs.ts'
import { schoolHireReportRows, sumReportRows } from '../../../shared/temp-payroll/report-totals.ts'
import {
  checkedSnapshot,
  parseTemporaryPayrollOutputSnapshot,
} from '../../../shared/temp-payroll/snapshot.ts'
import { type Connection, type SqlValue, transact } from '../../app/database/index.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { arePushesKnown } from '../../app/restore-marker/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { insertOperationBatch, logTableSnapshot } from '../../worksheets/operations/index.ts'
import { parseStoredJsonObject, readTemporaryPayrollUnitContext } from '../ledger/index.ts'
import type { TemporaryPayrollVoucherState } from './record.ts'

/**
 * One row as the query returns it, with the other PC's pushes already merged in. Flags are SQLite
 * integers, hence the comparisons with 1, and both JSON columns are still unparsed text.
 */
interface OutputRow extends Period {
  id: number
  kind: string
  generatedAt: string
  outdated: number
  syncUid: string
  fileName: string
  reportJson: string
  voucher_json: string
  version: number
  status: string
  isCurrent: number
}

export type StoredOutput = NonNullable<ReturnType<typeof findTemporaryPayrollOutput>>

/** Newest first. */
export function listTemporaryPayrollOutputs(db: Connection): TemporaryPayrollOutputListItem[] {
  // A unit without temporary payroll gets an empty list, whereas deletion throws in the same case.
  if (!readTemporaryPayrollUnitContext(db).enabled) return []
  const paths = readLocalPaths(db)
  const monthsPushedElsewhere = listMonthsPushedElsewhere(db)
  // Sorted here: the database would copy every snapshot to sort them.
  return selectOutputs(db, 'TRUE')
    .sort((a, b) => b.generatedAt.localeCompare(a.generatedAt) || b.id - a.id)
    .map((row) => {
      const item = listItemOf(row, paths)
      return monthsPushedElsewhere.has(item.period) ? { ...item, isPushedElsewhere: true } : item
    })
}

/** One output of the unit; `filePath` is the recorded one, whether or not the file is still there. */
export function findTemporaryPayrollOutput(db: Connection, id: number) {
  // The unit filter sits in selectOutputs, so an id belonging to another unit comes back as
  // undefined, just like an unknown one.
  const [row] = selectOutputs(db, 'output.id = ?', [id])
  if (!row) return undefined
  const period = payrollPeriodKey(row)
  return {
    id,
    period,
    version: row.version,
    isOutdated: row.outdated === 1 || row.isCurrent !== 1,
    voucher: voucherStateOf(row),
    filePath: readLocalPaths(db).get(`output:${id}`) ?? '',
    // Parsing waits until the snapshot is asked for, so callers that need only the path or voucher
    // state don't pay for it or fail on a bad report.
    readSnapshot: () => parseTemporaryPayrollOutputSnapshot(row.reportJson, period, row.version),
  }
}

/** All outputs of one salary month, version and report month. Their files and the ledger stay. */
export async function deleteTemporaryPayrollOutputs(request: { outputId: number }) {
  if (!isPositiveInteger(request?.outputId)) throw new Error('请选择有效的校聘报账记录')
  return runExclusiveOperation('删除校聘报账记录', () =>
    transact((db) => deleteRecordSet(db, request.outputId)),
  )
}

/**
 * One id stands for its whole set. If output 7 is version 2 of a salary month with a given report
 * month, every listed output sharing those three values goes with it, whatever its format or
 * document.
 */
function deleteRecordSet(db: Connection, outputId: number) {
  const { enabled, unitKey } = readTemporaryPayrollUnitContext(db)
  if (!enabled) throw new Error('本单位未启用校聘工资')
  const outputs = listTemporaryPayrollOutputs(db)
  const chosen = outputs.find(({ id }) => id === outputId)
  if (!chosen) throw new Error('校聘报账记录已变化，请刷新')
  const { period, version, reportPeriod } = chosen
  const set = outputs.filter(
    (one) => one.period === period && one.version === version && one.reportPeriod === reportPeriod,
  )
  // A single closed or pushed member blocks the whole set. Outputs without an accounting voucher
  // carry no pushStatus and count as pending, so they never block by push status.
  if (
    set.some(({ monthClosed, pushStatus = 'pending' }) => monthClosed || pushStatus !== 'pending')
  )
    throw new Error('已月结、已推送或推送结果待核实的校聘记录不能直接删除')

  const batchId = insertOperationBatch(db, {
    kind: 'schoolhire.delete-outputs',
    targetType: 'schoolhire',
    targetName: period,
    reason: '删除未月结未推送的校聘报账记录',
    meta: { unitKey, reportPeriod, version },
  })
  const ids = set.map(({ id }) => id)
  // The set contains at least the chosen output, so the list is never empty; three ids give `id IN
  // (?, ?, ?)`.
  const whereSql = `id IN (${ids.map(() => '?').join(', ')})`
  // Logged while the rows still exist, with the same condition and ids as the DELETE below, so
  // that the log covers exactly the rows that go.
  logTableSnapshot(db, {
    batchId,
    tableName: 'temporary_payroll_outputs',
    action: 'delete',
    whereSql,
    params: ids,
  })
  db.run(`DELETE FROM temporary_payroll_outputs WHERE ${whereSql}`, ids)
  return { deletedOutputIds: ids }
}

/** As if the user had decided every sync conflict: the other PC's pushes count before that too. */
function selectOutputs(db: Connection, whereSql: string, params: SqlValue[] = []) {
  // Rivals are looked up by syncUid, not by id. A row without a rival is joined with an empty
  // object.
  const rivals = readRivalVersions(db, 'temporary_payroll_outputs')
  const rows = db.all<OutputRow>(
    `
    SELECT output.id, output.sync_uid AS syncUid, kind, generated_at AS generatedAt, outdated,
      output_file_name AS fileName, report_json AS reportJson, voucher_json,
      year, month, import_version AS version, status, is_current AS isCurrent
    FROM temporary_payroll_outputs AS output
    JOIN temporary_payroll_periods AS period ON period.id = output.period_id
    WHERE unit_key = ? AND ${whereSql}`,
    [readTemporaryPayrollUnitContext(db).unitKey, ...params],
  )
  // The joined fields are spread last, so they win over the columns just read.
  return rows.map((row) => ({
    ...row,
    ...joinVoucherPushes(row, rivals.get(row.syncUid) ?? {}),
  }))
}

/** By the other PC, which may have pushed what was deleted here meanwhile. */
function listMonthsPushedElsewhere(db: Connection): Set<unknown> {
  // Starts from the rivals rather than from local rows, because the local row may no longer exist.
  // A rival counts as pushed when joining it to an empty row yields a voucher_json.
  const rivals = [...readRivalVersions(db, 'temporary_payroll_outputs').values()]
  const pushed = rivals.filter((rival) => joinVoucherPushes({}, rival).voucher_json)
  // The month is taken from the rival's own report. One whose JSON gives no record adds undefined,
  // which matches no listed period.
  return new Set(pushed.map(({ report_json }) => parseJsonRecord(String(report_json))?.period))
}

/** The newest of each role. */
function readLocalPaths(db: Connection) {
  const files = db.all<{ role: string; path: string }>(
    'SELECT role, absolute_path AS path FROM temporary_payroll_local_files ORDER BY id',
  )
  // Rows arrive in id order and a later entry replaces an earlier one in the Map, so the last path
  // recorded for a role such as `output:12` is the one kept.
  return new Map(files.map(({ role, path }) => [role, path]))
}

function listItemOf(
  row: OutputRow,
  paths: ReadonlyMap<string, string>,
): TemporaryPayrollOutputListItem {
  const { id, version, generatedAt, fileName } = row
  const period = payrollPeriodKey(row)
  const stored = parseStoredJsonObject(row.reportJson, '校聘历史报表')
  // Saving leaves `document` out for a ledger, so its absence is read back as 'ledger'.
  const { document = 'ledger', reportPeriod } = isRecord(stored.outputOptions)
    ? stored.outputOptions
    : {}
  if (!isTemporaryDocument(document)) throw new Error('校聘历史报表类型无效')
  // Used when no valid report month was stored: a ledger reports in its own month, other documents
  // a month later, so salary of May 2024 is reported in June 2024.
  const usualReportPeriod = document === 'ledger' ? period : monthAfter(period)
  const { accounting, pushStatus } = voucherStateOf(row)
  // Gives a path only if the file is there now, so an empty string means either never recorded or
  // since removed. findTemporaryPayrollOutput, in contrast, returns the recorded path unchecked.
  const existing = (role: string) => {
    const path = paths.get(`${role}:${id}`)
    return path && existsSync(path) ? path : ''
  }
  return {
    id,
    monthClosed: row.status === 'archived',
    period,
    reportPeriod: isMonthKey(reportPeriod) ? reportPeriod : usualReportPeriod,
    version,
    document,
    format: row.kind.replace('ledger-', '') as TemporaryOutputFormat,
    generatedAt,
    outdated: row.outdated === 1,
    fileName,
    filePath: existing('output'),
    salaryFilePath: existing('salary-output'),
    hasAccountingVoucher: accounting === true,
    ...(accounting === true && { pushStatus, ...figuresOf(stored, period, version) }),
    ...(!arePushesKnown(row) && { isPushUntraced: true }),
  }
}

/**
 * Totals come from the stored snapshot, not from today's ledger, so they match what was put out.
 * Called for accounting vouchers only; the people counted are the report's rows.
 */
function figuresOf(stored: unknown, period: string, version: number) {
  const rows = schoolHireReportRows(checkedSnapshot(stored, period, version))
  const { grossTotal, personalDeductionTotal, netTotal } = sumReportRows(rows)
  return {
    peopleCount: rows.length,
    grossPay: grossTotal,
    personalDeduction: personalDeductionTotal,
    netPay: netTotal,
  }
}

function voucherStateOf({ voucher_json }: OutputRow): TemporaryPayrollVoucherState {
  return parseStoredJsonObject(voucher_json, '校聘凭证状态')
}

import {
  parseFinalReportSnapshot,
  scheduleFinalDeductionsIntoBackpaySheet,
} from '../../../shared/payroll/outputs/final-deductions.ts'
import {
  isMonthKey,
  type Period,
  parsePeriodParts,
  payrollPeriodKey,
} from '../../../shared/periods.ts'
import { syncCanonicalJson } from '../../../shared/sync/canonical-json.ts'
import type { RecordIdentity } from '../../../shared/sync/changes.ts'
import type { ContestedRecord } from '../../../shared/sync/packages.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { findWorksheetColumn } from '../../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier } from '../../app/database/index.ts'
import { collectFinalDeductionResults, readRunsClosedElsewhere } from '../../payroll/runs/index.ts'
import {
  findChangedSchoolHiredLines,
  readSchoolHiredLines,
  type SchoolHiredLines,
} from '../../temp-payroll/ledger/index.ts'
import { findWorksheetByName } from '../../worksheets/definitions/index.ts'
import { fingerprintSalaryTables, outdateRunsByIds } from '../../worksheets/salary/index.ts'
import { appendChange, readRecordRevision } from '../capture/journal.ts'

const RUNS = 'monthly_payroll_runs'
const SALARY_REASON = '同步收到对方的工资数据变更，请重新生成报表'
const SCHOOL_HIRED_TABLES = /^temporary_payroll_(periods|records)$/
const INSURANCE_REASON = '同步收到最终补扣结果变更，请重新生成报表'

interface ActiveRun extends Period {
  id: number
  syncUid: string
  fingerprint: string | null
  unit: string | null
}

/** Watches what one package or one decision writes, and outdates the runs that this makes wrong. */
export class PayrollRunSyncInvalidator {
  readonly #db: Connection
  /** Of the touched salary rows; `allPeriods` when one of them has no readable month. */
  readonly #periods = new Set<string>()
  #allPeriods = false
  readonly #incomingRuns = new Set<string>()
  /** By unit: the months in which the final deductions of the touched runs are due. */
  readonly #insurancePeriods = new Map<string, Set<string>>()
  /** From before the first change of a school-hired ledger. */
  #schoolHiredLines?: SchoolHiredLines
  readonly #columnCache = new Map<string, string[]>()

  constructor(db: Connection) {
    this.#db = db
  }

  get hasTouchedSalaries(): boolean {
    return this.#allPeriods || this.#periods.size > 0
  }

  /** Looks at the record before and after: the month it leaves counts like the one it enters. */
  watch(record: RecordIdentity, write: () => void) {
    if (SCHOOL_HIRED_TABLES.test(record.tableName))
      this.#schoolHiredLines ??= readSchoolHiredLines(this.#db)
    this.#note(record)
    write()
    this.#note(record)
    if (record.tableName === RUNS) this.#incomingRuns.add(record.syncUid)
  }

  /** `contested`: what the package tells of conflicts that only the other PC lists. */
  flush(contested: readonly ContestedRecord[] = []) {
    const schoolHired = this.#findChangedSchoolHiredLines()
    if (!this.hasTouchedSalaries && !this.#incomingRuns.size && !schoolHired.size) return
    const runs = this.#db.all<ActiveRun>(`
      SELECT id, year, month, sync_uid AS syncUid, salary_tables_fingerprint AS fingerprint,
        unit_full_name AS unit
      FROM ${RUNS}
      WHERE archived_at IS NULL AND COALESCE(is_outdated, 0) = 0`)
    const current = runs.length ? fingerprintSalaryTables() : null
    // The rows that a close brings say nothing against the run that it has closed.
    const closedElsewhere = readRunsClosedElsewhere(this.#db, contested)
    for (const run of runs.filter(({ syncUid }) => !closedElsewhere.has(syncUid)))
      if (this.#missesSalaryChange(run, current)) this.#outdate(run, SALARY_REASON)
      else if (this.#missesDeductionChange(run)) this.#outdate(run, INSURANCE_REASON)
      // A run that has come with the ledger was made from it, or outdated by it over there.
      else if (schoolHired.has(run.id) && !this.#incomingRuns.has(run.syncUid))
        this.#outdate(run, `同步收到对方的校聘人员${schoolHired.get(run.id)}变更，请重新生成报表`)
  }

  #findChangedSchoolHiredLines(): Map<number, string> {
    const before = this.#schoolHiredLines
    const changed = before ? findChangedSchoolHiredLines(this.#db, before) : []
    return new Map(changed.map(({ runId, what }) => [runId, what]))
  }

  #note({ tableName, syncUid }: RecordIdentity) {
    if (tableName === RUNS) this.#noteInsuranceResults(syncUid)
    else if (isSalaryWorksheetName(tableName)) this.#noteSalaryRow(tableName, syncUid)
  }

  #noteSalaryRow(tableName: string, syncUid: string) {
    const [year, month] = this.#resolveColumns(tableName)
    const row = this.#db.get(
      `SELECT ${year} AS year, ${month} AS month FROM ${quoteIdentifier(tableName)} WHERE sync_uid = ?`,
      [syncUid],
    )
    if (!row) return
    const period = parsePeriodParts(row.year, row.month)
    if (period) this.#periods.add(payrollPeriodKey(period))
    else this.#allPeriods = true
  }

  /** Year and month as they stand in a query. */
  #resolveColumns(tableName: string): string[] {
    return this.#columnCache.getOrInsertComputed(tableName, () => {
      const worksheet = findWorksheetByName(tableName)
      return ['业务年度', '月份'].map((field) => {
        const column = worksheet && findWorksheetColumn(worksheet, field)
        return column ? quoteIdentifier(column.columnName) : 'NULL'
      })
    })
  }

  #noteInsuranceResults(syncUid: string) {
    const run = this.#db.get<{ unit: string | null; snapshot: string | null }>(
      `SELECT unit_full_name AS unit, report_snapshot AS snapshot FROM ${RUNS} WHERE sync_uid = ?`,
      [syncUid],
    )
    const results = parseFinalReportSnapshot(run?.snapshot ?? null)?.insuranceFinalResults ?? []
    for (const { executionMonth } of results) {
      if (!run?.unit) throw new Error('最终补扣记录缺少单位，无法确认受影响报表')
      if (!isMonthKey(executionMonth))
        throw new Error('最终补扣记录缺少有效执行期，无法确认受影响报表')
      this.#insurancePeriods.getOrInsert(run.unit, new Set()).add(executionMonth)
    }
  }

  #missesSalaryChange(run: ActiveRun, current: string | null): boolean {
    const isTouched = this.#allPeriods || this.#periods.has(payrollPeriodKey(run))
    if (!isTouched && !this.#incomingRuns.has(run.syncUid)) return false
    const stored = run.fingerprint?.trim()
    return stored && current ? stored !== current : isTouched
  }

  #missesDeductionChange(run: ActiveRun): boolean {
    if (!run.unit) return false
    const period = payrollPeriodKey(run)
    const isTouched = this.#insurancePeriods.get(run.unit)?.has(period)
    if (!isTouched && !this.#incomingRuns.has(run.syncUid)) return false
    const { rows, items } = collectFinalDeductionResults(this.#db, run.unit)
    const snapshot = rows.find(({ id }) => id === run.id)?.reportSnapshot ?? null
    const results = items.map(({ result }) => result)
    return (
      !parsePeriodParts(run.year, run.month) || !insuranceOutputsUpToDate(snapshot, results, period)
    )
  }

  /**
   * The other PC may never see the tables as they are here now, so it is told. That is nobody's
   * edit: it keeps the revision, and so gives way to any real change of the run.
   */
  #outdate({ id, syncUid }: ActiveRun, reason: string) {
    outdateRunsByIds(this.#db, [id], reason)
    const record = { tableName: RUNS, syncUid }
    const revision = readRecordRevision(this.#db, record) ?? 1
    appendChange(this.#db, {
      ...record,
      operation: 'update',
      baseRevision: revision,
      newRevision: revision,
    })
  }
}

function insuranceOutputsUpToDate(
  stored: Parameters<typeof parseFinalReportSnapshot>[0],
  results: Parameters<typeof scheduleFinalDeductionsIntoBackpaySheet>[1],
  period: string,
): boolean {
  try {
    const snapshot = parseFinalReportSnapshot(stored)
    if (!snapshot)
      return !results.some((it) => it.executionMonth === period && it.status === 'scheduled')
    const [before, after] = [
      snapshot,
      scheduleFinalDeductionsIntoBackpaySheet(snapshot, results, period),
    ].map(({ insuranceOutputAmounts }) => syncCanonicalJson(insuranceOutputAmounts ?? {}))
    return before === after
  } catch {
    return false
  }
}

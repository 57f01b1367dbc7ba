import {
  type BackpayRowKey,
  isBackpayFileKind,
  isSameUpload,
  type PeriodPushFileResult,
  type PushFileResult,
  parsePushFileResults,
  readPushFileResult,
} from '../../../shared/payroll/runs/push.ts'
import type { Period } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabaseSync,
  insertRow,
  transact,
  updateRow,
} from '../../app/database/index.ts'
import { notePush } from '../../app/restore-marker/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { listSentRunsOutsideList } from './deleted-runs.ts'
import { findLastReviewedRun } from './reviewed-pay.ts'
import { listRunsOfMonth } from './store.ts'

/** Marks a ledger row that was not uploaded: the clerk was sent to enter it. Stored, so it never changes. */
const BY_HAND = '未上传，已提示到一体化手工录入'

/**
 * Keeps the outcome of one upload on its run, and the rows of a back-pay file in the ledger. Answers its
 * time: a later result with the same one takes its place.
 */
export async function recordMonthlyPayrollPushFileResult(
  id: number,
  given: unknown,
): Promise<string> {
  const result = readPushFileResult(given)
  if (!result) throw new Error('推送结果格式不正确')
  result.at ||= now().toISOString()
  await transact((db) => {
    const run = db.get<Period & { results: string | null }>(
      `
      SELECT year, month, push_file_results AS results
      FROM monthly_payroll_runs
      WHERE id = ?`,
      [id],
    )
    if (!run) throw new Error('未找到工资报账记录，推送结果未保存')
    const others = parsePushFileResults(run.results).filter((it) => !isSameUpload(it, result))
    updateRow(db, 'monthly_payroll_runs', id, {
      push_file_results: JSON.stringify([...others, result]),
    })
    if (isBackpayFileKind(result.kind)) settleInLedger(db, run, result)
  })
  return result.at
}

/** What the clerk enters counts as pushed. "unknown" holds it back on a PC of an earlier version too. */
export function noteBackpayByHand(
  db: Connection,
  period: Period,
  file: Pick<PushFileResult, 'kind' | 'fileName' | 'rowKeys'>,
) {
  if (!file.rowKeys?.length) return
  notePush()
  const at = now().toISOString()
  enterInLedger(db, period, { ...file, outcome: 'unknown', message: BY_HAND, at })
}

export function listBackpayNotedByHand({ year, month }: Period): BackpayRowKey[] {
  return listLedgerResults(year, month)
    .filter(({ message }) => message === BY_HAND)
    .flatMap(({ rowKeys = [] }) => rowKeys)
}

/** The results of the month's runs, then the ledger, which also speaks for deleted runs. */
export function listPeriodPushFileResults(year: number, month: number): PeriodPushFileResult[] {
  const ledger = listLedgerResults(year, month).filter(({ message }) => message !== BY_HAND)
  return [...listRunResults(year, month), ...ledger]
}

/**
 * An upload without a clear answer counts as a success once the month has been reviewed after it: a review
 * goes through only where the portal's sums agree.
 */
export function listReviewedPushFileResults(period: Period): PushFileResult[] {
  const reviewedAt = findLastReviewedRun(getDatabaseSync(), period)?.salaryReviewedAt ?? ''
  return listPeriodPushFileResults(period.year, period.month).map((result) => {
    const isSettled = result.outcome === 'unknown' && result.at < reviewedAt
    return isSettled ? { ...result, outcome: 'success' } : result
  })
}

/** Earlier versions pushed without keeping which files went. */
export function hasPushedRunsWithoutFileResults(year: number, month: number): boolean {
  return getDatabaseSync()
    .all<{ results: string | null }>(
      `
      SELECT push_file_results AS results
      FROM monthly_payroll_runs
      WHERE year = ? AND month = ? AND salary_push_status IN ('success', 'needs-repush')`,
      [year, month],
    )
    .some(({ results }) => ['', '[]'].includes(toTrimmedText(results)))
}

/** What the portal has refused may go again, so nothing of it stays. */
function settleInLedger(db: Connection, period: Period, result: PushFileResult) {
  db.run(
    `
    DELETE FROM monthly_payroll_backpay_push_ledger
    WHERE kind = ? AND file_name = ? AND created_at = ?`,
    [result.kind, result.fileName, result.at],
  )
  if (result.outcome !== 'failed') enterInLedger(db, period, result)
}

function enterInLedger(db: Connection, { year, month }: Period, result: PushFileResult) {
  const { kind, outcome, fileName, message, at, rowKeys = [] } = result
  for (const rowKey of new Set(rowKeys.map(toTrimmedText).filter(Boolean)))
    insertRow(db, 'monthly_payroll_backpay_push_ledger', {
      year,
      month,
      kind,
      row_key: rowKey,
      outcome,
      file_name: fileName,
      message,
      created_at: at,
    })
}

/** Earlier versions kept back pay only once the portal had answered, so a push that was cut off left no trace. */
export function wasBackpayCutOff(period: Period): boolean {
  const db = getDatabaseSync()
  const runs = [...listRunsOfMonth(db, period), ...listSentRunsOutsideList(db, period)]
  return runs.some(
    ({ salaryPushStatus, pushFileResults }) =>
      salaryPushStatus === 'queued' && !pushFileResults.some(({ kind }) => isBackpayFileKind(kind)),
  )
}

function listRunResults(year: number, month: number): PeriodPushFileResult[] {
  return getDatabaseSync()
    .all<{ runId: number; results: string | null }>(
      `
      SELECT id AS runId, push_file_results AS results
      FROM monthly_payroll_runs
      WHERE year = ? AND month = ?
      ORDER BY id`,
      [year, month],
    )
    .flatMap(({ runId, results }) =>
      parsePushFileResults(results).map((result) => ({ ...result, runId })),
    )
}

type LedgerRow = Pick<PushFileResult, 'kind' | 'outcome'> & {
  row_key: string
  file_name: string | null
  message: string | null
  created_at: string
}

/** With the uploads that only the other PC's ledger has so far. */
function listLedgerResults(year: number, month: number): PeriodPushFileResult[] {
  const db = getDatabaseSync()
  const rows = db.all<LedgerRow>(
    `
    SELECT kind, row_key, outcome, file_name, message, created_at
    FROM monthly_payroll_backpay_push_ledger
    WHERE year = ? AND month = ?
    ORDER BY id`,
    [year, month],
  )
  const rivals = [...readRivalVersions(db, 'monthly_payroll_backpay_push_ledger').values()].filter(
    (row) => row.year === year && row.month === month,
  )
  return [...rows, ...(rivals as unknown as LedgerRow[])].map((row) => ({
    kind: row.kind,
    outcome: row.outcome,
    at: row.created_at,
    fileName: row.file_name || '永久补发防重复账本',
    ...(row.message ? { message: row.message } : {}),
    rowKeys: [row.row_key],
    runId: 0,
  }))
}

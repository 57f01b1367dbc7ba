import {
  type PeriodPushFileResult,
  type PushFileResult,
  parsePushFileResults,
} from '../../../shared/payroll/push.ts'
import { getDatabaseSync } from '../../app/database/index.ts'

/** The results of the month's runs, then the ledger, which also speaks for deleted runs. */
export function listPeriodPushFileResults(year: number, month: number): PeriodPushFileResult[] {
  return [...listRunResults(year, month), ...listLedgerResults(year, month)]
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

type LedgerRow = Pick<PushFileResult, 'kind' | 'outcome' | 'at'> & {
  rowKey: string
  fileName: string | null
  message: string | null
}

function listLedgerResults(year: number, month: number): PeriodPushFileResult[] {
  return getDatabaseSync()
    .all<LedgerRow>(
      `
      SELECT kind, row_key AS rowKey, outcome, file_name AS fileName, message, created_at AS at
      FROM monthly_payroll_backpay_push_ledger
      WHERE year = ? AND month = ?
      ORDER BY id`,
      [year, month],
    )
    .map(({ rowKey, fileName, message, ...row }) => ({
      ...row,
      fileName: fileName || '永久补发防重复账本',
      ...(message ? { message } : {}),
      rowKeys: [rowKey],
      runId: 0,
    }))
}

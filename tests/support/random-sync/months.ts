/**
 * Everybody has back pay from the start, and nobody enters any. So at rest either all stand in the
 * sample month with it, or its close has taken all of them out of it.
 */

import assert from 'node:assert/strict'
import { SALARY_WORKSHEET_NAMES } from '../../../src/shared/worksheets/salary.ts'
import type { TestCore } from '../core.ts'

const BACK_PAY = 500

export async function giveBackPay(pc: TestCore) {
  for (const table of SALARY_WORKSHEET_NAMES)
    await pc.sql(`UPDATE ${table} SET 补发工资 = ?`, BACK_PAY)
}

/** Where both PCs have closed the month, a user decides between the closes, and one may be cancelled since. */
export async function haveBothClosed(pc: TestCore): Promise<boolean> {
  const conflicts = await pc.sql(`
    SELECT 1
    FROM sync_conflicts
    WHERE table_name = 'history_salary_periods' AND status <> 'auto-month'`)
  return conflicts.length > 0
}

export async function assertWholeMonth(pc: TestCore) {
  const runs = await pc.sql('SELECT archived_at FROM monthly_payroll_runs')
  const isClosed = runs.some(({ archived_at }) => archived_at)
  const expected = isClosed ? { 月份: 4, 补发工资: 0 } : { 月份: 3, 补发工资: BACK_PAY }
  // Whoever has come or come back on one PC meanwhile has no part in the other one's close.
  for (const table of SALARY_WORKSHEET_NAMES) {
    const rows = await pc.sql(`
      SELECT 姓名, 月份, 补发工资
      FROM ${table}
      WHERE 补发工资 IS NOT NULL AND sync_uid NOT IN (
        SELECT before_values ->> 'sync_uid'
        FROM record_change_logs
        WHERE action = 'delete' AND before_values ->> 'sync_uid' IS NOT NULL)`)
    for (const row of rows) assert.deepEqual({ ...row }, { 姓名: row.姓名, ...expected })
  }
}

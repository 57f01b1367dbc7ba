/**
 * Everybody has back pay from the start and is given more now and then, on either PC. At rest all stand in
 * the sample month, or its close has taken all of them out of it; and what the close has paid and what is
 * still to be paid make up what the chosen version of the row has been given.
 */

import assert from 'node:assert/strict'
import { SALARY_WORKSHEET_NAMES } from '../../../src/shared/worksheets/salary.ts'
import type { TestCore } from '../core.ts'
import type { Dice } from './dice.ts'

const BACK_PAY = 500
/** Counts in a column that no close clears. */
const GIVEN = '内设部门编码'
const WORKSHEETS = {
  在职工资: 'salary-active',
  退休工资: 'salary-retired',
  其他工资: 'salary-other',
}

export async function giveBackPay(pc: TestCore) {
  for (const table of SALARY_WORKSHEET_NAMES)
    await pc.sql(`UPDATE ${table} SET 补发工资 = ?1, ${GIVEN} = ?1`, BACK_PAY)
}

export async function giveMoreBackPay(pc: TestCore, dice: Dice) {
  const table = dice.pick(SALARY_WORKSHEET_NAMES)
  const [row] = await pc.sql(
    `SELECT id, 补发工资, ${GIVEN} FROM ${table} WHERE ${GIVEN} <> '' ORDER BY 证件号码`,
  )
  if (!row) throw new Error('There is none')
  const more = 1 + dice.below(9)
  return pc.request('worksheet:update-record', WORKSHEETS[table], row.id, {
    补发工资: Number(row.补发工资) + more,
    [GIVEN]: String(Number(row[GIVEN]) + more),
  })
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
  const month = runs.some(({ archived_at }) => archived_at) ? 4 : 3
  // Whoever has come or come back on one PC meanwhile has no part in the other one's close.
  for (const table of SALARY_WORKSHEET_NAMES) {
    const rows = await pc.sql(`
      SELECT 姓名, 月份, ${GIVEN} AS given, 补发工资 + COALESCE((
        SELECT values_json ->> '补发工资'
        FROM history_salary_records
        WHERE id_card = 证件号码), 0) AS paid
      FROM ${table}
      WHERE ${GIVEN} <> '' AND sync_uid NOT IN (
        SELECT before_values ->> 'sync_uid'
        FROM record_change_logs
        WHERE action = 'delete' AND before_values ->> 'sync_uid' IS NOT NULL)`)
    for (const { 姓名, 月份, given, paid } of rows) {
      assert.deepEqual([姓名, 月份], [姓名, month])
      // More where the other PC had given some after the close: that is not lost with its version.
      const surplus = paid - given
      assert.ok(surplus >= 0 && surplus < BACK_PAY, `${姓名} was given ${given} and gets ${paid}`)
    }
  }
}

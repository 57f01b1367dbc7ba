/*
 * Stores a school of 2000 invented people in a running core and checks that no name or identity
 * number occurs twice, and that the program's own recalculation of each salary table finds no
 * wrong total.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  recheckSalaryRowTotals,
  SALARY_WORKSHEET_NAMES,
} from '../../src/shared/worksheets/salary.ts'
import { startTestCore } from './core.ts'
import { inventSchool } from './school.ts'

test('the largest school has distinct people, and totals that the program agrees with', async () => {
  await using core = await startTestCore()
  await core.login()
  const { people, rows } = await core.storeSchool(inventSchool(2000))
  assert.equal(new Set(people.map(({ idCard }) => idCard)).size, 2000)
  assert.equal(new Set(people.map(({ name }) => name)).size, 2000)
  const { worksheets } = await core.request('app:get-summary')
  for (const table of SALARY_WORKSHEET_NAMES) {
    const worksheet = worksheets.find(({ name }: { name: string }) => name === table)
    const { recalculatedRows, mismatchRows } = recheckSalaryRowTotals(worksheet, rows[table])
    // The number of recalculated rows is compared as well, because zero mismatches would prove
    // nothing if rows had been skipped.
    assert.deepEqual([recalculatedRows, mismatchRows], [rows[table].length, 0])
  }
})

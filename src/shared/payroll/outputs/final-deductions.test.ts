/*
 * Exercises how final insurance deductions enter the back pay sheet, are collected from stored
 * runs and survive a replaced snapshot. The helpers schedule two due deductions for March 2025 and
 * read back the rows. Much of it concerns refusal: unclear or altered data must throw and not be
 * guessed at.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  sampleFinalDeduction as deduction,
  sampleBackpayRow,
  sampleSnapshot,
} from '../../../../tests/support/payroll-runs.ts'
import {
  listFinalDeductionItems,
  preserveFinalDeductionResults,
  scheduleFinalDeductionsIntoBackpaySheet,
} from './final-deductions.ts'
import { findReportSheet, type PayrollReportSnapshot } from './report.ts'

const due = [deduction(120.1), deduction(30.25)]
const schedule = (snapshot: PayrollReportSnapshot, results = due) =>
  scheduleFinalDeductionsIntoBackpaySheet(snapshot, results, '2025-03')
const rowsOf = (snapshot: PayrollReportSnapshot) =>
  findReportSheet(snapshot, '补发工资')?.rows ?? []

test('what is due is written once, however often it is scheduled', () => {
  // One is already executed and the other belongs to April, so neither may add to the sum.
  const notDue = [deduction(1, { status: 'executed' }), deduction(2, { executionMonth: '2025-04' })]
  const scheduled = schedule(sampleSnapshot(), [...due, ...notDue])
  // 120.10 and 30.25 are written as one negative amount in column 23.
  assert.deepEqual(rowsOf(scheduled), [sampleBackpayRow(0).with(23, -150.35)])
  assert.equal(JSON.stringify(schedule(scheduled)), JSON.stringify(scheduled))
  // Scheduling with nothing due takes the amount out again and restores the original snapshot.
  assert.deepEqual(schedule(scheduled, []), sampleSnapshot())
})

test('sheet and row are made where there are none, and the row goes with its deduction', () => {
  const scheduled = schedule({ ok: true, message: '', sheets: [] })
  assert.equal(scheduled.sheets[0].columns.length, 24)
  // Cell 9, the tax, is emptied because a row made here carries nothing but the deduction.
  assert.deepEqual(rowsOf(scheduled), [sampleBackpayRow(0).with(9, '').with(23, -150.35)])
  assert.deepEqual(rowsOf(schedule(scheduled, [])), [])
})

test('nothing that somebody else wrote is overwritten or added to', () => {
  const row = sampleBackpayRow(0)
  assert.throws(() => schedule(sampleSnapshot([row.with(23, -1)])), /已有补发支出一/)
  assert.throws(() => schedule(sampleSnapshot([row, row])), /补发同人多行/)
  const changed = schedule(sampleSnapshot())
  // The cell no longer holds the -150.35 that was scheduled, so it counts as edited by hand.
  rowsOf(changed)[0][23] = -150
  assert.throws(() => schedule(changed), /已被修改/)
})

test('results are collected once, and damaged or contradicting ones stop everything', () => {
  const collect = (...ofRuns: unknown[]) =>
    listFinalDeductionItems(
      ofRuns.map((insuranceFinalResults, id) => ({
        id,
        year: 2025,
        month: 3,
        archivedAt: null,
        reportSnapshot: JSON.stringify({ sheets: [], insuranceFinalResults }),
      })),
    )
  // 99.994 rounds to 99.99, which matches the result below, while 100 does not.
  const details = [{ amount: 99.994, historyDeducted: 0 }]
  const result = deduction(99.99, { details })
  // The run without results is passed over, and the same result in two runs is credited to the
  // first.
  assert.deepEqual(collect(undefined, [result], [result]), [{ runId: 1, archived: false, result }])
  assert.throws(() => collect([result], [{ ...result, status: 'executed' }]), /冲突/)
  for (const broken of [deduction(100, { details }), deduction(1, { details: [] }), null])
    assert.throws(() => collect([broken]), /不完整/)
  assert.throws(() => collect({}), /损坏/)
})

test('a replaced snapshot keeps its results', () => {
  const stored = JSON.stringify({ sheets: [], insuranceFinalResults: due })
  const kept = preserveFinalDeductionResults(stored, sampleSnapshot())
  assert.deepEqual(JSON.parse(String(kept)), { ...sampleSnapshot(), insuranceFinalResults: due })
  assert.throws(() => preserveFinalDeductionResults(stored, null), /不能清空/)
  assert.throws(() => preserveFinalDeductionResults('{', null), /快照无效/)
  // Clearing a snapshot is allowed only when it holds no results.
  assert.equal(preserveFinalDeductionResults('{"sheets":[]}', null), null)
})

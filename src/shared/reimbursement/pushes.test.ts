/*
 * Joins small made-up push rows in both orders and checks which columns the kept version must take
 * over. An empty result means that it needs nothing from the other.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { joinBatchPushes } from './pushes.ts'

const push = (push_status: string, push_finished_at: string, outcome = push_status) => ({
  push_status,
  push_started_at: push_finished_at,
  push_finished_at,
  push_message: `${outcome} ${push_finished_at}`,
  push_result_json: JSON.stringify({ outcome }),
  last_error: '',
})
const refused = push('failed', '2025-03-10 03:00:00')
const inDoubt = push('failed', '2025-03-10 02:00:00', 'unknown')
const arrived = push('success', '2025-03-10 01:00:00')

test('of two pushes of a batch the one that may have arrived is kept, or both', () => {
  assert.deepEqual(joinBatchPushes(refused, arrived), arrived)
  assert.deepEqual(joinBatchPushes(arrived, refused), {})

  const both = joinBatchPushes(inDoubt, arrived)
  assert.equal(both.push_status, 'success')
  assert.match(
    String(both.push_message),
    /^success 2025-03-10 01:00:00；另一次推送（.+）：unknown 2025-03-10 02:00:00$/,
  )
  // Order must not matter, and joining the result with either push again must change nothing.
  // Otherwise two PCs could go on exchanging versions without end.
  assert.deepEqual(joinBatchPushes(arrived, inDoubt), both)
  for (const one of [inDoubt, arrived]) {
    assert.deepEqual(joinBatchPushes(both, one), {})
    assert.deepEqual(joinBatchPushes(one, both), both)
  }
})

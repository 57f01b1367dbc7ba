/*
 * Checks that refusals which only ask for waiting are told apart from lasting errors.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isBusyRefusal, OTHER_WORK_RUNS, refusalDuring } from './busy.ts'

test('only what merely has to wait is asked again', () => {
  const inTheWay = [
    OTHER_WORK_RUNS,
    refusalDuring('同步数据'),
    `Error: ${refusalDuring('工资月结')}`,
  ]
  assert.ok(inTheWay.every(isBusyRefusal))
  // 正在同步数据 lacks the request to wait, so its opening words alone must not match.
  for (const lasting of ['磁盘已满，请清理磁盘后重试', '正在同步数据', ''])
    assert.equal(isBusyRefusal(lasting), false, lasting)
})

/*
 * Checks that a write handed to `runWhenFree` during an exclusive operation waits for its end, and
 * that another such operation is refused while the write runs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { runExclusiveOperation } from '../app/requests/index.ts'
import { outsideAnyRequest, runWhenFree } from './background.ts'

test('a background write waits for a sync, and keeps the next one out', async () => {
  const order: string[] = []
  const { written } = await runExclusiveOperation('同步数据', async () => {
    const written = outsideAnyRequest(runWhenFree, '登记发票', async () => {
      order.push('write')
      await assert.rejects(outsideAnyRequest(runExclusiveOperation, '同步数据', () => {}))
    })
    await nextTurn()
    order.push('sync')
    // Wrapped in an object, because a bare promise would be awaited on return: the sync would wait
    // for the write, and the write for the sync.
    return { written }
  })
  await written
  assert.deepEqual(order, ['sync', 'write'])
})

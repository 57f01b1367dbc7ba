import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { outsideAnyRequest, runWhenFree } from './background.ts'
import { runExclusiveOperation } from './operations.ts'

test('a background write waits for a sync, and the next sync for it', async () => {
  const order: string[] = []
  const sync = (name: string) =>
    outsideAnyRequest(runExclusiveOperation, '同步数据', async () => {
      await nextTurn()
      order.push(name)
    })
  const first = sync('first sync')
  let next: Promise<void> | undefined
  await outsideAnyRequest(runWhenFree, '登记发票', async () => {
    await nextTurn()
    next = sync('next sync')
    await nextTurn()
    order.push('write')
  })
  await Promise.all([first, next])
  assert.deepEqual(order, ['first sync', 'write', 'next sync'])
})

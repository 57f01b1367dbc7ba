/*
 * Queues three tasks at once, the middle one failing, and checks that they do not overlap, that
 * each sees the storage value of the call that queued it, and that a failure reaches only its own
 * promise.
 */
import assert from 'node:assert/strict'
import { AsyncLocalStorage } from 'node:async_hooks'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { enqueueSerialBusinessTask } from './queue.ts'

test('tasks run one after another, each in its own caller’s context and with its own outcome', async () => {
  const caller = new AsyncLocalStorage<string>()
  const events: string[] = []
  const queue = (name: string, fails = false) =>
    caller.run(name, () =>
      enqueueSerialBusinessTask(async () => {
        events.push(`${name} starts for ${caller.getStore()}`)
        // Without this pause a task would finish in one go, and the events would look serial even
        // if the tasks were started together.
        await wait(5)
        events.push(`${name} ends for ${caller.getStore()}`)
        if (fails) throw new Error(`${name} failed`)
        return name
      }),
    )

  const outcomes = await Promise.allSettled([queue('导入'), queue('月结', true), queue('反月结')])

  assert.deepEqual(events, [
    '导入 starts for 导入',
    '导入 ends for 导入',
    '月结 starts for 月结',
    '月结 ends for 月结',
    '反月结 starts for 反月结',
    '反月结 ends for 反月结',
  ])
  assert.deepEqual(
    outcomes.map((outcome) =>
      outcome.status === 'fulfilled' ? outcome.value : outcome.reason.message,
    ),
    ['导入', '月结 failed', '反月结'],
  )
})

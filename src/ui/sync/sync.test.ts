import assert from 'node:assert/strict'
import { test } from 'node:test'
import { effectScope, nextTick, ref } from 'vue'
import { autoSyncNotice } from './auto-sync-notice.ts'
import { notifySyncChanged, watchSyncChanges } from './sync-changed.ts'

test('a hidden page reloads once it is shown, and not again', async () => {
  const isShown = ref(false)
  const failures: unknown[] = []
  let reloads = 0
  const scope = effectScope()
  scope.run(() =>
    watchSyncChanges(
      () => isShown.value,
      () => {
        reloads += 1
        throw new Error('断开')
      },
      (error) => failures.push(error),
    ),
  )
  notifySyncChanged()
  notifySyncChanged()
  await nextTick()
  assert.equal(reloads, 0)
  isShown.value = true
  await nextTick()
  isShown.value = false
  isShown.value = true
  await nextTick()
  assert.deepEqual([reloads, failures.length], [1, 1])
  scope.stop()
  notifySyncChanged()
  await nextTick()
  assert.equal(reloads, 1)
})

const result = {
  ok: true,
  receivedChanges: 5,
  sentChanges: 0,
  conflicts: 0,
  failedPackages: 0,
  warnings: [],
  message: '',
}

test('only a trouble-free sync closes its own notice', () => {
  assert.deepEqual(autoSyncNotice(result), {
    type: 'success',
    title: '已自动同步',
    message: '收到 5 条变更',
    duration: 4000,
  })
  assert.deepEqual(autoSyncNotice({ ...result, ok: false, conflicts: 1, warnings: ['时钟不准'] }), {
    type: 'error',
    title: '已自动同步，收到 5 条变更',
    message: '1 条冲突，请打开「同步数据」处理；时钟不准',
    duration: 0,
  })
  const unreachable = {
    ...result,
    ok: false,
    receivedChanges: 0,
    message: '自动同步失败：找不到 U 盘',
  }
  assert.deepEqual(autoSyncNotice(unreachable), {
    type: 'error',
    title: '自动同步需要处理',
    message: '自动同步失败：找不到 U 盘',
    duration: 0,
  })
})

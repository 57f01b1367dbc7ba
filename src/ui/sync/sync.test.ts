/*
 * Checks two rules of the sync UI without a page or a core. A hidden page must catch up exactly
 * once when it is shown, and the notice must keep its conflicts when a later run breaks off. Both
 * rest on state that lives in the modules, so the tests work through changes and not through a
 * fresh start.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { effectScope, nextTick, ref } from 'vue'
import { notifySyncChanged, watchSyncChanges } from './sync-changed.ts'
import { noteAutoSync, syncNotice } from './sync-notice.ts'

test('a hidden page reloads once it is shown, and not again', async () => {
  const isShown = ref(false)
  const failures: unknown[] = []
  let reloads = 0
  // Takes the role of a component: stopping the scope ends the watcher, as unmounting would.
  const scope = effectScope()
  scope.run(() =>
    watchSyncChanges(
      () => isShown.value,
      () => {
        reloads += 1
        // Each reload fails, which shows that the error reaches onFailure and that a failed reload
        // is not repeated.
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
  // Hidden and shown again without a new signal, so the count must stay at 1.
  isShown.value = false
  isShown.value = true
  await nextTick()
  assert.deepEqual([reloads, failures.length], [1, 1])
  scope.stop()
  notifySyncChanged()
  await nextTick()
  assert.equal(reloads, 1)
})

test('a sync that breaks off knows of no conflicts, so those of the last one still stand', () => {
  const result = {
    ok: false,
    receivedChanges: 5,
    sentChanges: 0,
    conflicts: 1,
    failedPackages: 1,
    warnings: ['时钟不准'],
    message: '',
  }
  noteAutoSync(result)
  assert.deepEqual(syncNotice.value, {
    kind: 'error',
    title: '已自动同步，收到 5 条变更',
    message: '1 条冲突，请打开「同步数据」处理；1 个同步包未能导入；时钟不准',
  })
  // Zero conflicts and packages with ok still false make this a broken-off run. The one conflict
  // is kept, while the package failure and the clock warning give way.
  const counts = { receivedChanges: 0, conflicts: 0, failedPackages: 0, warnings: [] }
  noteAutoSync({ ...result, ...counts, message: '自动同步失败：找不到 U 盘' })
  assert.deepEqual(syncNotice.value, {
    kind: 'error',
    title: '自动同步需要处理',
    message: '1 条冲突，请打开「同步数据」处理；自动同步失败：找不到 U 盘',
  })
})

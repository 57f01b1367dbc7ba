/*
 * Checks `oneDialogAtATime` against fake dialogs that note each title in `shown`. The save dialog
 * stays open until `chosen` resolves, so the calls made meanwhile meet a pending dialog.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { oneDialogAtATime } from './one-dialog.ts'

test('a second click opens no second dialog, and a message waits for its turn', async () => {
  const shown: string[] = []
  const chosen = Promise.withResolvers<string>()
  const dialogs = oneDialogAtATime({
    // `push` returns a length above zero, so this answers 0, the first button.
    showMessageBox: async ({ title }) => shown.push(title) && 0,
    showOpenDialog: async ({ title }) => [`${shown.push(title)}`],
    showSaveDialog({ title }) {
      shown.push(title)
      return chosen.promise
    },
  })
  const notice = { type: 'error', title: '出错', message: '', buttons: ['确定'] } as const
  const question = { ...notice, title: '恢复', buttons: ['恢复', '取消'], cancelButton: 1 }

  const first = dialogs.showSaveDialog({ title: '保存' })
  // Equal boxes share one pending answer: both calls get 0, yet `出错` is shown once.
  const notices = [dialogs.showMessageBox(notice), dialogs.showMessageBox(notice)]
  assert.equal(await dialogs.showSaveDialog({ title: '保存' }), undefined)
  assert.deepEqual(await dialogs.showOpenDialog({ title: '打开' }), [])
  // Answered with its `cancelButton` without being shown; once nothing is pending, the same
  // question below is shown and gives 0.
  assert.equal(await dialogs.showMessageBox(question), 1)
  assert.deepEqual(shown, ['保存'])

  chosen.resolve('备份')
  assert.deepEqual(await Promise.all([first, ...notices]), ['备份', 0, 0])
  assert.equal(await dialogs.showMessageBox(question), 0)
  assert.deepEqual(shown, ['保存', '出错', '恢复'])
})

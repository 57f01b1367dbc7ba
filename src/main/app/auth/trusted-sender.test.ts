import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MainWindow, RequestSender } from '../../../shell/types.ts'
import { assertTrustedSender, registerTrustedMainWindow } from './trusted-sender.ts'

const mainPage = { pageId: 7, isMainFrame: true, frameAddress: 'https://app.test/#/payroll?tab=1' }

function openWindow(changes: Partial<MainWindow> = {}) {
  const pageAddress = 'https://app.test/?start=1'
  const window = { pageId: 7, pageAddress, isDestroyed: false, focus() {}, send() {}, ...changes }
  registerTrustedMainWindow(window)
}

test('only the main page of the open main window may ask', () => {
  const isTrusted = (sender: RequestSender) => {
    try {
      assertTrustedSender(sender)
      return true
    } catch (error) {
      assert.equal((error as Error).message, '该接口只允许可信主窗口的主页面调用')
      return false
    }
  }
  assert.equal(isTrusted(mainPage), false)

  openWindow()
  assert.equal(isTrusted(mainPage), true)
  assert.equal(isTrusted({ ...mainPage, isMainFrame: false }), false)
  assert.equal(isTrusted({ ...mainPage, pageId: 8 }), false)
  assert.equal(isTrusted({ ...mainPage, frameAddress: 'https://app.test/other' }), false)

  openWindow({ isDestroyed: true })
  assert.equal(isTrusted(mainPage), false)
})

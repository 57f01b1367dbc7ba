/*
 * Drives a real but invisible main window and checks what crosses between its page and the shell:
 * requests, events, files, keys, navigation and a crash. One window is opened while the module
 * loads and shared by the tests, so their order matters, and the one that crashes the page stands
 * last. Tests replace the module's `answer` to play the core, while `safeFiles` and `crash` record
 * what the window's callbacks report.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { preparePages } from '../../scripts/pages.ts'
import { PATIENCE_MS } from '../../tests/support/waiting.ts'
import type { AppInstance } from '../shared/app/instance.ts'
import type { SalaryApi } from '../ui/bridge.ts'
import { openMainWindow } from './main-window.ts'
import type { RequestSender } from './types.ts'

/**
 * Exists only in the page; declared here so that functions handed to `page.evaluate` pass the type
 * check.
 */
declare const salaryApi: SalaryApi

const profileFolder = mkdtempSync(join(tmpdir(), 'window-'))
const instance: Partial<AppInstance> = { displayName: '测试' }
const safeFiles: string[] = []
const crash = Promise.withResolvers<void>()
/**
 * Sends the request's values back until a test puts its own function here.
 */
let answer = async (
  _sender: RequestSender,
  _channel: string,
  values: unknown[],
): Promise<unknown> => values

await preparePages()
const window = await openMainWindow(
  {
    title: '测试',
    followsPageTitle: true,
    width: 1100,
    height: 720,
    minWidth: 1100,
    minHeight: 720,
    isMaximized: true,
    icon: 'installer/assets/app-icon.ico',
    bridgeArguments: [`--payroll-instance-summary=${encodeURIComponent(JSON.stringify(instance))}`],
  },
  {
    profileFolder,
    isVisible: false,
    // Looks `answer` up on each call; handing over the function itself would pin the first one.
    answerRequest: (...request) => answer(...request),
    async answerSafeFile({ url }) {
      safeFiles.push(url)
      const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="12" height="8"/>'
      return new Response(picture, { headers: { 'content-type': 'image/svg+xml' } })
    },
    onClosed: () => {},
    onCrashed: () => crash.resolve(),
  },
)
const { page, pageAddress, pageId } = window
page.setDefaultTimeout(PATIENCE_MS)
// `openMainWindow` returns without waiting for its page to load, so the tests have to wait here.
await page.waitForURL(pageAddress)
// The window closes before its profile is deleted, since the browser uses that folder until then.
after(async () => {
  await window.close()
  rmSync(profileFolder, { recursive: true, force: true })
})

test('values cross unchanged in both directions', async () => {
  answer = async (_sender, channel, values) => {
    assert.equal(channel, 'app:run-workflow')
    const [id, input] = values as [string, Record<string, unknown>]
    assert.equal(id, '导入')
    // Strict equality tells a missing key from an undefined one: `缺` must be gone, while the
    // undefined inside the list keeps its place.
    assert.deepEqual(input, { 金额: 0.1, 备注: null, 名单: ['甲', undefined] })
    // Plain JSON would lose these: a date would become a string and NaN would become null.
    return { ...input, 日期: new Date(5), 图: new Uint8Array([1, 255]), 比例: Number.NaN }
  }
  const answered = await page.evaluate(async () => {
    const input = { 金额: 0.1, 备注: null, 缺: undefined, 名单: ['甲', undefined] }
    const value = (await salaryApi.runWorkflow('导入', input as never)) as never as typeof input & {
      日期: Date
      图: Uint8Array
      比例: number
    }
    // Compared inside the page and returned as booleans, so that the way back through `evaluate`
    // can't affect the result.
    return [
      value.金额 === 0.1,
      value.备注 === null,
      !('缺' in value),
      value.名单.length === 2 && value.名单[1] === undefined,
      value.日期.getTime() === 5,
      value.图[1] === 255,
      Number.isNaN(value.比例),
    ]
  })
  assert.deepEqual(answered, Array(7).fill(true))
})

test('an answer of 10 MB arrives whole', async () => {
  // 20,000 rows of 170 characters at three bytes each in UTF-8 make 10.2 MB.
  const rows = Array.from({ length: 20_000 }, (_, id) => ({
    id,
    姓名: '张三',
    说明: '工'.repeat(170),
  }))
  answer = async () => rows
  const length = await page.evaluate(async () => {
    const received = (await salaryApi.getSummary()) as unknown as unknown[]
    return received.length
  })
  assert.equal(length, rows.length)
})

test('a refusal reaches the page with its message alone', async () => {
  answer = async () => {
    throw new Error('当前用户缺少权限：core.read')
  }
  // Caught in the page, because an error thrown out of `evaluate` would arrive with the driver's
  // own wording around it.
  const message = await page.evaluate(() => salaryApi.getSummary().catch((error) => error.message))
  assert.equal(message, '当前用户缺少权限：core.read')
})

test('the core learns which frame asks', async () => {
  const senders: RequestSender[] = []
  // `push` returns the new length, which serves as an answer nobody reads.
  answer = async (sender) => senders.push(sender)
  await page.evaluate(() => salaryApi.getSummary())
  // Uses the frame's own `fetch`, so that the request comes from the frame and not from the main
  // page. The body is written by hand in the form the bridge would send.
  await page.evaluate(async () => {
    const frame = document.createElement('iframe')
    document.body.append(frame)
    await frame.contentWindow?.fetch('/request', { method: 'POST', body: '{"value":["app:x"]}' })
    frame.remove()
  })
  assert.deepEqual(senders[0], { pageId, isMainFrame: true, frameAddress: pageAddress })
  assert.equal(senders[1].isMainFrame, false)
})

test('events reach their subscribers until these leave', async () => {
  await page.evaluate(() => {
    const heard: unknown[] = []
    Object.assign(globalThis, { heard })
    // Leaves during its own first event, which must not keep the second subscriber from hearing
    // that event.
    const leave = salaryApi.onAutoSyncResult((payload) => {
      heard.push(payload)
      leave()
    })
    salaryApi.onAutoSyncResult((payload) => heard.push(payload))
  })
  window.send('unified-sync:auto-result', { 成功: true, 说明: null })
  window.send('unified-sync:auto-result', 2)
  // `send` doesn't wait for delivery. Three are due: one for the subscriber that left and two for
  // the one that stayed.
  await page.waitForFunction('heard.length === 3')
  assert.deepEqual(await page.evaluate('heard'), [
    { 成功: true, 说明: null },
    { 成功: true, 说明: null },
    2,
  ])
})

test('the page stays where it is and opens no other window', async () => {
  await page.evaluate(() => {
    location.href = 'https://example.invalid/'
  })
  await page.evaluate(() => {
    open('https://example.invalid/')
  })
  // Even an address the page asks for without navigating must fail.
  assert.equal(
    await page.evaluate(() => fetch('https://example.invalid/').catch(() => '没有网络')),
    '没有网络',
  )
  assert.equal(page.url(), pageAddress)
  // The address alone doesn't show that the page still works, so its bridge is checked too.
  await page.waitForFunction(() => typeof salaryApi === 'object')
  assert.equal(page.context().pages().length, 1)
})

test('the browser’s own keys do nothing, and its menu shows only for text', async () => {
  await page.evaluate(() => {
    document.body.innerHTML = '<p><b>选中的字</b><i>别的字</i></p><input><input type="checkbox">'
    const allowed: string[] = []
    Object.assign(globalThis, { allowed })
    // Records only keys that nothing has prevented. Modifiers are skipped, as pressing Control+c
    // also sends a keydown for Control.
    addEventListener('keydown', ({ defaultPrevented, code }) => {
      if (!defaultPrevented && !/^(Control|Alt|Shift)/.test(code)) allowed.push(code)
    })
    // Notes the element first and then prevents the menu, so that no real one opens during the
    // test.
    addEventListener('contextmenu', (click) => {
      if (!click.defaultPrevented) allowed.push((click.target as Element).outerHTML)
      click.preventDefault()
    })
    getSelection()?.selectAllChildren(document.querySelector('b') as Element)
  })
  // `input` matches both fields, and `first()` takes the text field.
  for (const place of ['b', 'i', '[type=checkbox]', 'input'])
    await page.locator(place).first().click({ button: 'right' })
  const keys = 'F5 Control+F5 Control+r Control+Shift+R Control+s Control+u Control+p Alt+ArrowLeft'
  for (const key of [...keys.split(' '), 'Control+c', 'r']) await page.keyboard.press(key)
  // Only the selected text and the text field may show a menu, and only copying and a bare r get
  // through. The `autocomplete` attribute isn't in the markup above; it is added in the page.
  assert.deepEqual(await page.evaluate('allowed'), [
    '<b>选中的字</b>',
    '<input autocomplete="off">',
    'KeyC',
    'KeyR',
  ])
})

test('files are shown from safe-file addresses, in frames through the window’s own', async () => {
  const width = await page.evaluate(async () => {
    const picture = new Image()
    picture.src = 'safe-file://local/file?p=%E5%9B%BE.svg'
    // Rejects if the picture can't be loaded; the width of 12 then proves that the SVG from
    // `answerSafeFile` arrived.
    await picture.decode()
    await fetch('/safe-file/local/file?p=b')
    return picture.width
  })
  assert.equal(width, 12)
  assert.deepEqual(safeFiles, [
    'safe-file://local/file?p=%E5%9B%BE.svg',
    'safe-file://local/file?p=b',
  ])
})

test('a page that crashes is reported', async () => {
  const browser = await page.context().newCDPSession(page)
  // Not awaited, since a crashed page may never reply; the test ends when `onCrashed` fires.
  browser.send('Page.crash').catch(() => {})
  await crash.promise
})

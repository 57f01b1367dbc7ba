/** The way from the core into the page, with an answer of 10 MB that is ready at once. */

import assert from 'node:assert/strict'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openMainWindow } from '../../src/shell/main-window.ts'
import { median, report, timeOf } from '../measure.ts'
import { preparePages } from '../pages.ts'

/**
 * The character takes three bytes in UTF-8, so each text has 510 bytes and 20,000 of them make
 * about 10 MB.
 */
const 说明 = '工'.repeat(170)
const rows = Array.from({ length: 20_000 }, (_, id) => ({ id, 姓名: '张三', 说明 }))

await preparePages()
using profile = mkdtempDisposableSync(join(tmpdir(), 'window-'))
const size = { width: 1100, height: 720, minWidth: 1100, minHeight: 720 }
const { page, pageAddress, close } = await openMainWindow(
  {
    ...size,
    title: '测试',
    followsPageTitle: true,
    isMaximized: false,
    icon: 'installer/assets/app-icon.ico',
    bridgeArguments: ['--payroll-instance-summary={}'],
  },
  {
    profileFolder: profile.path,
    isVisible: false,
    // The rows already lie in memory, so no query adds to the time.
    answerRequest: async (_sender, channel) => (channel === 'app:get-summary' ? rows : {}),
    answerSafeFile: async () => new Response(),
    onClosed() {},
    onCrashed() {},
  },
)
await page.waitForURL(pageAddress)

/**
 * Only the length travels back from the page. Returning the rows themselves would add a second
 * large transfer to the figure.
 */
const ask = async () =>
  assert.equal(await page.evaluate('salaryApi.getSummary().then((it) => it.length)'), rows.length)
const times: number[] = []
for (let round = 0; round < 5; round++) times.push(await timeOf(ask))
report('an answer of 10 MB in ms', median(times), 3000)
// The window is closed before the module ends, because its profile folder is deleted then.
await close()

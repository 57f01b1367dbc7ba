/** The process behind `startTestCore`: the real core on a scripted shell, led by its test. */

import { AsyncLocalStorage } from 'node:async_hooks'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { now, setNow } from '../../src/main/app/clock.ts'
import { getDatabase, run, type SqlValue, transact } from '../../src/main/app/database/index.ts'
import { appInstance } from '../../src/main/app/instance/index.ts'
import { startProgram } from '../../src/main/start/index.ts'
import type { MainWindow, MainWindowOptions, RequestSender } from '../../src/shell/types.ts'
import { Peer } from './peer.ts'
import type { CoreSettings } from './running-core.ts'
import { type School, storeSchool } from './school.ts'
import { createScriptedShell, type DialogAnswer } from './scripted-shell.ts'

const settings: CoreSettings = JSON.parse(process.env.TEST_CORE_SETTINGS ?? '{}')
if (settings.now) setNow(new Date(settings.now))

/** What a test sends after its BEGIN belongs to that transaction, as in one function of the core. */
let continueTransaction = AsyncLocalStorage.snapshot()

const test = new Peer(process, {
  request: (channel: string, ...values: unknown[]) => shell.request(channel, ...values),
  queueDialogs: (answers: DialogAnswer[]) => shell.queueDialogs(answers),
  setNow: (text: string) => setNow(new Date(text)),
  storeSchool: (school?: School) => transact((db) => storeSchool(db, school)),
  peakMemoryBytes: () => process.resourceUsage().maxRSS * 1024,
  stop: () => shell.quit(),

  async sql(text: string, parameters: SqlValue[]) {
    const db = await getDatabase()
    const execute = () => run(db, text, parameters)
    if (!/^\s*BEGIN\b/i.test(text)) return continueTransaction(execute)
    const begun = execute()
    const transaction = AsyncLocalStorage.snapshot()
    await begun
    continueTransaction = transaction
    return []
  },

  log() {
    const day = now()
    const date = [day.getFullYear(), day.getMonth() + 1, day.getDate()]
      .map((part) => String(part).padStart(2, '0'))
      .join('-')
    const file = join(appInstance().dataRoot, 'logs', `main-${date}.log`)
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  },

  async answerRequest(sender: RequestSender, channel: string, values: unknown[]) {
    // A core that was held up hears of the window and of its first request in one breath.
    await setImmediate()
    return shell.answerRequest(sender, channel, values)
  },

  async answerSafeFile(address: string, method: string) {
    const response = await shell.answerSafeFile(new Request(address, { method }))
    const body = new Uint8Array(await response.arrayBuffer())
    return { status: response.status, headers: [...response.headers], body }
  },

  windowClosed: () => shell.emit('all-windows-closed'),
})

let hasQuit = false
const shell = createScriptedShell({
  ...settings,
  openMainWindow: settings.hasWindow ? openTestWindow : undefined,
  mainPage: settings.hasWindow
    ? {
        evaluate: (script) => test.call('evaluateInWindow', script),
        pdf: (options) => test.call('renderWindow', options),
      }
    : undefined,
  async onAction(action) {
    hasQuit ||= action.kind === 'quit'
    await test.call('act', action)
    if (action.kind !== 'quit') return
    await shell.views.closeAll()
    process.exit()
  },
})

process.on('disconnect', () => process.exit())
await startProgram(shell)
if (!hasQuit) void test.call('started', appInstance())

/** The window lives in the test's process, which leads its page. */
async function openTestWindow(options: MainWindowOptions): Promise<MainWindow> {
  const { allowsRequest, ...plain } = options
  // The real core has it from opening its window; loading it later would halt every request. And
  // before the window: what its page asks while the core does not know it yet is refused.
  await import('playwright-core')
  const { pageId, pageAddress } = await test.call('openWindow', plain)
  return {
    pageId,
    pageAddress,
    isDestroyed: false,
    focus() {},
    send: (event, payload) => test.call('act', { kind: 'event', event, payload }),
  }
}

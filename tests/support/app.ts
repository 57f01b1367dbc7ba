import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { preparePages } from '../../scripts/pages.ts'
import { OTHER_WORK_RUNS } from '../../src/shared/app/busy.ts'
import { messageOf } from '../../src/shared/text.ts'
import { type BrowserMainWindow, openMainWindow } from '../../src/shell/main-window.ts'
import { driveCore, type TestCore, type TestCoreOptions } from './core.ts'
import { letClicksPassToasts, traceToasts } from './toasts.ts'
import { PATIENCE_MS } from './waiting.ts'

export interface TestApp extends TestCore {
  /** The real main window's page. */
  readonly page: Page
}

/** The real core together with its real main window, which runs unseen in the test's process. */
export async function startTestApp(options: TestCoreOptions = {}): Promise<TestApp> {
  await preparePages()
  let window: BrowserMainWindow | undefined
  let prepared: Promise<void> | undefined
  let now = options.now

  async function preparePage({ page, pageAddress }: BrowserMainWindow) {
    await page.waitForURL(pageAddress)
    await traceToasts(page)
    await letClicksPassToasts(page)
    if (now) await setPageClock(page, now)
  }

  const core = await driveCore(options, async (windowOptions, peer, root) => {
    window = await openMainWindow(windowOptions, {
      profileFolder: join(root, 'browser'),
      isVisible: false,
      answerRequest: (sender, channel, values) =>
        peer.call('answerRequest', sender, channel, values),
      async answerSafeFile({ url, method }) {
        const { body, ...rest } = await peer.call('answerSafeFile', url, method)
        return new Response(method === 'HEAD' ? undefined : body, rest)
      },
      // A core that has ended needs no word of it.
      onClosed: () => peer.call('windowClosed').catch(() => {}),
      onCrashed() {},
    })
    window.page.setDefaultTimeout(PATIENCE_MS)
    // Not awaited: the core answers the page's requests only once it knows the window.
    prepared = preparePage(window)
    // Heard below, unless the program has started again by itself.
    prepared.catch(() => {})
    return window
  })
  await prepared

  return {
    ...core,
    request: (channel, ...values) => whenPageIsDone(() => core.request(channel, ...values)),
    get instance() {
      return core.instance
    },
    get page() {
      return (window as BrowserMainWindow).page
    },
    async setNow(text) {
      now = text
      await core.setNow(text)
      await prepared
      if (window) await setPageClock(window.page, text)
    },
    async restart(changes) {
      now = changes?.now ?? now
      await core.restart(changes)
      await prepared
    },
  }
}

/**
 * An operation that must run alone is refused, before it does anything, while the page polls or
 * reloads. The page waits for its own requests; a test that asks in its place does so here.
 */
async function whenPageIsDone<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const deadline = Date.now() + PATIENCE_MS
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      if (messageOf(error) !== OTHER_WORK_RUNS || Date.now() > deadline) throw error
      await wait(50)
    }
  }
}

/**
 * From now on `new Date()` runs on from that local time, also after a reload. `Date.now()` stays:
 * the pages measure waits with it, and Vue drops events when it goes back.
 */
async function setPageClock(page: Page, now: string) {
  const shiftClock = (offsetMs: number) => {
    globalThis.Date = new Proxy(Date, {
      construct: (date, values) =>
        Reflect.construct(date, values.length ? values : [Date.now() + offsetMs]),
    })
    // As after the machine has slept: the pages look at the clock again.
    dispatchEvent(new Event('focus'))
  }
  const offsetMs = new Date(now).getTime() - Date.now()
  await page.addInitScript(shiftClock, offsetMs)
  await page.evaluate(shiftClock, offsetMs)
}

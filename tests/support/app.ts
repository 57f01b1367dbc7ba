import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { preparePages } from '../../scripts/pages.ts'
import { type BrowserMainWindow, openMainWindow } from '../../src/shell/main-window.ts'
import { driveCore, type TestCore, type TestCoreOptions } from './core.ts'

export interface TestApp extends TestCore {
  /** The real main window's page. */
  readonly page: Page
}

/** The real core together with its real main window, which runs unseen in the test's process. */
export async function startTestApp(options: TestCoreOptions = {}): Promise<TestApp> {
  await preparePages()
  let window: BrowserMainWindow | undefined
  const pageIsShown = () => window?.page.waitForURL(window.pageAddress)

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
    return window
  })
  await pageIsShown()

  return {
    ...core,
    get instance() {
      return core.instance
    },
    get page() {
      return (window as BrowserMainWindow).page
    },
    async restart(changes) {
      await core.restart(changes)
      await pageIsShown()
    },
  }
}

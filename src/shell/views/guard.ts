import type { Browser } from 'playwright-core'
import type { ViewOptions } from './types.ts'

export type GuardedPage = Pick<ViewOptions, 'allowsAddress' | 'onWindowRequest'>

/**
 * Holds back every document that a browser is about to fetch, each hop of a redirect too. A view's
 * top page goes only where it may, and any other window nowhere. `pages` has the views by target id.
 */
export async function guardBrowser(browser: Browser, pages: ReadonlyMap<string, GuardedPage>) {
  const session = await browser.newBrowserCDPSession()

  async function decide(requestId: string, frameId: string, address: string) {
    const page = pages.get(frameId)
    const window = page ? undefined : await findWindow(frameId)
    if (page ? await page.allowsAddress(address) : !window)
      return session.send('Fetch.continueRequest', { requestId })

    // “Aborted” leaves the page where it is; other failures would show the browser's error page.
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    if (!window) return
    // A link opened with Ctrl or the wheel names no opener.
    const opener = pages.get(window.openerId ?? '') ?? [...pages.values()].at(-1)
    opener?.onWindowRequest(address)
    // Not earlier: the opener of a window that is closed before it has run hangs.
    await session.send('Target.closeTarget', { targetId: frameId })
  }

  /** A window's top frame has the id of its target. */
  async function findWindow(targetId: string) {
    const found = await session.send('Target.getTargetInfo', { targetId }).catch(() => undefined)
    return found?.targetInfo.type === 'page' ? found.targetInfo : undefined
  }

  session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    decide(requestId, frameId, request.url + (request.urlFragment ?? '')).catch(() => {
      // The page has closed or gone elsewhere meanwhile.
    })
  })
  await session.send('Fetch.enable', {
    patterns: [{ urlPattern: 'http*', resourceType: 'Document' }],
  })
  const { userAgent } = await session.send('Browser.getVersion')
  return { userAgent: userAgent.replace('HeadlessChrome', 'Chrome') }
}

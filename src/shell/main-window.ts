import type { CDPSession, Page } from 'playwright-core'
import { openBrowserWindow } from './browser.ts'
import { behaveLikeDesktopProgram } from './desktop-manners.ts'
import type { MainWindow, MainWindowOptions } from './types.ts'
import { answerWindow, type WindowAnswers } from './window-requests.ts'

/** Never resolves; `answerWindow` catches it before any network. */
const builtPages = 'https://app.qinghe.invalid/'

export interface MainWindowSurroundings extends WindowAnswers {
  profileFolder: string
  isVisible: boolean
  onClosed: () => void
  /** The page is gone for good: even when the user reloads it, it gets no answers. */
  onCrashed: () => void
}

export interface BrowserMainWindow extends MainWindow {
  readonly page: Page
  close(): Promise<void>
}

let lastPageId = 0

export async function openMainWindow(
  options: MainWindowOptions,
  surroundings: MainWindowSurroundings,
): Promise<BrowserMainWindow> {
  const { isVisible, profileFolder } = surroundings
  const { browserSwitches: switches, ...look } = options
  const page = await openBrowserWindow({ ...look, switches, isVisible, profileFolder })
  const context = page.context()
  const browser = await context.newCDPSession(page)
  const window = { page, pageId: ++lastPageId, pageAddress: options.address ?? builtPages }

  page.on('close', surroundings.onClosed)
  page.on('crash', surroundings.onCrashed)
  // Unheard, the driver would let a page go that asks to stay. The page tells the user why.
  page.on('dialog', (dialog) => dialog.dismiss().catch(ignoreClosedPage))
  if (options.reportsPageErrors) reportPageErrors(page)
  context.on('page', (other) => other.close().catch(ignoreClosedPage))
  await context.grantPermissions(['clipboard-read', 'clipboard-write'], {
    origin: new URL(window.pageAddress).origin,
  })
  await answerWindow(window, options, surroundings)
  await page.addInitScript(behaveLikeDesktopProgram)
  await page.addInitScript(preparePage, {
    startArguments: options.bridgeArguments,
    fixedTitle: options.followsPageTitle ? undefined : options.title,
    minWidth: options.minWidth,
    minHeight: options.minHeight,
  })
  if (options.isMaximized && isVisible) await setWindowState(browser, 'maximized')
  // Not awaited: the caller must know the window before its page sends the first request.
  showPage(browser, window).catch(ignoreClosedPage)

  return {
    ...window,
    get isDestroyed() {
      return page.isClosed()
    },
    focus() {
      bringToFront(browser, page).catch(ignoreClosedPage)
    },
    send(event, payload) {
      page.evaluate(dispatchCoreEvent, { event, payload }).catch(ignoreClosedPage)
    },
    close: () => context.close(),
  }
}

function ignoreClosedPage() {}

function reportPageErrors(page: Page) {
  page.on('console', (message) => {
    if (!['warning', 'error'].includes(message.type())) return
    const { url, lineNumber } = message.location()
    console.error(`[渲染层] ${message.text()}  (${url}:${lineNumber + 1})`)
  })
  page.on('pageerror', (error) => console.error(`[渲染层] ${error.stack || error.message}`))
  page.on('crash', () => console.error('[渲染层] 进程异常退出：crashed'))
}

async function showPage(browser: CDPSession, window: { page: Page; pageAddress: string }) {
  await window.page.goto(window.pageAddress)
  // Otherwise “back” would lead to the empty page that the window began with.
  await browser.send('Page.resetNavigationHistory')
}

async function bringToFront(browser: CDPSession, page: Page) {
  const { bounds } = await browser.send('Browser.getWindowForTarget')
  if (bounds.windowState === 'minimized') await setWindowState(browser, 'normal')
  await page.bringToFront()
}

async function setWindowState(browser: CDPSession, windowState: 'normal' | 'maximized') {
  const { windowId } = await browser.send('Browser.getWindowForTarget')
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}

interface PagePreparation {
  startArguments: readonly string[]
  fixedTitle?: string
  minWidth: number
  minHeight: number
}

/** Runs in the page, before any of its own scripts. */
function preparePage({ startArguments, fixedTitle, minWidth, minHeight }: PagePreparation) {
  if (window !== window.top) return
  globalThis.startArguments = startArguments

  let resized = 0
  addEventListener('resize', () => {
    clearTimeout(resized)
    resized = window.setTimeout(() => {
      // Enlarged letters leave many a screen smaller than that.
      const width = Math.min(minWidth, screen.availWidth)
      const height = Math.min(minHeight, screen.availHeight)
      if (outerWidth < width || outerHeight < height)
        resizeTo(Math.max(outerWidth, width), Math.max(outerHeight, height))
    }, 200)
  })

  // A file dropped beside its place would otherwise replace the page.
  for (const event of ['dragover', 'drop'] as const)
    addEventListener(event, (drag) => {
      if (drag.defaultPrevented || !drag.dataTransfer) return
      drag.preventDefault()
      drag.dataTransfer.dropEffect = 'none'
    })

  if (fixedTitle)
    new MutationObserver(() => {
      if (document.title !== fixedTitle) document.title = fixedTitle
    }).observe(document, { childList: true, subtree: true })
}

/** Runs in the page; the bridge passes the payload to its subscribers. */
function dispatchCoreEvent({ event, payload }: { event: string; payload: unknown }) {
  dispatchEvent(new CustomEvent(`core:${event}`, { detail: payload }))
}

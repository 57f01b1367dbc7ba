import { pathToFileURL } from 'node:url'
import type { Browser, BrowserContext, Page } from 'playwright-core'
import { EVERY_BROWSER, startFirstBrowser } from '../find-browser.ts'
import { TRUE_SIZE_SWITCH } from './true-size.ts'
import type { BrowserPage } from './types.ts'

/** For each step of a page, so that a browser that hangs holds up no request for good. */
const longestStepMs = 180_000

/**
 * The browser of the hidden pages. It starts at first use, again after it has died, and ends with
 * this process, however that ends.
 */
export function createHiddenBrowser() {
  let running: Promise<Browser> | undefined

  async function connect(): Promise<Browser> {
    running ??= launch()
    const awaited = running
    const browser = await awaited.catch((error) => {
      running = undefined
      throw error
    })
    if (browser.isConnected()) return browser
    if (running === awaited) running = undefined
    return connect()
  }

  return {
    async open(file: string, { allowsScripts }: { allowsScripts: boolean }) {
      const context = await explained(newContext(await connect(), allowsScripts))
      const close = () => context.close().catch(ignoreClosed)
      const step = <Result>(work: Promise<Result>) => {
        const timer = setTimeout(close, longestStepMs)
        return explained(work).finally(() => clearTimeout(timer))
      }
      try {
        const page = await step(load(context, pathToFileURL(file).href))
        const driven: BrowserPage = {
          evaluate: (script) => step(page.evaluate(script)),
          pdf: (options) => step(page.pdf(options)),
        }
        return { ...driven, close }
      } catch (error) {
        await close()
        throw error
      }
    },

    async close() {
      const ending = running
      running = undefined
      await ending?.then((browser) => browser.close()).catch(ignoreClosed)
    },
  }
}

async function launch(): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  return startFirstBrowser((executablePath) =>
    chromium.launch({
      ...EVERY_BROWSER,
      executablePath,
      args: [
        TRUE_SIZE_SWITCH,
        // Letters fitted to the screen's pixels would be measured wider than they print.
        '--font-render-hinting=none',
      ],
    }),
  )
}

function newContext(browser: Browser, allowsScripts: boolean) {
  return browser.newContext({
    viewport: { width: 1200, height: 800 },
    locale: 'zh-CN',
    javaScriptEnabled: allowsScripts,
    acceptDownloads: false,
    offline: true,
  })
}

async function load(context: BrowserContext, address: string): Promise<Page> {
  const page = await context.newPage()
  context.on('page', (other) => other.close().catch(ignoreClosed))
  let isLoaded = false
  await context.route('**/*', (route) => {
    // Only “aborted” leaves the page as it is, instead of showing an error page.
    const answered = isLoaded ? route.abort('aborted') : route.continue()
    isLoaded = true
    return answered.catch(ignoreClosed)
  })
  await page.goto(address, { timeout: 0 })
  return page
}

function explained<Result>(work: Promise<Result>): Promise<Result> {
  return work.catch((cause) => {
    throw new Error('打印排版意外中断，请重试', { cause })
  })
}

function ignoreClosed() {}

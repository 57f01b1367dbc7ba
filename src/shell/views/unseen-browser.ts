import type { BrowserContext } from 'playwright-core'
import { findBrowser, missingBrowser } from '../find-browser.ts'

/**
 * A browser without a window that looks to a site like any other. It is led through a pipe and ends
 * with this process, however that ends. Without a profile folder it keeps everything in memory.
 */
export async function openUnseenBrowser(
  profileFolder: string | undefined,
  scale: number,
): Promise<BrowserContext> {
  const executablePath = findBrowser()
  if (!executablePath) throw new Error(missingBrowser)
  const { chromium } = await import('playwright-core')
  const browser = {
    executablePath,
    // The browser does not start with its sandbox as root.
    chromiumSandbox: process.getuid?.() !== 0,
    ignoreDefaultArgs: ['--enable-automation', '--hide-scrollbars'],
    args: [
      '--lang=zh-CN',
      '--deny-permission-prompts',
      '--disable-blink-features=AutomationControlled',
      // A view's own scale alone gives a blurred picture.
      `--force-device-scale-factor=${scale}`,
    ],
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  }
  const context = { viewport: null, serviceWorkers: 'block' } as const
  try {
    return profileFolder
      ? await chromium.launchPersistentContext(profileFolder, { ...browser, ...context })
      : await (await chromium.launch(browser)).newContext(context)
  } catch (cause) {
    throw new Error('浏览器没有启动，网页无法打开。请重新启动程序后再试', { cause })
  }
}

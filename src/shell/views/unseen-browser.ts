import type { Browser, BrowserContext } from 'playwright-core'
import { EVERY_BROWSER, forgetDownloads, startFirstBrowser } from '../find-browser.ts'

/**
 * A browser without a window that looks to a site like any other. It is led through a pipe and ends
 * with this process, however that ends. Without a profile folder it keeps everything in memory.
 */
export async function openUnseenBrowser(
  profileFolder: string | undefined,
  scale: number,
): Promise<BrowserContext> {
  const { chromium } = await import('playwright-core')
  if (profileFolder) await forgetDownloads(profileFolder)
  const browser = {
    ...EVERY_BROWSER,
    // On Linux with a locale that knows no Chinese, every such download would be called “download”.
    env: process.platform === 'linux' ? { ...process.env, LC_ALL: 'C.UTF-8' } : undefined,
    ignoreDefaultArgs: ['--enable-automation', '--hide-scrollbars'],
    args: [
      '--lang=zh-CN',
      '--deny-permission-prompts',
      '--disable-blink-features=AutomationControlled',
      // A view's own scale alone gives a blurred picture.
      `--force-device-scale-factor=${scale}`,
    ],
  }
  const pages = { viewport: null, serviceWorkers: 'block' } as const
  const started = await startFirstBrowser(async (executablePath) => {
    const launch = { ...browser, executablePath }
    const context = profileFolder
      ? await chromium.launchPersistentContext(profileFolder, { ...launch, ...pages })
      : await (await chromium.launch(launch)).newContext(pages)
    const own = context.browser() as Browser
    return { context, version: () => own.version(), close: () => own.close() }
  })
  return started.context
}

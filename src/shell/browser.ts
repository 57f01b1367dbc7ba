import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { parseJsonRecord } from '../shared/json.ts'
import { EVERY_BROWSER, forgetDownloads, startFirstBrowser } from './find-browser.ts'
import { TRUE_SIZE_SWITCH } from './printing/true-size.ts'

const longestStartMs = 60_000

/** False on a Linux machine without a display: windows then run unseen. */
export function hasDisplay() {
  return process.platform === 'win32' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

export interface BrowserWindowOptions {
  title: string
  profileFolder: string
  width: number
  height: number
  isVisible: boolean
  switches?: readonly string[]
  refusesDownloads?: boolean
}

/**
 * Opens a window without address bar and tabs. The browser is led through a pipe, never a port, and
 * ends with this process, however that ends.
 */
export async function openBrowserWindow(options: BrowserWindowOptions): Promise<Page> {
  const { title, profileFolder, width, height, isVisible, switches = [] } = options
  await Promise.all([prepareProfile(profileFolder), forgetDownloads(profileFolder)])
  const context = await launch(profileFolder, {
    ...EVERY_BROWSER,
    headless: !isVisible,
    viewport: isVisible ? null : { width, height },
    locale: 'zh-CN',
    serviceWorkers: 'block',
    acceptDownloads: !options.refusesDownloads,
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(`<title>${title}</title>`)}`,
      `--window-size=${width},${height}`,
      '--lang=zh-CN',
      '--hide-crash-restore-bubble',
      TRUE_SIZE_SWITCH,
      // Without it, an English bar about the missing sandbox takes the top of every window and box.
      ...(EVERY_BROWSER.chromiumSandbox ? [] : ['--test-type']),
      ...switches,
    ],
  })
  return context.pages()[0] ?? context.waitForEvent('page')
}

type LaunchSettings = Parameters<typeof chromium.launchPersistentContext>[1]

async function launch(profileFolder: string, settings: LaunchSettings) {
  const { context } = await startFirstBrowser(async (executablePath) => {
    const context = await chromium.launchPersistentContext(profileFolder, {
      ...settings,
      executablePath,
      timeout: longestStartMs,
    })
    const version = () => context.browser()?.version() ?? ''
    return { context, version, close: () => context.close() }
  })
  return context
}

/** The browser must not keep passwords or what is typed into forms, nor offer to translate. */
async function prepareProfile(profileFolder: string) {
  const file = join(profileFolder, 'Default', 'Preferences')
  const stored = parseJsonRecord(await readFile(file, 'utf8').catch(() => ''))
  const preferences = {
    ...stored,
    credentials_enable_service: false,
    autofill: { enabled: false, profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  }
  await mkdir(dirname(file), { recursive: true })
  // On a full disk the window opens all the same.
  await writeFile(file, JSON.stringify(preferences)).catch((error) =>
    console.warn('[browser] 浏览器设置没有保存', error),
  )
}

import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { findBrowser, missingBrowser } from './find-browser.ts'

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
  const executablePath = findBrowser()
  if (!executablePath) throw new Error(missingBrowser)
  await prepareProfile(profileFolder)
  const isRoot = process.getuid?.() === 0
  const context = await launch(profileFolder, {
    executablePath,
    headless: !isVisible,
    viewport: isVisible ? null : { width, height },
    locale: 'zh-CN',
    serviceWorkers: 'block',
    acceptDownloads: !options.refusesDownloads,
    // The browser does not start with its sandbox as root.
    chromiumSandbox: !isRoot,
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(`<title>${title}</title>`)}`,
      `--window-size=${width},${height}`,
      '--lang=zh-CN',
      '--hide-crash-restore-bubble',
      // Without it, an English bar about that sandbox takes the top of every window and box.
      ...(isRoot ? ['--test-type'] : []),
      ...switches,
    ],
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  })
  return context.pages()[0] ?? context.waitForEvent('page')
}

async function launch(...settings: Parameters<typeof chromium.launchPersistentContext>) {
  try {
    return await chromium.launchPersistentContext(...settings)
  } catch (cause) {
    throw new Error('浏览器没有启动，窗口无法打开。请重新启动电脑后再试', { cause })
  }
}

/** The browser must not offer to keep the program's passwords or to translate its pages. */
async function prepareProfile(profileFolder: string) {
  const preferences = join(profileFolder, 'Default', 'Preferences')
  if (existsSync(preferences)) return
  await mkdir(dirname(preferences), { recursive: true })
  await writeFile(
    preferences,
    JSON.stringify({ credentials_enable_service: false, translate: { enabled: false } }),
  )
}

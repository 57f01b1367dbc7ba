import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join, posix, win32 } from 'node:path'
import { chromium, type Page } from 'playwright-core'

const windowsBrowsers = [
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
]
const linuxBrowsers = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge']

/** The installed browser that shows the program's windows. */
export function findBrowser() {
  return browserCandidates(process.platform, process.env).find((path) => existsSync(path))
}

export function browserCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const chosen = env.PAYROLL_BROWSER ? [env.PAYROLL_BROWSER] : []
  if (platform !== 'win32') {
    const folders = env.PATH?.split(':') ?? []
    return [...chosen, ...linuxBrowsers.flatMap((name) => folders.map((f) => posix.join(f, name)))]
  }
  const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(Boolean)
  return [
    ...chosen,
    ...windowsBrowsers.flatMap((name) => folders.map((f) => win32.join(f as string, name))),
  ]
}

/** False on a Linux machine without a display: windows then run unseen. */
export function hasDisplay() {
  return process.platform === 'win32' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

export const missingBrowser =
  '没有找到可用的浏览器。请安装 Microsoft Edge、Google Chrome 或 Chromium，然后重新启动程序'

export interface BrowserWindowOptions {
  title: string
  profileFolder: string
  width: number
  height: number
  isVisible: boolean
  switches?: readonly string[]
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
  const context = await chromium.launchPersistentContext(profileFolder, {
    executablePath,
    headless: !isVisible,
    viewport: isVisible ? null : { width, height },
    locale: 'zh-CN',
    serviceWorkers: 'block',
    // The browser does not start with its sandbox as root.
    chromiumSandbox: process.getuid?.() !== 0,
    ignoreDefaultArgs: ['--enable-automation'],
    args: [
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(`<title>${title}</title>`)}`,
      `--window-size=${width},${height}`,
      '--lang=zh-CN',
      '--hide-crash-restore-bubble',
      // The pages need nothing from any network.
      '--host-resolver-rules=MAP * ^NOTFOUND',
      ...switches,
    ],
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  })
  return context.pages()[0] ?? context.waitForEvent('page')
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

import { existsSync, realpathSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, posix, win32 } from 'node:path'

const windowsBrowsers = [
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
]
const linuxBrowsers = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge']

/** The pages use nothing newer. */
export const OLDEST_BROWSER_VERSION = 120

export const EVERY_BROWSER = {
  // The browser does not start with its sandbox as root.
  chromiumSandbox: process.getuid?.() !== 0,
  // The program closes its browsers itself, once it has put its affairs in order.
  handleSIGHUP: false,
  handleSIGINT: false,
  handleSIGTERM: false,
}

/** From the second of these the browser would take back what it has lost of the first. */
const DOWNLOAD_RECORDS = ['History', 'shared_proto_db']

/**
 * Led through a pipe, Edge 152 and later may crash at a download when its profile remembers earlier
 * ones. Logins, cookies and the downloaded files lie elsewhere.
 */
export async function forgetDownloads(profileFolder: string) {
  for (const name of DOWNLOAD_RECORDS)
    await rm(join(profileFolder, 'Default', name), { recursive: true, force: true }).catch(
      (error) => console.warn('[browser] 浏览器的下载记录没有删除', error),
    )
}

interface StartedBrowser {
  version(): string
  close(): Promise<void>
}

/** The installed browser that is tried first. */
export function findBrowser(): string | undefined {
  return installedBrowsers()[0]
}

/** Tries one installed browser after another, until one starts that is new enough. */
export async function startFirstBrowser<Started extends StartedBrowser>(
  start: (executablePath: string) => Promise<Started>,
  browsers = installedBrowsers(),
): Promise<Started> {
  let failure = new Error(missingBrowser)
  let tooOld: Error | undefined
  for (const executablePath of browsers) {
    try {
      const browser = await start(executablePath)
      const version = Number.parseInt(browser.version(), 10)
      if (!(version < OLDEST_BROWSER_VERSION)) return browser
      tooOld ??= new Error(
        `浏览器版本太旧（${version}），程序需要 ${OLDEST_BROWSER_VERSION} 或更新的版本。请更新 Microsoft Edge 或 Google Chrome，然后重新启动程序`,
      )
      await browser.close()
    } catch (cause) {
      console.warn(`[browser] ${executablePath} 没有启动`, cause)
      failure = new Error('浏览器没有启动，窗口无法打开。请重新启动电脑后再试', { cause })
    }
  }
  throw tooOld ?? failure
}

/** Each one once, however many links lead to it. */
function installedBrowsers(): string[] {
  const paths = browserCandidates(process.platform, process.env).filter((path) => existsSync(path))
  return [...Map.groupBy(paths, (path) => realpathSync(path)).values()].map(([first]) => first)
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

export const missingBrowser =
  '没有找到可用的浏览器。请安装 Microsoft Edge、Google Chrome 或 Chromium，然后重新启动程序'

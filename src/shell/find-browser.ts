import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'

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

export const missingBrowser =
  '没有找到可用的浏览器。请安装 Microsoft Edge、Google Chrome 或 Chromium，然后重新启动程序'

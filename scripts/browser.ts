import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { findBrowser, missingBrowser } from '../src/shell/find-browser.ts'

/** On Debian root gets a missing browser and Chinese fonts; everybody else hears what to install. */
export function prepareBrowser() {
  const missing = [
    ...(findBrowser() ? [] : ['chromium', 'chromium-sandbox']),
    ...(hasChineseFont() ? [] : ['fonts-noto-cjk']),
  ]
  if (missing.length && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log(`正在安装 ${missing.join('、')}……`)
    aptGet('update', '-qq')
    aptGet('install', '-qq', '--no-install-recommends', ...missing)
  }
  if (!findBrowser()) throw new Error(missingBrowser)
}

function hasChineseFont() {
  if (process.platform === 'win32') return true
  const { stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' })
  return Boolean(stdout)
}

function aptGet(...values: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  spawnSync('apt-get', values, { env, stdio: ['ignore', 'ignore', 'inherit'] })
}

import { spawnSync } from 'node:child_process'
import { findBrowser, missingBrowser } from '../src/shell/find-browser.ts'
import { installDebianPackages } from './debian.js'

/** Debian's root gets a missing browser and Chinese fonts; everybody else hears what to install. */
export function prepareBrowser() {
  const missing = [
    ...(findBrowser() ? [] : ['chromium', 'chromium-sandbox']),
    ...(hasChineseFont() ? [] : ['fontconfig', 'fonts-noto-cjk']),
  ]
  if (missing.length) installDebianPackages(missing)
  if (!findBrowser()) throw new Error(missingBrowser)
}

function hasChineseFont() {
  if (process.platform === 'win32') return true
  const { stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' })
  return Boolean(stdout)
}

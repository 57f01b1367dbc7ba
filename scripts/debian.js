import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

/**
 * Installs packages where that needs no question: as root on Debian. Plain JavaScript, as it also
 * runs before the program's own Node.js can.
 * @param {string[]} names
 */
export function installDebianPackages(names) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  console.log(`正在安装 ${names.join('、')}……`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  for (const values of [
    ['update', '-qq'],
    ['install', '-qqy', '--no-install-recommends', ...names],
  ]) {
    const { status, stderr } = spawnSync('apt-get', values, { env })
    if (status) process.stderr.write(stderr)
  }
}

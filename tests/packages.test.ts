/*
 * Runs the real start script in a temporary folder and judges it by its output. `start` lays out
 * the wanted and the installed packages along with small shell scripts in place of Node.js and
 * npm. The words `started` and `installed` then tell which of them the script ran.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import packageJson from '../package.json' with { type: 'json' }

/** What a start does about its packages, in a folder with an invented lock file and an invented npm. */

const folder = mkdtempSync(join(tmpdir(), 'packages-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const { platform, arch } = process
const runtime = `node_modules/node-${platform}-${arch}`
/**
 * Fits this machine, so its absence matters; `foreign` is for another system and may be missing.
 */
const native = { version: '1.0.0', optional: true, os: [platform], cpu: [arch] }
const wanted = {
  [runtime]: native,
  'node_modules/native': native,
  'node_modules/foreign': { ...native, os: ['other'] },
}

function start(installed: object, nodeVersion: string) {
  for (const name of ['run.js', 'debian.js'])
    cpSync(join(import.meta.dirname, '../scripts', name), join(folder, 'scripts', name))
  write('package.json', '{ "type": "module" }')
  write('package-lock.json', JSON.stringify({ packages: wanted }))
  write('node_modules/.package-lock.json', JSON.stringify({ packages: installed }))
  write(join(runtime, 'bin/node'), '#!/bin/sh\necho started')
  // Answers `--version` with the given version and prints `installed` for other calls, without
  // installing a thing.
  write('node', `#!/bin/sh\n[ "$1" = --version ] && echo ${nodeVersion} || echo installed`)
  const env = { ...process.env, npm_execpath: 'npm', npm_node_execpath: join(folder, 'node') }
  const { stdout, stderr } = spawnSync(process.execPath, [join(folder, 'scripts/run.js')], { env })
  return `${stdout}${stderr}`
}

function write(name: string, content: string) {
  mkdirSync(dirname(join(folder, name)), { recursive: true })
  // The scripts among these files have to be executable.
  writeFileSync(join(folder, name), content, { mode: 0o755 })
}

test('a whole installation starts whatever Node.js the machine has', () => {
  // Nothing is missing, so even the old version is no obstacle.
  assert.equal(start({ [runtime]: native, 'node_modules/native': native }, 'v18.0.0'), 'started\n')
})

test('a missing native package is fetched, but not with a Node.js for which npm leaves it out', () => {
  // Ties the versions below to the declared range: 20.18.3 and 22.11.0 lie just under its limits,
  // 21.7.0 between its two parts.
  assert.equal(packageJson.engines.node, '^20.19.0 || >=22.12.0')
  for (const version of ['v18.20.0', 'v20.18.3', 'v21.7.0', 'v22.11.0'])
    assert.match(start({ [runtime]: native }, version), /^[^\n]*请先安装 Node.js 22.12 [^\n]*\n$/)
  // The pretended installation adds no package, so the script must notice that it is still
  // missing.
  for (const version of ['v20.19.0', 'v22.12.0', 'v23.0.0'])
    assert.match(start({ [runtime]: native }, version), /正在安装.*\ninstalled\n.*没有装好/)
})

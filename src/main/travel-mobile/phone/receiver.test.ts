/*
 * Tests the local receiver by running the whole core with a small substitute script in the
 * receiver's place. The script answers each request with a fixed status and notes its process id
 * in a file. From these ids and the core's log the tests see which processes were started, whether
 * they have ended, and what was reported. Each test has its own core, folder and port, which lets
 * them run side by side.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import path from 'node:path'
import { describe, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../../tests/support/core.ts'
import { createFirstSyncFile } from '../../../../tests/support/two-pcs.ts'
import { eventually } from '../../../../tests/support/waiting.ts'

/** Far from midnight, when a new log begins. */
const now = '2025-03-10T09:00:00'

/** Starts the core again with a receiver; answers the ids of its processes that were asked for health. */
async function putReceiverInPlace(core: TestCore, status: number, furtherCode = '') {
  const folder = path.join(core.root, 'shipped', 'reimbursement', 'server')
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    path.join(folder, 'sync-server.js'),
    `${furtherCode}
    require('node:http').createServer((request, response) => {
      require('node:fs').appendFileSync('pids', process.pid + ' ')
      response.writeHead(${status}).end()
    }).listen(process.env.PORT, process.env.HOST)`,
  )
  // The core looks for the script when it starts, so the script must be in place before this
  // restart.
  await core.restart({
    env: { PJXT_SYNC_PORT: await freePort(), PJXT_SYNC_NODE: process.execPath },
  })
  await core.login()
  const file = path.join(folder, 'pids')
  // The file may exist for a moment before the id is in it, so its length counts too.
  await eventually(() => existsSync(file) && readFileSync(file).length)
  // Health is asked for repeatedly, so ids recur: `41 41 57` becomes [41, 57], in the order the
  // processes first answered.
  return () => [...new Set(readFileSync(file, 'utf8').trim().split(' '))].map(Number)
}

async function freePort() {
  // Port 0 lets the system choose a free port; it is released again before the receiver takes it.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await once(server.close(), 'close')
  return String(port)
}

function isGone(pid: number) {
  try {
    // Signal 0 sends nothing and only checks that the process exists; it throws when there is
    // none.
    return !process.kill(pid, 0)
  } catch {
    return true
  }
}

const logs = (core: TestCore, text: string) =>
  eventually(async () => (await core.log()).includes(text))

describe('the local receiver', { concurrency: true }, () => {
  test('pauses for a sync, ends with the program, and leaves the cloud’s address alone', async () => {
    await using core = await startTestCore({ now })
    await logs(core, '手机同步服务文件不存在')
    const pids = await putReceiverInPlace(core, 200)
    await createFirstSyncFile(core)
    // The first process was ended for the sync, and the second is the one started when work
    // resumed.
    assert.deepEqual(pids().map(isGone), [true, false])
    // The receiver listens on a loopback address, which must not be saved as the server address.
    assert.deepEqual(await core.sql(`SELECT key FROM app_settings WHERE key LIKE 'mobile.%'`), [])
    await core.stop()
    await eventually(() => pids().every(isGone))
  })

  test('is ended when it does not become healthy', async () => {
    await using core = await startTestCore({ now })
    const pids = await putReceiverInPlace(core, 503)
    await logs(core, '手机同步服务启动后未通过健康检查')
    await eventually(() => pids().every(isGone))
  })

  // Windows has no SIGTERM that a process could catch and ignore; there `kill` ends it at once.
  test('cancels the sync when it will not stop', {
    skip: process.platform === 'win32',
  }, async () => {
    await using core = await startTestCore({ now })
    const pids = await putReceiverInPlace(core, 200, `process.on('SIGTERM', () => {})`)
    await assert.rejects(createFirstSyncFile(core), /手机接收服务未停止，已取消同步以保护数据/)
    // The process has already ignored SIGTERM, so ending it now takes SIGKILL.
    await core.stop()
    await eventually(() => pids().every(isGone))
  })
})

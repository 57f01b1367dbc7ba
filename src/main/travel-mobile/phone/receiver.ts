/**
 * The local receiver: a script that is no part of the program. Where one has been put in place, it
 * runs beside the core and works on the same database file.
 */

import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readWholeNumber } from '../../../shared/numbers.ts'
import { getDatabase, getDatabasePath, transact } from '../../app/database/index.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { setSetting } from '../../app/settings/index.ts'
import {
  DEMO_TENANT_ID,
  isLoopbackUrl,
  readMobileSetting,
  readMobileSyncDesktopToken,
} from './config.ts'

type ReceiverSettings = Awaited<ReturnType<typeof readReceiverSettings>>

export interface MobileSyncServerStatus extends ReceiverSettings {
  running: boolean
  pid?: number
  lastOutput: string
  error?: string
}

const SCRIPT = 'reimbursement/server/sync-server.js'
const HEALTH_LIMIT_MS = 6000
const EXIT_LIMIT_MS = 5000
const KEPT_OUTPUT_LINES = 30

/** Forgotten when it exits. */
let receiver: ChildProcess | undefined
/** Settles once the latest start has its process, or has given up. */
let launching: Promise<unknown> = Promise.resolve()
let lastOutput = ''
let lastError = ''

export async function startMobileSyncServer(): Promise<MobileSyncServerStatus> {
  refuseInDevIsolation('手机同步服务')
  const launch = launching.then(launchUnlessRunning)
  launching = launch.catch(() => {})
  const launched = await launch
  if (!launched) return getMobileSyncServerStatus()

  const { child, url } = launched
  if (!(await becomesHealthy(url))) {
    if (receiver === child) stopMobileSyncServer()
    throw new Error('手机同步服务启动后未通过健康检查', lastError ? { cause: lastError } : {})
  }
  // No cloud call would use a loopback address, and the cloud's own may stand there.
  if (!isLoopbackUrl(url)) await transact((db) => setSetting(db, 'mobile.sync.serverUrl', url))
  return getMobileSyncServerStatus()
}

/** Does not wait for the exit, nor for anything else: the program may be quitting. */
export function stopMobileSyncServer() {
  // One that has ignored a pause would ignore the same signal again.
  receiver?.kill(receiver.killed ? 'SIGKILL' : 'SIGTERM')
  receiver = undefined
}

/** Answers the function that resumes; a receiver that was not running is not started by it. */
export async function pauseMobileSyncServerForDatabaseWork(): Promise<() => Promise<unknown>> {
  await launching
  const child = receiver
  if (!child) return async () => {}
  const exit = new Promise<boolean>((resolve) => child.once('exit', () => resolve(true)))
  if (!child.kill()) throw new Error('无法停止手机接收服务，已取消同步')
  if (!(await Promise.race([exit, sleep(EXIT_LIMIT_MS, false, { ref: false })])))
    throw new Error('手机接收服务未停止，已取消同步以保护数据')
  return startMobileSyncServer
}

async function getMobileSyncServerStatus(): Promise<MobileSyncServerStatus> {
  return {
    ...(await readReceiverSettings()),
    running: isRunning(),
    pid: receiver?.pid,
    lastOutput,
    ...(lastError && { error: lastError }),
  }
}

async function launchUnlessRunning() {
  if (isRunning()) return undefined
  const { serverPath, nodePath, host, port, url, dbPath } = await readReceiverSettings()
  if (!existsSync(serverPath)) throw new Error(`手机同步服务文件不存在：${serverPath}`)
  const db = await getDatabase()
  const env = {
    ...process.env,
    HOST: host,
    PORT: String(port),
    INVOICE_SYNC_DB: dbPath,
    DESKTOP_SYNC_TOKEN: await readMobileSyncDesktopToken(db),
    DESKTOP_TENANT_ID: readMobileSetting(db, 'tenantId') || DEMO_TENANT_ID,
  }
  mkdirSync(path.dirname(dbPath), { recursive: true })
  stopMobileSyncServer()
  const child = spawn(nodePath, [serverPath], {
    cwd: path.dirname(serverPath),
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  remember(child)
  return { child, url }
}

function remember(child: ChildProcess) {
  receiver = child
  lastOutput = ''
  lastError = ''
  const forget = () => {
    if (receiver === child) receiver = undefined
  }
  for (const output of [child.stdout, child.stderr])
    output?.setEncoding('utf8').on('data', appendMobileSyncServerOutput)
  child.on('error', (error) => {
    lastError = error.message
    // One that has started and can't be signalled is still there.
    if (child.pid === undefined) forget()
  })
  child.on('exit', (code, signal) => {
    if (code !== 0 && !child.killed)
      lastError = `手机同步服务已退出：code=${code ?? '-'} signal=${signal ?? '-'}`
    forget()
  })
}

function isRunning(): boolean {
  return receiver !== undefined && !receiver.killed
}

async function becomesHealthy(url: string): Promise<boolean> {
  const deadline = performance.now() + HEALTH_LIMIT_MS
  while (!(await answersHealthy(url))) {
    if (performance.now() > deadline) return false
    await sleep(300)
  }
  return true
}

async function answersHealthy(url: string): Promise<boolean> {
  try {
    const response = await fetch(`${url}/health`, { signal: AbortSignal.timeout(1000) })
    await response.arrayBuffer()
    return response.ok
  } catch {
    return false
  }
}

function appendMobileSyncServerOutput(chunk: string) {
  const lines = `${lastOutput}\n${chunk.trim()}`.trim().split(/\r?\n/)
  lastOutput = lines.slice(-KEPT_OUTPUT_LINES).join('\n')
}

async function readReceiverSettings() {
  const db = await getDatabase()
  const host = readMobileSetting(db, 'host') || '127.0.0.1'
  const wantedPort = readWholeNumber(readMobileSetting(db, 'port')) ?? 0
  const port = wantedPort >= 1 && wantedPort <= 65535 ? wantedPort : 8787
  const { resources, working } = shell().folders
  const shipped = path.join(resources, SCRIPT)
  return {
    host,
    port,
    url: `http://${host.includes(':') ? `[${host}]` : host}:${port}`,
    dbPath: getDatabasePath(),
    serverPath: existsSync(shipped) ? shipped : path.join(working, SCRIPT),
    nodePath: readMobileSetting(db, 'nodePath') || 'node',
  }
}

/** Runs the sync by itself: soon after the start, then at the chosen interval. It decides no conflict. */

import { access } from 'node:fs/promises'
import {
  type AutoSyncResultEvent,
  type AutoSyncSettings,
  type AutoSyncSituation,
  decideAutoSync,
  normalizeAutoSyncSettings,
} from '../../shared/sync/auto-sync.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, transact } from '../app/database/index.ts'
import { writeLog } from '../app/log/index.ts'
import {
  countRunningOperations,
  isAnsweringRequests,
  listRunningOperationLabels,
} from '../app/requests/index.ts'
import { readJsonSetting, writeJsonSetting } from '../app/settings/index.ts'
import { mainWindow } from '../app/window/index.ts'
import { startSyncRun } from './run.ts'
import { readUnifiedSyncStatus } from './status.ts'

const AUTO_SYNC_SETTINGS_KEY = 'unified-sync.auto'
const FIRST_LOOK_MS = 10_000
const TICK_MS = 60_000
const MOST_WARNINGS = 5

type Reason = AutoSyncSituation['reason']

/** Absent: the next evaluation does not wait for the interval. */
let lastAttemptMs: number | undefined
/**
 * Availability as the previous evaluation found it. It starts as true, so that a folder missing at
 * the very first look can still be logged.
 */
let wasMediaAvailable = true
/** What the window was last told to see to; empty when nothing was left. */
let toldTrouble = ''

export function readAutoSyncSettings(db: Connection): AutoSyncSettings {
  return normalizeAutoSyncSettings(readJsonSetting(db, AUTO_SYNC_SETTINGS_KEY))
}

export function saveAutoSyncSettings(db: Connection, changes?: Partial<AutoSyncSettings>) {
  const current = readAutoSyncSettings(db)
  // A field left out of the changes keeps its stored value, while an explicit false for enabled
  // gets through the ?? operator. The merged result is normalised before it is stored, so the
  // returned settings may differ from what was asked for.
  const settings = normalizeAutoSyncSettings({
    enabled: changes?.enabled ?? current.enabled,
    intervalMinutes: changes?.intervalMinutes ?? current.intervalMinutes,
  })
  writeJsonSetting(db, AUTO_SYNC_SETTINGS_KEY, settings)
  return settings
}

export function startAutoSyncScheduler() {
  // Both timers are unref'd, so they do not keep the process alive. The interval begins inside the
  // timeout: the first tick comes 70 seconds after the call, 10 for the first look and 60 for the
  // interval.
  setTimeout(() => {
    void evaluateAutoSync('startup')
    setInterval(evaluateAutoSync, TICK_MS, 'tick').unref()
  }, FIRST_LOOK_MS).unref()
}

/** Never fails. The window hears of the same failure only once. */
async function evaluateAutoSync(reason: Reason) {
  try {
    if (await isTimeToRun(reason)) await runAndReport(reason)
  } catch (error) {
    const message = `自动同步失败：${messageOf(error)}`
    writeLog('warn', 'auto-sync', message)
    // The log already has the line, repeated or not; only the window is spared. A run without
    // trouble empties toldTrouble, so the same failure after it is told again.
    if (message === toldTrouble) return
    toldTrouble = message
    const counts = { receivedChanges: 0, sentChanges: 0, conflicts: 0, failedPackages: 0 }
    sendAutoSyncResult({ ok: false, ...counts, warnings: [], message })
  }
}

async function isTimeToRun(reason: Reason): Promise<boolean> {
  const { status, settings } = await transact((db) => ({
    status: readUnifiedSyncStatus(db),
    settings: readAutoSyncSettings(db),
  }))
  // Not waited for in place: a shared folder that is gone answers only after many seconds.
  const isMediaAvailable = await access(status.mediaPath ?? '').then(
    () => true,
    () => false,
  )
  const decision = decideAutoSync({
    ...status,
    settings,
    isMediaAvailable,
    wasMediaAvailable,
    isBusy: countRunningOperations() > 0 || isAnsweringRequests(),
    nowMs: now().getTime(),
    lastAttemptMs,
    reason,
  })
  if (decision === 'skip-busy') {
    // Forgetting the last attempt lets the next tick try again, where the interval would otherwise
    // have to pass first.
    lastAttemptMs = undefined
    const labels = listRunningOperationLabels().join('、') || '处理其他请求'
    writeLog('info', 'auto-sync', `正在${labels}，本轮自动同步跳过，稍后重试`)
  }
  // Logged when the folder goes away, not at every tick while it stays away.
  if (decision === 'skip-media' && wasMediaAvailable) {
    const folder = status.mediaPath ?? '未设置'
    writeLog('warn', 'auto-sync', `共享文件夹暂时不可用：${folder}，恢复后自动同步`)
  }
  // Updated last, because the decision and the log line above both need the state of the
  // evaluation before.
  wasMediaAvailable = isMediaAvailable
  return decision === 'run'
}

async function runAndReport(reason: Reason) {
  // Noted before the run starts, so that a run that fails counts as an attempt too.
  lastAttemptMs = now().getTime()
  const result = await startSyncRun('automatic')
  const { receivedChanges, sentChanges, failedPackages, warnings, message } = result
  const conflicts = result.status.openConflicts
  const done = reason === 'startup' ? '自动同步完成（启动）' : '自动同步完成（定时）'
  writeLog('info', 'auto-sync', `${done}：${message}`)
  const ok = !conflicts && !failedPackages
  const trouble = ok && !warnings.length ? '' : message
  // A run that received nothing stays silent, even if it sent changes. After trouble was told, one
  // run without trouble is still reported, so that the window learns that it is over.
  if (!trouble && !toldTrouble && !receivedChanges && !result.baselineChunksReceived) return
  toldTrouble = trouble
  sendAutoSyncResult({
    ok,
    receivedChanges,
    sentChanges,
    conflicts,
    failedPackages,
    warnings: warnings.slice(0, MOST_WARNINGS),
    message,
  })
}

function sendAutoSyncResult(result: AutoSyncResultEvent) {
  mainWindow()?.send('unified-sync:auto-result', result)
}

import { computed, shallowRef } from 'vue'
import type { ImportWatcherStatus } from '../../shared/import-folder/import-watcher.ts'
import type { WorkflowRunResult } from '../../shared/worksheets/workflows.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, showError, showToast } from '../kit/index.ts'
import { hasPermission } from '../state/index.ts'
import {
  type ImportNotice,
  importNotices,
  importToast,
  noticeKey,
  workflowNotice,
} from './notices.ts'

const POLL_MS = 5000
const KEPT_WORKFLOW_NOTICES = 20
const WORKFLOW_SHOWN_MS = 8000
const TOASTS_AT_ONCE = 5

export const importWatcher = shallowRef<ImportWatcherStatus>()
const workflowNotices = shallowRef<ImportNotice[]>([])

export const notices = computed(() => [
  ...workflowNotices.value,
  ...(importWatcher.value ? importNotices(importWatcher.value) : []),
])

/** Keys of the logs that were announced or lay there before; undefined until the first read. */
let seen: Set<string> | undefined
let lastAsked = 0
let lastShown = 0
let freshLook: Promise<void> | undefined
let unansweredReads = 0
let poll: ReturnType<typeof setInterval> | undefined

const importListeners: ((imported: readonly ImportNotice[]) => Promise<void>)[] = []

/** Listeners hear, one after the other, of the files that the import folder has newly taken in. */
export function onFilesImported(listener: (typeof importListeners)[number]): void {
  importListeners.push(listener)
}

/**
 * Without `isFresh` the answer comes at once, and may not know of the newest files yet. So such a
 * look joins a fresh one that is under way: its answer would take the place of the better one.
 */
export async function readImportWatcherStatus({ isFresh = false } = {}): Promise<void> {
  if (!isFresh && freshLook) return freshLook
  const look = lookIntoFolder(isFresh).finally(() => {
    if (freshLook === look) freshLook = undefined
  })
  if (isFresh) freshLook = look
  unansweredReads += 1
  try {
    await look
    if (importWatcher.value) await announceNewImportLogs(importNotices(importWatcher.value))
  } finally {
    unansweredReads -= 1
  }
}

/** An answer counts unless a later one is there already. */
async function lookIntoFolder(isFresh: boolean): Promise<void> {
  const number = ++lastAsked
  const status = await callInBackground(salaryApi.getImportWatcherStatus, isFresh)
  if (number < lastShown) return
  lastShown = number
  importWatcher.value = status
}

export function startWatcherPoll(): void {
  if (!hasPermission('payroll.edit')) return
  poll ??= setInterval(() => {
    // The next tick tries again, so a failure needs no message.
    if (!document.hidden && !unansweredReads) readImportWatcherStatus().catch(() => {})
  }, POLL_MS)
}

export function stopWatcherPoll(): void {
  clearInterval(poll)
  poll = undefined
}

export function forgetNotices(): void {
  lastShown = ++lastAsked
  freshLook = undefined
  workflowNotices.value = []
  importWatcher.value = undefined
}

export async function clearImportNotices(): Promise<void> {
  try {
    await freshLook?.catch(() => {})
    const status = await salaryApi.clearImportWatcherLogs()
    lastShown = ++lastAsked
    workflowNotices.value = []
    seen = new Set(importNotices(status).map(noticeKey))
    importWatcher.value = status
    showToast('success', '导入通知已清空')
  } catch (error) {
    showError(error, '清空导入通知失败')
  }
}

/** `isQuiet` is for a caller that tells the outcome in a toast of its own. */
export function recordWorkflowNotice(result: WorkflowRunResult, { isQuiet = false } = {}): void {
  const notice = workflowNotice(result, new Date().toISOString())
  if (!notice) return
  workflowNotices.value = [notice, ...workflowNotices.value].slice(0, KEPT_WORKFLOW_NOTICES)
  if (isQuiet) return
  const text = `${notice.fileName}：${notice.message.replaceAll('；', '；\n')}`
  showToast(result.ok ? 'warning' : 'error', text, WORKFLOW_SHOWN_MS, WORKFLOW_SHOWN_MS)
}

async function announceNewImportLogs(logs: readonly ImportNotice[]): Promise<void> {
  if (!seen) {
    seen = new Set(logs.map(noticeKey))
    return
  }
  const known = seen
  const news = logs.filter((log) => !known.has(noticeKey(log)))
  news.toReversed().forEach((log, position) => {
    known.add(noticeKey(log))
    const { kind, text, shownMs } = importToast(log)
    // Fifty may have come while the window was minimised: the later ones follow one by one.
    const waitMs = Math.max(0, position + 1 - TOASTS_AT_ONCE) * 500
    setTimeout(showToast, waitMs, kind, text, shownMs)
  })
  const imported = news.filter(({ ok }) => ok)
  if (imported.length) for (const listener of importListeners) await listener(imported)
}

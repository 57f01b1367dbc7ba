/** The entries of the panel 推送过程. Each also goes to the day's file. */

import { reactive, ref, shallowRef } from 'vue'
import { showToast } from '../../kit/index.ts'
import { pushLoggerAppend } from './logger.ts'
import type { PushLogLevel, PushPhase, PushProgress } from './surroundings.ts'

const MOST_ENTRIES = 200
const CONSOLE_METHODS = { info: 'log', ok: 'log', warn: 'warn', err: 'error' } as const

interface PushLogEntry {
  id: number
  /** The number of the queue's run, not of a payroll run. */
  runId: number
  ts: number
  level: PushLogLevel
  phase: PushPhase
  target?: string
  message: string
}

export type PushLog = ReturnType<typeof createPushLog>

export function createPushLog() {
  const entries = shallowRef<readonly PushLogEntry[]>([])
  const isExpanded = ref(false)
  const progress: PushProgress = { total: 0, done: 0, label: '' }
  let entryCount = 0

  function appendPushLogEntry(
    runId: number,
    level: PushLogLevel,
    phase: PushPhase,
    message: string,
    target?: string,
  ) {
    const entry = { id: ++entryCount, runId, ts: Date.now(), level, phase, target, message }
    entries.value = [...entries.value, entry].slice(-MOST_ENTRIES)
    if (level === 'err' || level === 'warn' || phase === '准备') isExpanded.value = true
    console[CONSOLE_METHODS[level]](`[push#${runId}]${tagsOf(entry)}`, message)
    pushLoggerAppend(`#${runId} ${textOf(entry)}`)
  }

  async function copyPushLogToClipboard() {
    const lines = entries.value.map((entry) => `#${entry.runId} ${timeOf(entry)} ${textOf(entry)}`)
    try {
      await navigator.clipboard.writeText(lines.join('\n'))
      showToast('success', '推送调试信息已复制到剪贴板')
    } catch (error) {
      console.warn('复制推送日志失败', error)
      showToast('warning', '复制失败，请手动选择面板内容复制')
    }
  }

  function clear() {
    entries.value = []
  }

  function toggle() {
    isExpanded.value = !isExpanded.value
  }

  return reactive({
    entries,
    isExpanded,
    progress,
    appendPushLogEntry,
    copyPushLogToClipboard,
    clear,
    toggle,
  })
}

export function timeOf({ ts }: PushLogEntry): string {
  return new Date(ts).toLocaleTimeString('zh-CN', { hourCycle: 'h23' })
}

function tagsOf({ phase, target }: PushLogEntry): string {
  return target ? `[${phase}][${target}]` : `[${phase}]`
}

function textOf(entry: PushLogEntry): string {
  return `${tagsOf(entry)} ${entry.level.toUpperCase()} ${entry.message}`
}

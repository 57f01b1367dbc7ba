/** What the portal page does about the console lines and pop-ups of its views. */

import { watch } from 'vue'
import type { WebviewOpenTabEvent } from '../../shared/portal/views.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground } from '../kit/index.ts'
import { hasPermission } from '../state/index.ts'
import { createConsoleRelay, type PushLogLine, pushLogLineOf } from './console-relay.ts'
import { pushQueueRunning } from './push-queue.ts'
import { openPortalTab, tabs, views } from './tabs.ts'

const QUIET_AFTER_PUSH_MS = 8000

let writePushLog: (line: PushLogLine) => void = () => {}
let quietUntil = 0

watch(pushQueueRunning, () => {
  quietUntil = Date.now() + QUIET_AFTER_PUSH_MS
})

/** The queue runner knows the number of the run that a line belongs to. */
export function registerPushLogWriter(writer: typeof writePushLog) {
  writePushLog = writer
}

let lastAppend = Promise.resolve()
const relayToDailyLog = createConsoleRelay((line) => {
  if (!hasPermission('core.write')) return
  // One after the other: during a sync each would go on asking by itself.
  lastAppend = lastAppend
    .then(() => callInBackground(salaryApi.appendAppLog, 'webview', line))
    .catch(() => {})
})

export function handlePortalConsoleMessage(text: string, level: number) {
  relayToDailyLog(text, level)
  const line = pushQueueRunning.value && pushLogLineOf(text)
  if (line) writePushLog(line)
}

/** A pop-up becomes a tab with the login of the tab it came from. */
export function handleWindowRequest({ sourceWebContentsId, url }: WebviewOpenTabEvent) {
  if (!url || url === 'about:blank') return
  if (pushQueueRunning.value || Date.now() < quietUntil) {
    const message = `已拦截推送中弹出的新窗口（避免开一堆标签）：${url.slice(0, 100)}`
    return writePushLog({ phase: '准备', level: 'info', message })
  }
  const source = tabs.value.find(({ id }) => views.get(id)?.webContentsId === sourceWebContentsId)
  openPortalTab(url, { partition: source?.partition })
}

import { hideSecrets } from '../../../../shared/masking.ts'
import { globalsOf } from '../common/tool.ts'
import { watchActions } from './actions.ts'
import { type PageBuffer, pageBuffer, record } from './buffer.ts'
import { watchRequests } from './requests.ts'

export type RecorderOrder = { action: 'install'; sessionId: string } | { action: 'drain' | 'stop' }

export default function obeyRecorderOrder(order: RecorderOrder) {
  if (order.action === 'install') return installRecorder(order.sessionId)
  return order.action === 'drain' ? drainRecorder() : stopRecorder()
}

/** A frame keeps its hooks for life; a later recording only begins its buffer anew. */
function installRecorder(sessionId: string) {
  const globals = globalsOf(window)
  const kept = pageBuffer()
  const buffer: PageBuffer =
    kept && (!sessionId || sessionId === kept.sessionId)
      ? kept
      : { events: [], startedAt: Date.now(), lastNavigationUrl: '', sessionId }
  const alreadyInstalled = Boolean(globals.__exportRecorderInstalled)
  Object.assign(globals, { __exportRecorder: buffer, __exportRecorderInstalled: true })
  if (!alreadyInstalled) {
    watchRequests()
    watchActions()
    for (const source of ['hashchange', 'popstate'])
      addEventListener(source, () => recordNavigation(source))
  }
  if (buffer.lastNavigationUrl !== location.href) recordNavigation()
  return { ok: true, alreadyInstalled, frameUrl: location.href }
}

function drainRecorder() {
  return { frameUrl: location.href, events: pageBuffer()?.events.splice(0) ?? [] }
}

function stopRecorder() {
  drainRecorder()
  return { ok: true }
}

function recordNavigation(source?: string) {
  Object.assign(pageBuffer() ?? {}, { lastNavigationUrl: location.href })
  record('navigation', {
    url: hideSecrets(location.href),
    title: hideSecrets(document.title),
    source,
  })
}

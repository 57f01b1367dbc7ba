import { hideSecrets } from '../../../../shared/masking.ts'
import { globalsOf } from '../common/tool.ts'

const MOST_EVENTS = 8000

/** What a frame has recorded since the portal page last collected. */
export interface PageBuffer {
  events: { t: number; kind: string; frameUrl: string }[]
  startedAt: number
  lastNavigationUrl: string
  sessionId: string
}

export function pageBuffer(): PageBuffer | undefined {
  return globalsOf(window).__exportRecorder as PageBuffer | undefined
}

/** Does nothing in a frame that was never recorded. */
export function record(kind: string, fields: object) {
  const buffer = pageBuffer()
  if (!buffer) return
  const frameUrl = hideSecrets(location.href)
  buffer.events.push({ t: Date.now() - buffer.startedAt, frameUrl, kind, ...fields })
  if (buffer.events.length > MOST_EVENTS) buffer.events = buffer.events.slice(-MOST_EVENTS / 2)
}

/** The core's half of a recording: the views' input and navigations, and their network traffic. */

import { hideSecrets } from '../../shared/masking.ts'
import { isPortalPartition } from '../../shared/portal/partitions.ts'
import type {
  RecordedEvent,
  RecordedEvents,
  RecordingRequest,
  RecordingStarted,
  RecordingStartRequest,
} from '../../shared/portal/recording.ts'
import type { ViewInput } from '../../shared/portal/views.ts'
import { messageOf, withoutReservedSigns } from '../../shared/text.ts'
import type { EmbeddedView, PartitionTraffic, ViewActivity } from '../../shell/views/types.ts'
import { appInstance } from '../app/instance/index.ts'
import { execInAllFrames } from './frames.ts'
import { findWebview, onWebviewOpened } from './views.ts'

const MOST_EVENTS = 12_000
const LONGEST_BODY = 4000
const RECORDED_REQUEST_TYPES = ['xhr', 'mainFrame', 'subFrame', 'ping']
const NEW_DOCUMENT_KINDS = ['ready', 'navigation-in-page', 'frame-navigation', 'frame-load']
const MOUSE_TYPES = {
  mousePressed: 'mouseDown',
  mouseReleased: 'mouseUp',
  mouseMoved: 'mouseMove',
  mouseWheel: 'mouseWheel',
}
const MODIFIERS = ['alt', 'control', 'meta', 'shift']

interface PortalRecordingSession {
  startedAt: number
  events: RecordedEvent[]
  installCode: string
  /** The functions that remove its listeners. */
  views: Map<number, () => void>
  partitions: Map<string, () => void>
  stopAwaitingViews(): void
}

const portalRecordingSessions = new Map<string, PortalRecordingSession>()

/** Asked again and again during a recording; it then only adds the views that are new. */
export function startPortalRecording(request: RecordingStartRequest): RecordingStarted {
  try {
    const key = recordingKey(request)
    const recording = portalRecordingSessions.get(key) ?? createRecording()
    portalRecordingSessions.set(key, recording)
    if (typeof request.installCode === 'string')
      recording.installCode = request.installCode || recording.installCode
    const attached = (request.webContentsIds ?? []).filter((id) => attachView(recording, id)).length
    return { ok: true, attached, tracked: recording.views.size }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

export function drainRecordingEvents(request: RecordingRequest): RecordedEvents {
  return {
    ok: true,
    events: portalRecordingSessions.get(recordingKey(request))?.events.splice(0) ?? [],
  }
}

export function detachPortalRecording(request: RecordingRequest): RecordedEvents {
  const remaining = drainRecordingEvents(request)
  const recording = portalRecordingSessions.get(recordingKey(request))
  portalRecordingSessions.delete(recordingKey(request))
  if (!recording) return remaining
  recording.stopAwaitingViews()
  for (const remove of [...recording.views.values(), ...recording.partitions.values()]) remove()
  return remaining
}

export function recordingKey({ sessionId }: RecordingRequest): string {
  return sanitizeRecordingName(sessionId || '一体化录制')
}

export function sanitizeRecordingName(text: string): string {
  return withoutReservedSigns(text).replace(/\s+/g, '_').slice(0, 80) || 'recording'
}

/** Never an outside site's: the program fills in their logins. */
export function recordableView(id: number): EmbeddedView | undefined {
  const view = findWebview(id)
  return view && isPortalPartition(view.partition, appInstance().portalPartitionPrefix)
    ? view
    : undefined
}

function createRecording(): PortalRecordingSession {
  const recording: PortalRecordingSession = {
    startedAt: Date.now(),
    events: [],
    installCode: '',
    views: new Map(),
    partitions: new Map(),
    stopAwaitingViews: onWebviewOpened((id) => attachView(recording, id)),
  }
  return recording
}

function attachView(recording: PortalRecordingSession, webContentsId: number): boolean {
  const view = recordableView(webContentsId)
  if (!view) return false
  if (!recording.partitions.has(view.partition))
    recording.partitions.set(
      view.partition,
      view.watchTraffic((traffic) => appendTraffic(recording, traffic)),
    )
  if (recording.views.has(webContentsId)) return false

  const append = (kind: string, fields?: object) =>
    appendRecordingEvent(recording, `native-${kind}`, {
      webContentsId,
      url: view.address,
      title: view.title,
      ...fields,
    })

  function follow(activity: ViewActivity) {
    if (activity.kind === 'input') {
      if (activity.input.kind === 'key')
        append('before-input', summarizeRecordedInputEvent(activity.input))
      return append('input', summarizeRecordedInputEvent(activity.input))
    }
    const { kind, ...fields } = activity
    if (kind !== 'ready') append(kind, fields)
    if (NEW_DOCUMENT_KINDS.includes(kind) && recording.installCode)
      void execInAllFrames({ webContentsId, code: recording.installCode })
    if (kind === 'destroyed') recording.views.delete(webContentsId)
  }

  recording.views.set(webContentsId, view.watch(follow))
  append('attached')
  return true
}

/** Never what was typed: a key's code tells as much as the key. */
function summarizeRecordedInputEvent(input: ViewInput) {
  if (input.kind !== 'mouse' && input.kind !== 'key')
    return { type: 'char', key: '<char>', code: '<char>' }
  const modifiers = MODIFIERS.filter((_, bit) => input.modifiers & (1 << bit))
  if (input.kind === 'mouse')
    return {
      type: MOUSE_TYPES[input.type],
      button: input.button,
      x: input.x,
      y: input.y,
      modifiers,
    }
  const writes = [...input.key].length === 1 || /^(Key|Digit)/.test(input.code)
  return {
    type: input.type,
    key: writes ? '<char>' : input.key,
    code: writes ? '<char>' : input.code,
    modifiers,
  }
}

function appendTraffic(
  recording: PortalRecordingSession,
  { kind, body, ...fields }: PartitionTraffic,
) {
  if (!RECORDED_REQUEST_TYPES.includes(fields.resourceType)) return
  // Cut in two steps: a secret at the very end is hidden whole, and a huge upload costs no time.
  const reqBody = body && hideSecrets(body.slice(0, 2 * LONGEST_BODY)).slice(0, LONGEST_BODY)
  appendRecordingEvent(recording, `net-${kind}`, {
    webContentsId: -1,
    ...fields,
    ...(kind === 'request' && { reqBody }),
  })
}

function appendRecordingEvent(recording: PortalRecordingSession, kind: string, fields: object) {
  const event: RecordedEvent = { t: Date.now() - recording.startedAt, kind, ...fields }
  for (const field of ['url', 'navigationUrl', 'title'])
    if (typeof event[field] === 'string') event[field] = hideSecrets(event[field])
  recording.events.push(event)
  if (recording.events.length > MOST_EVENTS)
    recording.events = recording.events.slice(-MOST_EVENTS / 2)
}

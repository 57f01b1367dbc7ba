/** A recording of work in the portal, for whoever writes a new script. */

export interface RecordedEvent {
  /** Milliseconds since its recorder began; the core and each frame have a clock of their own. */
  t: number
  kind: string
  [field: string]: unknown
}

export interface RecordingRequest {
  sessionId?: string
}

export interface RecordingStartRequest extends RecordingRequest {
  webContentsIds: number[]
  /** The page recorder, which the core puts into every frame that loads. */
  installCode?: string
}

export interface ScreenshotOptions extends RecordingRequest {
  sequence?: number
  kind?: string
}

export type RecorderAnswer<Fields> =
  ({ ok: true } & Fields) | { ok: false; reason: string; canceled?: true }
export type RecordingStarted = RecorderAnswer<{ attached: number; tracked: number }>
export type RecordedEvents = { ok: true; events: RecordedEvent[] }
export type ScreenshotTaken = RecorderAnswer<{ path: string; fileName: string; folder: string }>
export type RecordingSaved = RecorderAnswer<{ path: string }>

const PAGE_KINDS = [
  'click',
  'pointerdown',
  'pointerup',
  'input',
  'change',
  'focusin',
  'combo-select',
  'xhr',
  'fetch',
  'navigation',
]
const LONGEST_GAP_MS = 4000

/** Holds what the pages saw against the input that the views were really given. */
export function assessRecordingCompleteness(events: readonly RecordedEvent[]) {
  const ofKind = (...kinds: string[]) => events.filter(({ kind }) => kinds.includes(kind))
  const mouse = ofKind('native-input').filter(({ type }) => String(type).startsWith('mouse'))
  const [mouseAt, networkAt, pageAt] = [
    mouse,
    ofKind('net-request', 'net-response'),
    ofKind(...PAGE_KINDS),
  ].map((list) => list.reduce((last, { t }) => Math.max(last, t), -Infinity))
  const nativeClicks = mouse.filter(({ type }) => type === 'mouseDown').length
  const domClicks = Math.max(ofKind('pointerdown').length, ofKind('click').length)
  const missedClicks = Math.max(nativeClicks - domClicks, 0)
  const netRequests = ofKind('net-request').length
  const networkCovered = netRequests > 0 && mouseAt - networkAt <= LONGEST_GAP_MS

  const warnings: string[] = []
  const notes: string[] = []
  const remark = (note: string, warning: string) =>
    networkCovered ? notes.push(note) : warnings.push(warning)
  if (missedClicks >= 2)
    remark(
      `约 ${missedClicks} 次点击没落到页面元素上（原始 ${nativeClicks} / 页面 ${domClicks}），但对应业务请求已被网络层捕获（${netRequests} 条）`,
      `约 ${missedClicks} 次点击没有捕获到页面元素（原始点击 ${nativeClicks}，页面点击 ${domClicks}），可能含切换账套等关键操作，建议重录`,
    )
  const gapMs = mouseAt - pageAt
  const seconds = Math.round(gapMs / 1000)
  if (Number.isFinite(gapMs) && gapMs > LONGEST_GAP_MS)
    remark(
      `页面层(DOM 选择器)在结尾约 ${seconds} 秒处停止，但网络层完整覆盖到结尾，可回放，仅结尾缺少页面元素上下文`,
      `页面采集在最后一次操作前约 ${seconds} 秒就停止了，结尾操作可能没录到，建议重录`,
    )
  return {
    ok: !warnings.length,
    nativeClicks,
    domClicks,
    missedClicks,
    netRequests,
    networkCovered,
    warnings,
    notes,
  }
}

/*
 * Gathers one recording of the portal views from two sources, the recorder script in the frames
 * and the core's own capture, and takes screenshots beside them. The caller starts, ticks and
 * stops it with the ids of the current views, and each tick with views installs the recorder again
 * before it collects. Requests pass through ask, which turns a failure or a late answer into a
 * result with ok false, so one view cannot end the work on the others. Events are kept in the
 * order in which they are collected, which need not be the order of their times.
 */
import { localTimestamp } from '../../../shared/dates.ts'
import type { RecordedEvent } from '../../../shared/portal/recording.ts'
import { messageOf } from '../../../shared/text.ts'
import { salaryApi } from '../../bridge.ts'
import { callInBackground } from '../../kit/index.ts'
import { buildScript } from '../script-text.ts'
import { withTimeout } from '../scripts/common/waiting.ts'
import type obey from '../scripts/recorder/main.ts'
import bundle from '../scripts/recorder/main.ts?script'

const CORE_LIMIT_MS = 3000
const FRAMES_LIMIT_MS = 5000
const SCREENSHOT_LIMIT_MS = 3500
/**
 * Counted for each view. The pictures of one view are taken one after another, so a view can hold
 * up a tick by about 3 × 3.5 = 10.5 seconds.
 */
const MOST_SCREENSHOTS_A_TICK = 3

interface Screenshot {
  kind: string
  path: string
  fileName: string
  capturedAt: string
}

/** One recording, collected from the core and from the frames of the views that it is given. */
export class Recording {
  readonly startedAt = new Date()
  /**
   * Reads startedAt, so it must stay below that field: initializers run from top to bottom. It
   * names the session for the core, the frames and the screenshots alike.
   */
  readonly id = `一体化录制-${localTimestamp(this.startedAt, '-')}`
  readonly events: RecordedEvent[] = []
  readonly recorder = { targetWebviews: 0, installedFrames: 0, nativeTrackedWebviews: 0 }
  readonly screenshots: {
    count: number
    folder?: string
    initial?: Screenshot
    final?: Screenshot
    failures: { sequence: number; kind: string; reason: string }[]
  } = { count: 0, failures: [] }
  /**
   * Counts attempts, not pictures, so a failed one leaves a gap that its entry in failures
   * explains.
   */
  #sequence = 0

  /** Throws when no frame takes the recorder. */
  async start(viewIds: number[]) {
    const reason = await this.#install(viewIds)
    // One frame in one view is enough to go on; the reason of another view that refused is then
    // dropped.
    if (!this.recorder.installedFrames) {
      // #install has already asked the core to record, and that must end before the caller gets
      // the error.
      await this.stopInCore()
      throw new Error(`录制安装失败：${reason ?? '没有成功注入到门户页面，请等页面加载完成后再试'}`)
    }
    this.screenshots.initial = (await this.#photograph(viewIds[0], 'start')).screenshot
  }

  async tick(viewIds: number[]) {
    if (!viewIds.length) return
    // Reaches the frames that were loaded since the last tick, under the same session id.
    await this.#install(viewIds)
    // Views are handled side by side, but within a view the drain comes first, because its events
    // decide what is photographed.
    await Promise.all(
      viewIds.map(async (id) => this.#illustrate(id, await this.#collectFrames(id))),
    )
    await this.#collectCore(salaryApi.drainPortalNativeRecording)
  }

  /**
   * Drains and photographs the views before telling their recorders to stop, and stops the core
   * last. Without views, only the core is stopped. Events from this last drain get no screenshots
   * of their own.
   */
  async stop(viewIds: number[]) {
    await Promise.all(viewIds.map((id) => this.#collectFrames(id)))
    if (viewIds.length)
      this.screenshots.final = (await this.#photograph(viewIds[0], 'stop')).screenshot
    await runInFrames(
      viewIds,
      buildScript<typeof obey>(bundle, { action: 'stop' }),
      'frame 录制停止超时',
    )
    await this.stopInCore()
  }

  stopInCore() {
    // A stop is answered with events just as a drain is, so what the core still held is kept.
    return this.#collectCore(salaryApi.stopPortalNativeRecording)
  }

  /** Answers the first reason why a view did not take it. */
  async #install(viewIds: number[]) {
    const code = buildInstallRecorderScript(this.id)
    const started = await ask(
      () => salaryApi.startPortalNativeRecording(this.id, viewIds, code),
      CORE_LIMIT_MS,
      '原始录制启动超时',
    )
    const results = await runInFrames(viewIds, code, 'frame 脚本安装超时')
    const frameCount = results.reduce((sum, result) => sum + (result.ok ? result.count : 0), 0)
    this.recorder.targetWebviews = viewIds.length
    // A count of zero leaves the former one standing, so a tick that meets a loading page does not
    // erase what was installed before.
    if (frameCount) this.recorder.installedFrames = frameCount
    if (started.ok && started.tracked) this.recorder.nativeTrackedWebviews = started.tracked
    return results.find(({ reason }) => reason)?.reason
  }

  async #collectFrames(viewId: number): Promise<RecordedEvent[]> {
    const code = buildScript<typeof obey>(bundle, { action: 'drain' })
    const drained = await ask(
      () => salaryApi.drainAllPortalFrames(viewId, code),
      FRAMES_LIMIT_MS,
      'frame 事件捞取超时',
    )
    const frames = (drained.ok && drained.results) || []
    const events = frames.flatMap(
      ({ value }) => (value as { events?: RecordedEvent[] })?.events ?? [],
    )
    // The same objects go into the recording and back to the caller. #illustrate relies on this:
    // what it writes onto them afterwards shows up in the recording, which a copy would prevent.
    for (const event of events) this.events.push(event)
    return events
  }

  async #collectCore(request: typeof salaryApi.drainPortalNativeRecording) {
    const drained = await ask(() => request(this.id), CORE_LIMIT_MS, '原始录制没有回答')
    for (const event of drained.ok ? drained.events : [])
      this.events.push({ ...event, frameUrl: event.url })
  }

  async #illustrate(viewId: number, events: RecordedEvent[]) {
    const steps = events.filter(({ kind }) => kind === 'click' || kind === 'navigation')
    // With five clicks in one tick, the first three get the screenshot fields and the other two
    // stay without them.
    for (const event of steps.slice(0, MOST_SCREENSHOTS_A_TICK)) {
      const { screenshot, reason } = await this.#photograph(viewId, event.kind)
      Object.assign(event, {
        screenshotPath: screenshot?.path,
        screenshotFileName: screenshot?.fileName,
        screenshotCapturedAt: screenshot?.capturedAt,
        screenshotError: reason,
      })
    }
  }

  async #photograph(
    viewId: number,
    kind: string,
  ): Promise<{ screenshot?: Screenshot; reason?: string }> {
    // The number is taken before the first await, so views photographed side by side never share
    // one. The first is 1.
    const options = { sessionId: this.id, sequence: ++this.#sequence, kind }
    const taken = await ask(
      () => salaryApi.capturePortalRecordingScreenshot(viewId, options),
      SCREENSHOT_LIMIT_MS,
      '截图超时',
    )
    if (!taken.ok) {
      const reason = taken.reason || '未知错误'
      this.screenshots.failures.push({ sequence: options.sequence, kind, reason })
      return { reason }
    }
    this.screenshots.count += 1
    this.screenshots.folder = taken.folder
    return {
      screenshot: {
        kind,
        path: taken.path,
        fileName: taken.fileName,
        capturedAt: new Date().toISOString(),
      },
    }
  }
}

function buildInstallRecorderScript(sessionId: string) {
  return buildScript<typeof obey>(bundle, { action: 'install', sessionId })
}

/**
 * Answers in the order of viewIds. Since ask turns failures into results, one view cannot make the
 * whole Promise.all reject.
 */
function runInFrames(viewIds: number[], code: string, lateReason: string) {
  return Promise.all(
    viewIds.map((id) =>
      ask(() => salaryApi.execInAllPortalFrames(id, code), FRAMES_LIMIT_MS, lateReason),
    ),
  )
}

/** A view that hangs or fails must not hold up the others. */
function ask<Answer>(request: () => Promise<Answer>, limitMs: number, lateReason: string) {
  return withTimeout(callInBackground(request), limitMs, lateReason).catch((error) => ({
    ok: false as const,
    reason: messageOf(error),
  }))
}

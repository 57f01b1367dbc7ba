import type { PortalFrameExecResult } from '../../shared/portal/frames.ts'

const LONGEST_BURST_MS = 2000
const RETRY_DELAYS_MS = [500, 1200, 2000]
const SAFETY_PASS_DELAY_MS = 1800
const RERUN_DELAY_MS = 500

export interface PortalPageScript {
  name: string
  code: string
  /** For a huge script: a small one that does as well where it is installed, and fails elsewhere. */
  refresh?: string
}

/** The tab that an installer serves. */
export interface InstallTarget {
  /** Whether the tab, as it is now, may have the scripts. */
  canInstall(): boolean
  buildScripts(): Promise<PortalPageScript[]>
  runInAllFrames(code: string): Promise<PortalFrameExecResult>
  runInTopFrame(code: string): Promise<unknown>
}

/**
 * Keeps the tools in one tab, whose frames load and reload all the time. A burst of loads gives one
 * installation, a failed one up to three retries, and the first clean one a safety pass.
 */
export class ScriptInstaller {
  readonly #target: InstallTarget
  /** Built once for a burst and all that follows from it. */
  #scripts?: Promise<PortalPageScript[]>
  #retryAttempt = 0
  #isSafetyPassPending = false
  #isRunning = false
  #needsRerun = false
  #isStopped = false
  #timer?: ReturnType<typeof setTimeout>
  #firstQueuedAt?: number

  constructor(target: InstallTarget) {
    this.#target = target
  }

  /** Something has loaded. */
  request(delayMs = 600) {
    this.#isStopped = false
    this.#retryAttempt = 0
    this.#isSafetyPassPending = true
    this.#scripts = undefined
    this.#schedule(delayMs)
  }

  /** Until the next request. */
  stop() {
    this.#isStopped = true
    clearTimeout(this.#timer)
    this.#firstQueuedAt = undefined
  }

  #schedule(delayMs: number) {
    if (this.#isStopped) return
    this.#firstQueuedAt ??= Date.now()
    const leftMs = this.#firstQueuedAt + LONGEST_BURST_MS - Date.now()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#run(), Math.max(0, Math.min(delayMs, leftMs)))
  }

  async #run() {
    this.#firstQueuedAt = undefined
    this.#needsRerun = this.#isRunning
    if (this.#isRunning) return
    this.#isRunning = true
    const isClean = await this.#installAll().catch((error) => {
      console.warn('一体化页面脚本安装异常，将延迟重试', error)
      this.#scripts = undefined
      return false
    })
    this.#isRunning = false
    this.#followUp(isClean)
  }

  #followUp(isClean: boolean) {
    if (this.#needsRerun) this.#schedule(RERUN_DELAY_MS)
    else if (!isClean && this.#retryAttempt < RETRY_DELAYS_MS.length)
      this.#schedule(RETRY_DELAYS_MS[this.#retryAttempt++])
    else {
      if (isClean && this.#isSafetyPassPending) this.#schedule(SAFETY_PASS_DELAY_MS)
      this.#isSafetyPassPending = false
    }
  }

  /** False when a retry is needed. */
  async #installAll(): Promise<boolean> {
    const target = this.#target
    if (!target.canInstall()) return true
    this.#scripts ??= target.buildScripts()
    let isClean = true
    for (const script of await this.#scripts) {
      const { count, mainFrameOk } = await installInAllFrames(target, script)
      if (mainFrameOk) continue
      if (!target.canInstall()) return true
      const isInTopFrame = await installInTopFrame(target, script)
      if (!isInTopFrame && !count) isClean = false
    }
    return isClean
  }
}

export async function installInAllFrames(
  target: Pick<InstallTarget, 'runInAllFrames'>,
  { name, code, refresh }: PortalPageScript,
) {
  try {
    const refreshed = refresh ? await target.runInAllFrames(refresh) : undefined
    if (refreshed?.mainFrameOk && !refreshed.failedCount) return refreshed
    const result = await target.runInAllFrames(code)
    const { count, totalCount, failedCount, mainFrameOk, reason = '顶层执行失败' } = result
    if (failedCount)
      console.warn(`${name}仅注入成功 ${count}/${totalCount} 个 frame，交给 safety pass 补装`)
    if (!mainFrameOk) console.warn(`${name}顶层 frame 未注入，执行顶层兜底：`, reason)
    return result
  } catch (error) {
    console.warn(`${name}跨 frame 注入异常，回退到顶层注入`, error)
    return { count: 0, mainFrameOk: false }
  }
}

async function installInTopFrame(target: InstallTarget, { name, code }: PortalPageScript) {
  try {
    await target.runInTopFrame(code)
    return true
  } catch (error) {
    console.warn(`${name}顶层注入失败`, error)
    return false
  }
}

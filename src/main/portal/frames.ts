import type {
  PortalFrameDrainResult,
  PortalFrameExecRequest,
  PortalFrameExecResult,
} from '../../shared/portal/frames.ts'
import { messageOf } from '../../shared/text.ts'
import type { ViewFrame } from '../../shell/views/types.ts'
import { isPortalUrl } from '../app/sites/index.ts'
import { portalWebview } from './views.ts'

const WITHOUT_ADDRESS = ['', 'about:blank', 'about:srcdoc']

export async function execInAllFrames({
  webContentsId,
  code,
}: PortalFrameExecRequest): Promise<PortalFrameExecResult> {
  try {
    return await executeScriptInAllowedFrames(await portalWebview(webContentsId).frames(), code)
  } catch (error) {
    const reason = messageOf(error)
    return { ok: false, count: 0, totalCount: 0, failedCount: 0, mainFrameOk: false, reason }
  }
}

export async function drainAllFrames({
  webContentsId,
  code,
}: PortalFrameExecRequest): Promise<PortalFrameDrainResult> {
  try {
    const frames = allowedPortalFrames(await portalWebview(webContentsId).frames())
    const results: PortalFrameDrainResult['results'] = []
    await Promise.all(
      frames.map(async ({ address, run }) => {
        const value = await run(code).catch((error) => ({ __error: messageOf(error) }))
        results.push({ frameUrl: address, value })
      }),
    )
    return { ok: true, results }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

async function executeScriptInAllowedFrames(
  frames: readonly ViewFrame[],
  code: string,
): Promise<PortalFrameExecResult> {
  const allowed = allowedPortalFrames(frames)
  const outcomes = await Promise.allSettled(allowed.map((frame) => frame.run(code)))
  const reached = allowed.filter((_, index) => outcomes[index].status === 'fulfilled')
  const skippedCount = frames.length - allowed.length
  return {
    ok: reached.length > 0,
    count: reached.length,
    totalCount: allowed.length,
    failedCount: allowed.length - reached.length,
    mainFrameOk: reached.some((frame) => !frame.parent),
    ...(skippedCount > 0 && { skippedCount }),
    ...(!reached.length && { reason: whyNoneRan(allowed.length, skippedCount) }),
  }
}

function whyNoneRan(allowedCount: number, skippedCount: number): string {
  if (allowedCount) return '所有 frame 注入均失败'
  return skippedCount
    ? '当前页面的 frame 均不属于允许的一体化门户，已拒绝执行脚本'
    : '未发现可注入的 frame'
}

function allowedPortalFrames(frames: readonly ViewFrame[]): ViewFrame[] {
  return frames.filter(belongsToPortal)
}

/** A blank or inline frame belongs to the site around it, which can read all that it is given. */
function belongsToPortal({ address, parent }: ViewFrame): boolean {
  if (!WITHOUT_ADDRESS.includes(address.trim())) return isPortalUrl(address)
  return parent !== undefined && belongsToPortal(parent)
}

import type { CDPSession, Frame, Page } from 'playwright-core'
import type { ViewHint } from '../../shared/portal/views.ts'
import { watchPage } from './page-watcher.ts'
import type { ViewFrame } from './types.ts'

/** The watcher's own world: the site's scripts see neither it nor its way to the shell. */
const WATCHER_WORLD = 'view-watcher'

interface FrameTree {
  frame: { id: string; parentId?: string; url: string; urlFragment?: string }
  childFrames?: FrameTree[]
}

/** The frames that one of the browser's processes draws. */
interface FrameGroup {
  session: CDPSession
  /** Where the site's own scripts run, by frame id. */
  contextIds: Map<string, number>
}

/**
 * Reaches a page's frames through the browser's protocol: the driver's own `evaluate` would count
 * as a user's gesture. A frame of another site lives in another process, with a session of its own.
 */
export async function reachFrames(
  page: Page,
  session: CDPSession,
  userAgent: string,
  onHint: (hint: ViewHint) => void,
) {
  const foreignGroups = new Map<Frame, Promise<FrameGroup | undefined>>()
  let chooser: { session: CDPSession; contextId: number } | undefined

  async function enter(session: CDPSession): Promise<FrameGroup> {
    const contextIds = new Map<string, number>()
    session.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      if (auxData?.isDefault) contextIds.set(auxData.frameId, id)
    })
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      const hint: ViewHint = JSON.parse(payload)
      if (hint.kind === 'list' || hint.kind === 'picker')
        chooser = { session, contextId: executionContextId }
      onHint(hint)
    })
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Emulation.setUserAgentOverride', { userAgent, acceptLanguage: 'zh-CN,zh' }),
      session.send('Runtime.addBinding', {
        name: 'tellShell',
        executionContextName: WATCHER_WORLD,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${watchPage})()`,
        worldName: WATCHER_WORLD,
        runImmediately: true,
      }),
    ])
    return { session, contextIds }
  }

  async function enterForeign(frame: Frame) {
    // Refused for a frame that shares the process of its parent.
    const own = await page.context().newCDPSession(frame)
    own.on('close', () => foreignGroups.delete(frame))
    return enter(own)
  }

  const top = await enter(session)
  page.on('framenavigated', (frame) => {
    if (frame === page.mainFrame()) return
    const known = foreignGroups.get(frame) ?? Promise.resolve(undefined)
    foreignGroups.set(
      frame,
      known.then((group) => group ?? enterForeign(frame)).catch(() => undefined),
    )
  })
  page.on('framedetached', (frame) => foreignGroups.delete(frame))

  return {
    async list(): Promise<ViewFrame[]> {
      const groups = [top, ...(await Promise.all(foreignGroups.values()))]
      const found = await Promise.all(groups.map((group) => (group ? framesOf(group) : [])))
      const frames = new Map<string, ViewFrame>()
      for (const { id, parentId, address, run } of found.flat())
        frames.set(id, {
          address,
          run,
          get parent() {
            return parentId ? (frames.get(parentId) ?? UNKNOWN_FRAME) : undefined
          },
        })
      return [...frames.values()]
    },
    async choose(value: string) {
      if (!chooser) return
      await runScript(chooser.session, `choose(${JSON.stringify(value)})`, chooser.contextId)
    },
  }
}

const pageIsGone = () => new Error('页面已经跳转或关闭，脚本没有执行完')

/** Stands for a parent that went away while the frames were listed; it belongs to no site. */
const UNKNOWN_FRAME: ViewFrame = { address: 'unknown:', run: () => Promise.reject(pageIsGone()) }

async function framesOf({ session, contextIds }: FrameGroup) {
  const answer = await session.send('Page.getFrameTree').catch(() => undefined)
  const flatten = (tree: FrameTree): FrameTree['frame'][] => [
    tree.frame,
    ...(tree.childFrames ?? []).flatMap(flatten),
  ]
  return (answer ? flatten(answer.frameTree) : []).map(({ id, parentId, url, urlFragment }) => {
    // Taken now: a script meant for this address must not run in what the frame shows later.
    const contextId = contextIds.get(id)
    return {
      id,
      parentId,
      address: url + (urlFragment ?? ''),
      run: (script: string) =>
        contextId ? runScript(session, script, contextId) : Promise.reject(pageIsGone()),
    }
  })
}

export async function runScript(session: CDPSession, expression: string, contextId?: number) {
  const { result, exceptionDetails } = await session
    .send('Runtime.evaluate', { expression, contextId, awaitPromise: true, returnByValue: true })
    .catch((cause) => Promise.reject(Object.assign(pageIsGone(), { cause })))
  if (!exceptionDetails) return result.value as unknown
  const { exception, text } = exceptionDetails
  throw new Error(String(exception?.description ?? exception?.value ?? text).split('\n    at ')[0])
}

import { setTimeout as sleep } from 'node:timers/promises'
import type { CDPSession, Dialog, Download, Page } from 'playwright-core'
import type { ViewDialog, ViewEvent } from '../../shared/portal/views.ts'
import type { Shell } from '../types.ts'
import { watchNavigation, watchTraffic } from './activity.ts'
import { reachFrames, runScript } from './frames.ts'
import { dispatchInput } from './input.ts'
import type { Partition } from './partitions.ts'
import { watchPictures } from './pictures.ts'
import type { EmbeddedView, ViewActivity, ViewDownload, ViewOptions } from './types.ts'

/** A page that is busy, or shows an alert, must not hold up the input behind it for longer. */
const LONGEST_INPUT_MS = 500
const CONSOLE_LEVELS: Record<string, number> = { debug: 0, warning: 2, error: 3 }

type Tell = (event: ViewEvent) => void

interface ViewSurroundings extends Pick<Shell, 'showOpenDialog'> {
  onClosed(): Promise<void>
}

export async function openView(
  partition: Partition,
  options: ViewOptions,
  { showOpenDialog, onClosed }: ViewSurroundings,
): Promise<EmbeddedView> {
  const watchers = new Set<(activity: ViewActivity) => void>()
  let title = ''
  function report(activity: ViewActivity) {
    for (const watcher of watchers) watcher(activity)
  }
  function tell(event: ViewEvent) {
    options.onEvent(event)
    if (event.kind !== 'title') return
    title = event.title
    report(event)
  }

  const page = await partition.context.newPage()
  const session = await partition.context.newCDPSession(page)
  const { targetId } = (await session.send('Target.getTargetInfo')).targetInfo
  partition.pages.set(targetId, options)

  const frames = await reachFrames(page, session, partition.userAgent, tell)
  const loads = watchLoads(page, session, targetId, options)
  const answerDialog = watchDialogs(page, tell)
  const life = watchLife(page, tell)
  relayConsole(page, tell)
  page.on('download', (download) => options.onDownload(describeDownload(download)))
  page.on('filechooser', (chooser) => {
    showOpenDialog({ title: '选择文件', chooses: chooser.isMultiple() ? 'files' : 'file' })
      .then((files) => (files.length ? chooser.setFiles(files) : undefined))
      .catch((error) => console.warn('[views] 选择的文件没有交给页面', error))
  })

  return {
    ...(await watchPictures(page, session, options)),
    partition: options.partition,
    get address() {
      return loads.address
    },
    get title() {
      return title
    },
    watch(listener) {
      const stop = watchNavigation(page, listener)
      watchers.add(listener)
      return () => {
        stop()
        watchers.delete(listener)
      }
    },
    watchTraffic: (listener) => watchTraffic(partition.context, listener),
    async load() {
      await answerDialog(false)
      await loads.load()
    },
    async sendInput(inputs) {
      for (const input of inputs) {
        // The browser itself tells of no input.
        report({ kind: 'input', input })
        const sent =
          input.kind === 'choice' ? frames.choose(input.value) : dispatchInput(session, input)
        // Input for a page that is just leaving is lost, as in any browser.
        await Promise.race([sent.catch(() => {}), sleep(LONGEST_INPUT_MS)])
      }
    },
    answerDialog,
    run: (script) => life.during(runScript(session, script)),
    frames: () => life.during(frames.list()),
    async close() {
      life.expectEnd()
      partition.pages.delete(targetId)
      await page.close().catch(() => {})
      await onClosed()
    },
  }
}

function watchLoads(page: Page, session: CDPSession, topFrameId: string, options: ViewOptions) {
  const tell = options.onEvent
  let address = ''
  let wanted = options.address

  function arrive(at: string) {
    address = at
    // A blank page fetches nothing and so passes the guard. 刷新 must lead out of it.
    if (at.startsWith('http')) wanted = at
    tell({ kind: 'navigated', address })
  }

  function fail(at: string) {
    address = ''
    wanted = at
    tell({ kind: 'load-failed', address: at })
  }

  session.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === topFrameId) tell({ kind: 'load-started' })
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === topFrameId) tell({ kind: 'load-finished' })
  })
  session.on('Page.domContentEventFired', () => tell({ kind: 'ready' }))
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    if (frame.unreachableUrl) fail(frame.unreachableUrl)
    else arrive(frame.url + (frame.urlFragment ?? ''))
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === topFrameId) arrive(url)
  })
  page.on('framenavigated', (frame) => {
    frame.waitForLoadState('load', { timeout: 0 }).then(
      () => tell({ kind: 'frame-loaded', address: frame.url() }),
      () => {},
    )
  })

  return {
    get address() {
      return address
    },
    async load() {
      if (address === wanted) return void (await session.send('Page.reload'))
      // Not awaited: the answer comes only with the server's.
      session.send('Page.navigate', { url: wanted }).then(
        ({ errorText, isDownload }) => errorText && !isDownload && !address && fail(wanted),
        () => {},
      )
    },
  }
}

/** Answers the function that answers the open dialog. */
function watchDialogs(page: Page, tell: Tell) {
  let open: Dialog | undefined
  page.on('dialog', (dialog) => {
    const type = dialog.type() as ViewDialog['type'] | 'beforeunload'
    if (type === 'beforeunload') return void dialog.accept().catch(() => {})
    open = dialog
    tell({ kind: 'dialog', type, message: dialog.message(), defaultText: dialog.defaultValue() })
  })
  return async (isAccepted: boolean, text?: string) => {
    const dialog = open
    open = undefined
    // The page may have left meanwhile and taken its question along.
    await (isAccepted ? dialog?.accept(text) : dialog?.dismiss())?.catch(() => {})
  }
}

function watchLife(page: Page, tell: Tell) {
  const waiting = new Set<(error: Error) => void>()
  let isEndExpected = false
  let hasEnded = false
  const ended = () => new Error('页面已经关闭或意外退出')

  function end() {
    if (!hasEnded && !isEndExpected) tell({ kind: 'crashed' })
    hasEnded = true
    for (const fail of waiting) fail(ended())
  }

  page.on('crash', end).on('close', end)
  return {
    expectEnd() {
      isEndExpected = true
    },
    /** A crashed page never answers. */
    during<Result>(work: Promise<Result>): Promise<Result> {
      const { promise, resolve, reject } = Promise.withResolvers<Result>()
      if (hasEnded) reject(ended())
      waiting.add(reject)
      work.then(resolve, reject)
      return promise.finally(() => waiting.delete(reject))
    },
  }
}

function relayConsole(page: Page, tell: Tell) {
  page.on('console', (message) =>
    tell({ kind: 'console', level: CONSOLE_LEVELS[message.type()] ?? 1, text: message.text() }),
  )
  page.on('pageerror', (error) => tell({ kind: 'console', level: 3, text: `Uncaught ${error}` }))
}

function describeDownload(download: Download): ViewDownload {
  return {
    name: download.suggestedFilename(),
    address: download.url(),
    ended: download.failure().then(
      (failure) => (!failure ? 'completed' : failure === 'canceled' ? 'cancelled' : 'interrupted'),
      () => 'interrupted',
    ),
    saveAs: (file) => download.saveAs(file),
    async discard() {
      await download.cancel().catch(() => {})
      await download.delete().catch(() => {})
    },
  }
}

/** A start that is meant only for the frame that is itself the list. */

import { messageOf, withSingleBlanks } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import { click, findButton, isVisibleDocument, shownTextOf } from '../common/elements.ts'
import { globalsOf } from '../common/tool.ts'
import { waitFor } from '../common/waiting.ts'
import type { EntryResult } from './batch.ts'
import { EXACTLY, getListPageFromDoc } from './pages.ts'
import { config, log } from './settings.ts'

const ERRORS = '__autoVoucherEntryErrors'
const LIST_FRAME_WAIT_MS = 45_000
const OTHER_FRAME_WAIT_MS = 8000

/** What went wrong in the frame may tell why its list never came. */
export function recordFrameErrors() {
  // A second installation in the same frame finds the array and adds no further listeners, which
  // would record each error twice.
  if (globalsOf(window)[ERRORS]) return
  const errors: string[] = []
  globalsOf(window)[ERRORS] = errors
  // push answers the new length, so the thirteenth text drives out the oldest and twelve remain.
  const keep = (text: string) => errors.push(text.slice(0, 160)) > 12 && errors.shift()
  // Errors of failed downloads do not bubble up to the window, so this hears script errors;
  // diagnose reads failed resources from the performance entries instead.
  addEventListener('error', ({ message, filename = '', lineno }) =>
    keep(`${message} @${filename.slice(-50)}:${lineno}`),
  )
  addEventListener('unhandledrejection', ({ reason }) => keep(`promise: ${messageOf(reason)}`))
}

/**
 * Runs in each frame that was asked to start and lets only the list go on. A frame at the list's
 * own address gets 45 seconds and one click on 查询; another frame gets at most 8 seconds, as its
 * content may still prove to be the list. A frame that gives up answers with skipped set, so that
 * it can be told apart from a run that failed.
 */
export async function startBatchProcessIfCurrentFrameTarget(start: () => Promise<EntryResult>) {
  const isList = () => isVisibleDocument(document) && getListPageFromDoc(document)
  const skipped = { ok: false, skipped: true, frameHref: location.href }
  if (!/pay-voucher-web\/record\/templateslist/i.test(location.href)) {
    // A shorter maxWaitTime shortens this wait, a longer one does not lengthen it: 5000 gives
    // 5000, 30000 gives 8000, and 0 counts as not set.
    const timeoutMs = Math.min(OTHER_FRAME_WAIT_MS, config.maxWaitTime || OTHER_FRAME_WAIT_MS)
    if (await waitFor(isList, { timeoutMs })) return start()
    return { ...skipped, message: '非直接支付外部数据列表页，跳过自启动' }
  }

  const seconds = LIST_FRAME_WAIT_MS / 1000
  log(`本 frame 是直接支付列表页，等待表格初始化（最多 ${seconds}s）...`)
  if (await waitFor(isList, { timeoutMs: 6000 })) return start()
  // After 6 seconds without a grid the query is pressed once, and the remaining 39 seconds are for
  // its answer.
  const query = findButton('查询', document, EXACTLY)
  if (query) {
    click(query)
    log('表格未就绪，已点击“查询”尝试触发列表加载')
  }
  if (await waitFor(isList, { timeoutMs: LIST_FRAME_WAIT_MS - 6000 })) return start()
  log(`直接支付列表页表格在 ${seconds}s 内仍未就绪，跳过自启动`)
  return { ...skipped, message: '直接支付列表页表格未初始化，跳过自启动', diag: diagnose() }
}

/**
 * Collects what a log needs to tell why the grid never appeared. It reads the recorded errors
 * without a check, so recordFrameErrors must have run in this frame before.
 */
function diagnose() {
  const library = globalsOf(window).jQuery as
    | { fn?: { jquery?: string; datagrid?: unknown } }
    | undefined
  const resources = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
  // Reading the address of a window of another origin throws, and the report should survive that.
  const addressOf = (view: Window | null) =>
    attempt(() => view?.location.href.slice(0, 160)) ?? 'cross-origin'
  // Without a jQuery version the type of the global is given, for example undefined. A resource
  // status of 0 may also belong to another origin that does not disclose it, so such an entry is a
  // hint and no proof.
  return {
    readyState: document.readyState,
    jquery: library?.fn?.jquery ?? typeof library,
    datagridPlugin: Boolean(library?.fn?.datagrid),
    datagridView1: Boolean(document.querySelector('.datagrid-view1')),
    rawTables: document.querySelectorAll('table').length,
    scripts: document.querySelectorAll('script[src]').length,
    generateBtn: Boolean(findButton('生成', document, EXACTLY)),
    queryBtn: Boolean(findButton('查询', document, EXACTLY)),
    isTop: window === top,
    frameElementId: frameElement?.id ?? '',
    frameElementSrc: frameElement?.getAttribute('src')?.slice(0, 140) ?? '',
    parentHref: addressOf(parent),
    topHref: addressOf(top),
    autoErrors: (globalsOf(window)[ERRORS] as string[]).slice(-8),
    resourceCount: resources.length,
    failedResources: resources
      .filter(({ responseStatus }) => responseStatus === 0 || responseStatus >= 400)
      .slice(0, 6)
      .map(({ responseStatus, name }) => `${responseStatus} ${name.slice(-90)}`),
    bodySnippet: withSingleBlanks(shownTextOf(document.body)).slice(0, 160),
  }
}

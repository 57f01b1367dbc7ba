/** What happens in a view and on a partition's network, for whoever records it. */

import type { BrowserContext, Frame, Page, Request, Response } from 'playwright-core'
import type { PartitionTraffic, ViewActivity } from './types.ts'

/**
 * Renames the browser's types where the listener expects another word; types not listed here pass
 * unchanged.
 */
const REQUEST_TYPES: Record<string, string> = { fetch: 'xhr' }

/** Each call has listeners of its own, and answers the function that removes just these. */
export function watchNavigation(page: Page, tell: (activity: ViewActivity) => void): () => void {
  // Keeps a frame's latest navigation response until the frame has navigated. After a redirect the
  // last one stands, as each replaces the one before.
  const answers = new WeakMap<Frame, Response>()
  // Waiting for a load can't be called off like a listener, so this flag silences one that ends
  // after the removal.
  let isWatching = true
  const place = (frame: Frame) => ({
    isMainFrame: frame === page.mainFrame(),
    frameRoutingId: numberOf(frame),
  })

  function onRequest(request: Request) {
    const frame = navigatingFrame(request)
    if (frame) tell({ kind: 'navigation-start', navigationUrl: request.url(), ...place(frame) })
  }

  function onResponse(response: Response) {
    const frame = navigatingFrame(response.request())
    if (frame) answers.set(frame, response)
  }

  function onNavigated(frame: Frame) {
    const navigationUrl = frame.url()
    const { isMainFrame } = place(frame)
    const answer = answers.get(frame)
    answers.delete(frame)
    // A new address without a response means the document stayed, as when only the fragment
    // changes. `about:` pages never have a response but are real navigations, reported below with
    // code -1.
    if (!answer && !navigationUrl.startsWith('about:'))
      return tell({ kind: 'navigation-in-page', navigationUrl, isMainFrame })
    const status = {
      httpResponseCode: answer?.status() ?? -1,
      httpStatusText: answer?.statusText() ?? '',
    }
    tell({ kind: 'frame-navigation', navigationUrl, ...status, ...place(frame) })
    if (isMainFrame) tell({ kind: 'navigation', navigationUrl })
    // No time limit, since a slow site may take long; a frame that goes away first rejects, and
    // then there is no load to tell.
    frame.waitForLoadState('load', { timeout: 0 }).then(
      () => isWatching && tell({ kind: 'frame-load', ...place(frame) }),
      () => {},
    )
  }

  const onReady = () => tell({ kind: 'ready' })
  const onClose = () => tell({ kind: 'destroyed' })
  page.on('request', onRequest).on('response', onResponse).on('framenavigated', onNavigated)
  page.on('domcontentloaded', onReady).on('close', onClose)
  return () => {
    isWatching = false
    page.off('request', onRequest).off('response', onResponse).off('framenavigated', onNavigated)
    page.off('domcontentloaded', onReady).off('close', onClose)
  }
}

export function watchTraffic(
  context: BrowserContext,
  tell: (traffic: PartitionTraffic) => void,
): () => void {
  const onRequest = (request: Request) =>
    tell({ kind: 'request', ...describe(request), body: request.postData() ?? '' })
  const onFailed = (request: Request) =>
    tell({ kind: 'error', ...describe(request), error: request.failure()?.errorText ?? '' })
  async function onFinished(request: Request) {
    // Status 0 stands for a request whose response can't be had.
    const status = (await request.response().catch(() => null))?.status() ?? 0
    // What comes from the cache is never sent.
    const fromCache = status === 304 || request.timing().requestStart < 0
    tell({ kind: 'response', ...describe(request), status, fromCache })
  }

  context.on('request', onRequest).on('requestfinished', onFinished).on('requestfailed', onFailed)
  return () => {
    context
      .off('request', onRequest)
      .off('requestfinished', onFinished)
      .off('requestfailed', onFailed)
  }
}

function describe(request: Request) {
  const type = request.resourceType()
  // Matters only for documents: one loading in a frame with a parent is a `subFrame`. The
  // `mainFrame` given to an image or script here is dropped in the next line.
  const documentType = navigatingFrame(request)?.parentFrame() ? 'subFrame' : 'mainFrame'
  const resourceType = type === 'document' ? documentType : (REQUEST_TYPES[type] ?? type)
  return {
    requestId: numberOf(request),
    method: request.method(),
    url: request.url(),
    resourceType,
  }
}

/**
 * Answers nothing for requests that load no document, such as images.
 */
function navigatingFrame(request: Request): Frame | undefined {
  try {
    return request.isNavigationRequest() ? request.frame() : undefined
  } catch {
    // A new window asks for its page before it has a frame.
    return undefined
  }
}

/**
 * Gives frames and requests lasting numbers from one counter, so a request and its later response
 * or error carry the same `requestId`. The weak map lets objects go once nobody else holds them;
 * their numbers are not used again.
 */
const numbers = new WeakMap<object, number>()
let lastNumber = 0

function numberOf(thing: object): number {
  const number = numbers.get(thing) ?? ++lastNumber
  numbers.set(thing, number)
  return number
}

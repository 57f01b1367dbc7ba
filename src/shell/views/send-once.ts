import type { Browser, BrowserContext } from 'playwright-core'
import { SEND_ONCE_PREFIX } from '../../shared/portal/addresses.ts'

/** Longer than any script waits. */
const LONGEST_ANSWER_MS = 600_000
/**
 * They describe the answer as it travelled, not as it is handed on. Its cookies are stored already,
 * and without `location` the browser follows no redirect: after a 307 it would send the POST again.
 */
const SPENT_HEADERS = /^(content-encoding|content-length|transfer-encoding|set-cookie|location)$/i

interface HeldRequest {
  url: string
  method: string
  headers: Record<string, string>
  postDataEntries?: { bytes?: string }[]
}

/**
 * When a kept-alive connection drops or answers 408, the browser sends a POST again by itself, once
 * for each idle connection. So what adds up in the portal is held back and sent from here, once.
 * Not by `context.route`, which would switch off the cache for the whole portal.
 */
export async function sendPaymentsOnce(context: BrowserContext) {
  const session = await (context.browser() as Browser).newBrowserCDPSession()

  async function answer(requestId: string, request: HeldRequest) {
    const body = isFromOwnOrigin(request) ? bodyOf(request) : undefined
    if (!body) return session.send('Fetch.continueRequest', { requestId })
    const answered = await send(context, request, body).catch((error: Error) => {
      // The further lines list the request's headers, the login's cookie among them.
      console.warn('[views] 提交没有得到回答', error.message.split('\n')[0])
    })
    return answered
      ? session.send('Fetch.fulfillRequest', { requestId, ...answered })
      : session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
  }

  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    answer(requestId, request).catch(() => {
      // The page has closed or gone elsewhere meanwhile.
    })
  })
  await session.send('Fetch.enable', {
    patterns: [{ urlPattern: `http*${SEND_ONCE_PREFIX}/*` }],
  })
}

/** The browser would lend the login to no other site's page, so neither does the shell. */
function isFromOwnOrigin({ url, headers }: HeldRequest): boolean {
  return new Headers(headers).get('origin') === new URL(url).origin
}

/** Nothing unless the whole body is there as plain bytes. */
function bodyOf({ method, postDataEntries: entries = [] }: HeldRequest): Buffer | undefined {
  if (method !== 'POST' || !entries.length || entries.some(({ bytes }) => !bytes)) return undefined
  return Buffer.concat(entries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')))
}

async function send(context: BrowserContext, request: HeldRequest, data: Buffer) {
  const headers = new Headers(request.headers)
  // The browser chose them for the address with the prefix; the context adds those of the real one.
  headers.delete('cookie')
  // A connection left open could be closed by the server just as the next payment sets out.
  headers.set('connection', 'close')
  const response = await context.request.post(request.url.replace(SEND_ONCE_PREFIX, ''), {
    headers: Object.fromEntries(headers),
    data,
    maxRetries: 0,
    maxRedirects: 0,
    timeout: LONGEST_ANSWER_MS,
  })
  const body = (await response.body()).toString('base64')
  await response.dispose()
  return {
    responseCode: response.status(),
    responsePhrase: response.statusText() || 'Unknown',
    responseHeaders: response.headersArray().filter(({ name }) => !SPENT_HEADERS.test(name)),
    body,
  }
}

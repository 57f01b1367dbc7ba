import type { Page, Request as PageRequest, Route } from 'playwright-core'
import { fromWire, toWire } from '../shared/app/wire.ts'
import { messageOf } from '../shared/text.ts'
import { answerFile, answerPageFile } from './page-files.ts'
import type { MainWindowOptions, RequestAnswer } from './types.ts'

/** The browser ends when one message to it passes 100 MB, and the message is a third longer. */
const largestAnswerBytes = 70_000_000

export interface WindowAnswers {
  answerRequest: RequestAnswer
  answerSafeFile: (request: Request) => Promise<Response>
}

export interface WindowPage {
  page: Page
  pageId: number
  pageAddress: string
}

/**
 * Catches all that the window asks for before it reaches a network: its own files, its requests to
 * the core and the files it shows. The browser's own addresses are left alone: its PDF viewer needs
 * them.
 */
export async function answerWindow(
  window: WindowPage,
  options: MainWindowOptions,
  { answerRequest, answerSafeFile }: WindowAnswers,
) {
  const { origin } = new URL(window.pageAddress)

  async function answer(request: PageRequest): Promise<Response | 'allowed' | 'refused'> {
    const address = request.url()
    if (address.startsWith('safe-file:')) return answerSafeFile(safeFileRequest(address, request))
    if (!address.startsWith(`${origin}/`))
      return options.allowsRequest?.(address) ? 'allowed' : 'refused'

    const path = address.slice(origin.length)
    if (path.startsWith('/safe-file/'))
      return answerSafeFile(safeFileRequest(path.replace('/safe-file/', 'safe-file://'), request))
    if (request.isNavigationRequest() && address !== window.pageAddress) return 'refused'
    if (path === '/request') return answerCall(window, request, answerRequest)
    if (path === '/app-icon.ico') return answerFile(options.icon)
    return options.address ? 'allowed' : answerPageFile(path)
  }

  await window.page.context().route(/^(https?|safe-file):/, async (route) => {
    const answered = await answer(route.request())
    await settle(route, answered).catch(() => {
      // The page has reloaded or closed and waits for no answer.
    })
  })
}

function safeFileRequest(address: string, request: PageRequest) {
  return new Request(address, { method: request.method() })
}

async function settle(route: Route, answer: Response | 'allowed' | 'refused') {
  if (answer === 'allowed') return route.continue()
  // “Aborted” leaves the page where it is; other failures would show the browser's error page.
  if (answer === 'refused') return route.abort('aborted')
  const body = Buffer.from(await answer.arrayBuffer())
  if (body.length > largestAnswerBytes) return route.fulfill({ status: 413 })
  const { status, headers } = answer
  return route.fulfill({ status, headers: Object.fromEntries(headers), body })
}

async function answerCall({ page, pageId }: WindowPage, request: PageRequest, ask: RequestAnswer) {
  const frame = frameOf(request)
  const sender = {
    pageId: frame?.page() === page ? pageId : 0,
    isMainFrame: frame === page.mainFrame(),
    frameAddress: frame?.url() ?? '',
  }
  try {
    const [channel, ...values] = fromWire(request.postData() ?? '') as [string, ...unknown[]]
    return new Response(toWire({ value: await ask(sender, channel, values) }))
  } catch (error) {
    return new Response(toWire({ error: messageOf(error) }))
  }
}

/** Nothing for a request that no open page made. */
function frameOf(request: PageRequest) {
  try {
    return request.frame()
  } catch {
    return undefined
  }
}

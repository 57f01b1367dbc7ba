/** The portal shows one voucher at a time in its PDF viewer, which knows the voucher's address. */

import { withSingleBlanks } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import { reachableWindows } from '../common/frames.ts'
import { sleep } from '../common/waiting.ts'
import { trace } from './report.ts'
import { CONFIG } from './settings.ts'
import { clickVoucherRow } from './voucher-list.ts'

const SMALLEST_PDF_BYTES = 50
/**
 * The first pass looks after 4.5 s and three more times a second apart, so for 7.5 s in all; the
 * second looks for 6 + 6 = 12 s.
 */
const PATIENCE = {
  1: { delayMs: CONFIG.loadDelay, furtherLooks: CONFIG.retryMax },
  2: { delayMs: CONFIG.retryLoadDelay, furtherLooks: CONFIG.retryMaxRound2 },
}

type Viewer = Window & { PDFViewerApplication: { url: string } }

/**
 * Clears the address in all viewers, clicks the row and waits until one has an address again. An
 * error while fetching is thrown at once, without using up the remaining looks.
 */
export async function openVoucherPdf(row: HTMLElement, sequence: string, pass: 1 | 2) {
  const { delayMs, furtherLooks } = PATIENCE[pass]
  // Or the voucher before this one would be taken again.
  for (const viewer of listViewers()) viewer.PDFViewerApplication.url = ''
  clickVoucherRow(row)
  for (let look = 0; look <= furtherLooks; look++) {
    await sleep(look ? 1000 : delayMs)
    const viewer = listViewers().find(({ PDFViewerApplication }) => PDFViewerApplication.url)
    if (!viewer) continue
    const response = await fetchShown(viewer)
    const type = response.headers.get('content-type') ?? ''
    trace('凭证已获取', { sequence, pass, status: response.status, type, address: response.url })
    return readPdf(response, type)
  }
  throw new Error('超时未获取到新 PDF URL')
}

function listViewers(): Viewer[] {
  return (reachableWindows() as Viewer[]).filter((view) => view.PDFViewerApplication)
}

/**
 * Resolves the address against the viewer's own page, then against this one, and otherwise takes
 * it as it stands. The viewer's window does the fetching, with its cookies and past the cache.
 */
function fetchShown(viewer: Viewer): Promise<Response> {
  const raw = viewer.PDFViewerApplication.url
  const resolve = (base: string) => attempt(() => new URL(raw, base).href)
  const resolved = resolve(viewer.location.href) ?? resolve(location.href) ?? raw
  const get = (address: string) =>
    viewer.fetch(address, { credentials: 'include', cache: 'no-store' })
  // Tried a second time with the raw address only if that differs. An HTTP error status is no
  // rejection and does not lead here.
  return get(resolved).catch((error) => (resolved === raw ? Promise.reject(error) : get(raw)))
}

async function readPdf(response: Response, type: string): Promise<Uint8Array> {
  // A web page in place of a PDF usually means the login has run out, so its beginning goes into
  // the message.
  if (type.includes('text/html')) {
    const beginning = withSingleBlanks(await response.text()).slice(0, 120)
    throw new Error(`PDF 下载返回了页面内容，请确认登录未失效：${beginning}`)
  }
  // Copied: the composer refuses a buffer that another frame has made.
  const bytes = new Uint8Array(await response.arrayBuffer()).slice()
  if (bytes.length < SMALLEST_PDF_BYTES) throw new Error('PDF 下载失败：文件为空或过小')
  return bytes
}

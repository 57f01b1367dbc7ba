import { setTimeout as sleep } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { ViewOpening, ViewSize } from '../../shared/portal/views.ts'

const LONGEST_WAIT_MS = 20_000
/** A page that shows an alert does not draw. */
const LONGEST_SCREENSHOT_MS = 3000
const JPEG_QUALITY = 90

/** Keeps only the newest picture: a page that paints slowly skips some, and never lags behind. */
export async function watchPictures(page: Page, session: CDPSession, opening: ViewOpening) {
  const resize = ({ width, height }: ViewSize) =>
    session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: opening.scale,
      mobile: false,
    })
  let newest: string | undefined
  let wake = () => {}

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    newest = data
    wake()
  })
  page.on('close', () => wake())
  await resize(opening)

  return {
    async show(size?: ViewSize) {
      await session.send('Page.stopScreencast')
      if (!size) return wake()
      await page.bringToFront()
      await resize(size)
      await session.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY })
    },
    async screenshot() {
      const taking = session.send('Page.captureScreenshot').catch(() => undefined)
      const taken = await Promise.race([
        taking,
        sleep(LONGEST_SCREENSHOT_MS, undefined, { ref: false }),
      ])
      return taken?.data ? Buffer.from(taken.data, 'base64') : undefined
    },
    async nextPicture() {
      wake()
      if (!newest) {
        const { promise, resolve } = Promise.withResolvers<void>()
        const timer = setTimeout(resolve, LONGEST_WAIT_MS)
        wake = resolve
        await promise
        clearTimeout(timer)
      }
      const picture = newest
      newest = undefined
      return picture
    },
  }
}

import { setTimeout as sleep } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { ViewOpening, ViewSize } from '../../shared/portal/views.ts'

const LONGEST_WAIT_MS = 20_000
/** A page that shows an alert does not draw. */
const LONGEST_SCREENSHOT_MS = 3000
const JPEG_QUALITY = 90
const LOOK_AGAIN_MS = 400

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
  let previous: string | undefined
  let isShown = false
  let isSettled = false
  let lookTimer: NodeJS.Timeout | undefined
  let wake = () => {}

  /** A cast begins with a picture of the page as it is. */
  async function castAnew() {
    isSettled = false
    await Promise.all([
      session.send('Page.stopScreencast'),
      session.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY }),
    ]).finally(lookAgainSoon)
  }

  /**
   * The browser drops its pictures while this process is too busy to take them, and a page that
   * then stands still sends no other. So it is asked again until the same picture comes twice.
   */
  function lookAgainSoon() {
    clearTimeout(lookTimer)
    lookTimer = setTimeout(() => {
      if (isShown && !isSettled) castAnew().catch(() => {})
    }, LOOK_AGAIN_MS).unref()
  }

  session.on('Page.screencastFrame', ({ data, sessionId }) => {
    session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    isSettled = data === previous
    if (isSettled) return
    newest = previous = data
    lookAgainSoon()
    wake()
  })
  page.on('close', () => {
    isShown = false
    wake()
  })
  await resize(opening)

  return {
    async show(size?: ViewSize) {
      isShown = false
      await session.send('Page.stopScreencast')
      if (!size) return wake()
      await page.bringToFront()
      await resize(size)
      isShown = true
      previous = undefined
      await castAnew()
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

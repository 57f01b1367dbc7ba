/** How much slower typing is in an embedded view than in a bare screencast of the same page. */

import { openUnseenBrowser } from '../../src/shell/views/unseen-browser.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { placeOfControl } from '../../tests/support/portal/areas/samples.ts'
import { openPortalPage } from '../../tests/support/portal/driving.ts'
import { startTestPortal } from '../../tests/support/portal/index.ts'
import { ratioOf, report } from '../measure.ts'

/** A blinking caret would change the picture without any key. */
const STILL_CARET = `document.body.style.caretColor = 'transparent'`
/**
 * One place serves both clicks below, on the canvas and in the bare page.
 */
const field = placeOfControl('text')

await using portal = await startTestPortal()
await using app = await startTestApp({ env: { PAYROLL_PORTAL_HOST: portal.host } })
const view = await openPortalPage(app)
await view.go('/samples/controls')
await view.run(STILL_CARET)
await app.page.waitForTimeout(500)
// Clicking the picture puts the focus into the field, so the keys typed later arrive there.
await app.page.locator('canvas').click({ position: field })

/**
 * Both sides report a new picture through this variable. The exposed function calls whatever it
 * holds at that moment, so each key can put its own callback here.
 */
let onPicture = () => {}
await app.page.exposeFunction('painted', () => onPicture())
await app.page.evaluate(() => {
  const { prototype } = CanvasRenderingContext2D
  const { drawImage } = prototype
  // The original method runs first, so the signal is given after the picture is on the canvas.
  prototype.drawImage = function (...values: unknown[]) {
    Reflect.apply(drawImage, this, values)
    Reflect.get(window, 'painted')()
  }
})

const bare = await (await openUnseenBrowser(undefined, 1)).newPage()
// The bare page gets the size and the HTML of the view. The transparent caret comes along in the
// body's style, because it was set before the copy.
await bare.setViewportSize(await view.run('({ width: innerWidth, height: innerHeight })'))
await bare.setContent(await view.run('document.documentElement.outerHTML'))
await bare.mouse.click(field.x, field.y)
const screencast = await bare.context().newCDPSession(bare)
screencast.on('Page.screencastFrame', ({ sessionId }) => {
  // Chrome holds back further frames until earlier ones are acknowledged. A failed
  // acknowledgement, as when the page closes, is ignored.
  screencast.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
  onPicture()
})
await screencast.send('Page.startScreencast', { format: 'jpeg', quality: 90 })

/**
 * The callback is in place before the key is pressed, because a promise's executor runs at once.
 */
const typeInto = (page: typeof bare) => () =>
  Promise.all([
    new Promise<void>((resolve) => {
      onPicture = resolve
    }),
    page.keyboard.press('1'),
  ])
/**
 * Gives late pictures of one key time to pass, so that they do not end the next measurement too
 * early.
 */
const settle = () => bare.waitForTimeout(400)
report(
  '按键到画面变化 / 直接截屏',
  await ratioOf(typeInto(app.page), typeInto(bare), 15, settle),
  4,
)
// No using declaration holds this browser, so it is closed by hand.
await bare.context().browser()?.close()

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { watchPictures } from './pictures.ts'
import { openUnseenBrowser } from './unseen-browser.ts'

const SIZE = { width: 200, height: 100 }

test('what a page drew while the core was busy is shown afterwards', async (t) => {
  const context = await openUnseenBrowser(undefined, 1)
  t.after(() => context.browser()?.close())
  const page = await context.newPage()
  const opening = { ...SIZE, scale: 1, partition: '', address: '' }
  const pictures = await watchPictures(page, await context.newCDPSession(page), opening)
  await pictures.show(SIZE)
  await pictures.nextPicture()

  await page.evaluate(`
    for (let step = 8; step >= 0; step--)
      setTimeout(() => { document.body.style.background = \`rgb(\${step * 30}, 0, 0)\` }, 800 - step * 100)`)
  // As a long transaction does.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1500)

  for (;;) {
    const picture = await pictures.nextPicture()
    assert.ok(picture, 'The picture stayed at an earlier state of the page')
    if ((await page.evaluate(redOf, picture)) < 15) break
  }
})

async function redOf(picture: string): Promise<number> {
  const image = await (await fetch(`data:image/jpeg;base64,${picture}`)).blob()
  const canvas = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D
  canvas.drawImage(await createImageBitmap(image), 0, 0)
  return canvas.getImageData(0, 0, 1, 1).data[0]
}

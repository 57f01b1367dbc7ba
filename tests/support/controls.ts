import type { Locator, Page, Request } from 'playwright-core'
import type { AutoSyncResultEvent } from '../../src/shared/sync/auto-sync.ts'
import { toastsOf } from './toasts.ts'

/**
 * What a test looks for and presses in a window. The page is asked for each time, as it is opened
 * later and may be opened anew. With `exact`, `see` takes a whole text only.
 */
export function controlsOf(page: () => Page, { exact = false } = {}) {
  const button = (name: string, within: Page | Locator = page()) =>
    within.getByRole('button', { name, exact: true })
  return {
    button,
    /** Of several with that name the last, which is the one in the dialog on top. */
    press: (name: string) => button(name).last().click(),
    /** Waits for a text; a toast counts even if it has gone since the last click or key. */
    see: (text: string | RegExp) =>
      page()
        .getByText(text, { exact })
        .filter({ visible: true })
        .or(toastsOf(page(), text, { exact }))
        .first()
        .waitFor({ state: 'attached' }),
  }
}

/** Ends when the page has the answer to its next request that names `word`, and has drawn it. */
export async function nextAnswer(page: Page, word: string) {
  const response = await page.waitForResponse((response) => names(response.request(), word))
  await response.finished()
  await page.evaluate(
    'new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))',
  )
}

/** Keeps back the requests that name `word` until the answered function is called. */
export async function holdRequests(page: Page, word: string) {
  const gate = Promise.withResolvers<void>()
  await page.route('**/request', async (route) => {
    if (names(route.request(), word)) await gate.promise
    await route.fallback()
  })
  return async () => {
    const answered = nextAnswer(page, word)
    gate.resolve()
    await answered
    // The route stays: taking it away can make the page's next request fail.
  }
}

/** The page hears of an automatic sync that has just ended. */
export function endAutoSync(page: Page, result: Partial<AutoSyncResultEvent>) {
  return page.evaluate(
    (detail) => dispatchEvent(new CustomEvent('core:unified-sync:auto-result', { detail })),
    { ok: true, warnings: [], ...result },
  )
}

function names(request: Request, word: string): boolean {
  return request.postData()?.includes(word) ?? false
}

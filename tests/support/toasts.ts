/**
 * A toast stays for a few seconds, and a test on a crowded machine may look later than that. So the
 * test window keeps a trace of those that have gone since the last click or key.
 */

import type { Locator, Page } from 'playwright-core'

/** From now on, also after a reload. */
export async function traceToasts(page: Page) {
  await page.addInitScript(keepTraces)
  await page.evaluate(keepTraces)
}

/** The toasts with that text that show or have left a trace; the newest is the last. */
export function toastsOf(page: Page, text: string | RegExp = /./, { exact = false } = {}): Locator {
  const shown = page.locator('.el-message').getByText(text, { exact })
  return shown.or(page.locator('head').getByAltText(text, { exact }))
}

/** Waits for a toast, and answers the text of the newest. */
export function readToast(page: Page): Promise<string> {
  return toastsOf(page)
    .last()
    .evaluate((toast) => toast.getAttribute('alt') ?? toast.textContent.trim())
}

/** So that the next toast can be told from these. */
export async function closeToasts(page: Page) {
  await page.evaluate(() => {
    for (const cross of document.querySelectorAll('.el-message__closeBtn'))
      cross.dispatchEvent(new MouseEvent('click'))
  })
  await page.locator('.el-message').first().waitFor({ state: 'detached' })
}

/**
 * From now on, also after a reload. A toast that slides over a button between the press and the
 * release of the mouse would take the click. Its cross can still be pressed.
 */
export async function letClicksPassToasts(page: Page) {
  await page.addInitScript(passClicks)
  await page.evaluate(passClicks)
}

/** Runs in the page, which may have no element yet. */
function passClicks() {
  const style = new CSSStyleSheet()
  style.replaceSync('.el-message { pointer-events: none }')
  document.adoptedStyleSheets.push(style)
}

/** Runs in the page. A trace has its text in an attribute, where no search for a text finds it. */
function keepTraces() {
  if (window !== top) return
  const traces = document.createElement('template')
  traces.id = 'toast-traces'
  const observer = new MutationObserver((changes) => {
    for (const gone of changes.flatMap(({ removedNodes }) => [...removedNodes])) {
      if (!(gone instanceof Element && gone.matches('.el-message'))) continue
      const alt = gone.querySelector('.el-message__content')?.textContent.trim()
      traces.append(Object.assign(new Image(), { alt }))
    }
  })
  function begin() {
    const toasts = document.getElementById('toasts')
    if (!toasts || document.getElementById(traces.id)) return
    document.head.append(traces)
    observer.observe(toasts, { childList: true })
    for (const input of ['click', 'keydown'])
      addEventListener(input, () => traces.replaceChildren(), { capture: true })
  }
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', begin)
  else begin()
}

import type { Locator, Page } from 'playwright-core'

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
    see: (text: string | RegExp) =>
      page().getByText(text, { exact }).filter({ visible: true }).first().waitFor(),
  }
}

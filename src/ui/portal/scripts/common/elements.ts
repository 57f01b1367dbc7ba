import { withoutBlanks } from '../../../../shared/text.ts'
import { reachableDocuments } from './frames.ts'
import { sleep } from './waiting.ts'

/** An element whose text is longer by more than this is a container, not the thing looked for. */
const MOST_FURTHER_SIGNS = 30
const BUTTONS = 'button, a, span.l-btn-text, input[type=button], input[type=submit]'

export function isVisible(element: Element): boolean {
  const style = element.ownerDocument.defaultView?.getComputedStyle(element)
  if (!style || style.display === 'none' || style.visibility === 'hidden') return false
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0
}

/** False when its frame, or one around that, is hidden. */
export function isVisibleDocument(page: Document): boolean {
  const frame = page.defaultView?.frameElement
  return !frame || (isVisible(frame) && isVisibleDocument(frame.ownerDocument))
}

/** The innermost visible element that says just this, else one that says a little more. */
export function findByText(
  text: string,
  { selector = 'body *', within = reachableDocuments() as ParentNode[] } = {},
): HTMLElement | undefined {
  const wanted = withoutBlanks(text)
  const candidates = within
    .flatMap((root) => [...root.querySelectorAll<HTMLElement>(selector)])
    .filter((element) => {
      const said = textOf(element)
      const isNear = said.includes(wanted) && said.length <= wanted.length + MOST_FURTHER_SIGNS
      return isNear && isVisible(element)
    })
  const innermost = candidates.filter(
    (element) => !candidates.some((other) => other !== element && element.contains(other)),
  )
  return innermost.find((element) => textOf(element) === wanted) ?? innermost[0]
}

/** The first visible button with just this text or tooltip; of a label, the link around it. */
export function findButton(text: string, within: ParentNode): HTMLElement | undefined {
  const wanted = withoutBlanks(text)
  const found = [...within.querySelectorAll<HTMLElement>(BUTTONS)].find(
    (element) => (textOf(element) || withoutBlanks(element.title)) === wanted && isVisible(element),
  )
  return found?.closest<HTMLElement>('a, button') ?? found
}

/** Without any blanks; of an input, its value. */
export function textOf(element: Element): string {
  const isInput = element.tagName === 'INPUT'
  return withoutBlanks(isInput ? (element as HTMLInputElement).value : element.textContent)
}

/** Some of the portal's controls act only on the button going down or up: `isPressed` sends both. */
export function click(element: HTMLElement, { isPressed = false } = {}) {
  element.scrollIntoView({ block: 'center', inline: 'center' })
  for (const type of isPressed ? ['mousedown', 'mouseup'] : [])
    element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
  element.click()
}

/** False when nothing says the text. */
export function clickByText(text: string, options?: Parameters<typeof click>[1]): boolean {
  const element = findByText(text)
  if (element) click(element, options)
  return element !== undefined
}

/** Clicks a menu's text again and again until what it opens is there. */
export async function clickUntilReady(text: string, isReady: () => unknown, timeoutMs = 60_000) {
  const deadline = Date.now() + timeoutMs
  while (!isReady()) {
    if (Date.now() >= deadline) return false
    await sleep(clickByText(text, { isPressed: true }) ? 700 : 900)
  }
  return true
}

export function shownTextOf(element: HTMLElement | null): string {
  // biome-ignore lint/performance/useDomNodeTextContent: a folded menu's entries must not count
  return element?.innerText ?? ''
}

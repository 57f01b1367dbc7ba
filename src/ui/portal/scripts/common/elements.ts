import { withoutBlanks } from '../../../../shared/text.ts'
import { reachableDocuments } from './frames.ts'
import { sleep } from './waiting.ts'

/** An element whose text is longer by more than this is a container, not the thing looked for. */
const MOST_FURTHER_SIGNS = 30
const BUTTONS = 'button, a, .l-btn, span.l-btn-text, input[type=button], input[type=submit]'

export function isVisible(element: Element): boolean {
  const style = element.ownerDocument.defaultView?.getComputedStyle(element)
  if (!style || style.display === 'none' || style.visibility === 'hidden') return false
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0
}

/** The payment pages' rule: a line without width or height counts, a transparent thing does not. */
export function isDrawn(element: Element, orInside?: string): boolean {
  const style = element.ownerDocument.defaultView?.getComputedStyle(element)
  if (!style || style.display === 'none' || style.visibility === 'hidden') return false
  if (style.opacity === '0') return false
  const { width, height } = element.getBoundingClientRect()
  if (width > 0 || height > 0) return true
  const around = orInside ? element.closest(orInside) : null
  return around !== null && around !== element && isDrawn(around)
}

export function visibleDocuments(): Document[] {
  return reachableDocuments().filter((page) => page.body && isVisibleDocument(page))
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

export interface ButtonRule {
  /** When no button says just the text, one may say this much more. */
  furtherSigns?: number
  isSeen?(element: Element): boolean
}

/** The portal's first visible button with this text or tooltip; of a label, the link around it. */
export function findButton(
  text: string,
  within: ParentNode,
  { furtherSigns = 0, isSeen = isVisible }: ButtonRule = {},
): HTMLElement | undefined {
  const wanted = withoutBlanks(text)
  const labelOf = (button: HTMLElement) => textOf(button) || withoutBlanks(button.title)
  const near = listButtons(within).filter((button) => {
    const label = labelOf(button)
    return label.includes(wanted) && label.length <= wanted.length + furtherSigns && isSeen(button)
  })
  const found = near.find((button) => labelOf(button) === wanted) ?? near[0]
  return found?.closest<HTMLElement>('a, button, .l-btn') ?? found
}

/** Without those of our own tools. */
export function listButtons(within: ParentNode): HTMLElement[] {
  return selectAll(within, BUTTONS).filter((button) => !button.matches('[data-tool-button]'))
}

export function selectAll<Found extends Element = HTMLElement>(
  within: ParentNode,
  selector: string,
) {
  return [...within.querySelectorAll<Found>(selector)]
}

/** What a person can read there, without any blanks. It makes the browser lay the page out. */
export function readableTextOf(element: HTMLElement | null | undefined): string {
  return withoutBlanks(shownTextOf(element ?? null) || element?.textContent)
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

export function fire(element: Element, ...types: string[]) {
  for (const type of types) {
    const Kind = type.endsWith('click') ? MouseEvent : Event
    element.dispatchEvent(new Kind(type, { bubbles: true, cancelable: true }))
  }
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

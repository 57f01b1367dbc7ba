import type { ViewBox, ViewHint } from '../../shared/portal/views.ts'

declare function tellShell(hint: string): void

/**
 * Runs in every frame of a view, so it can use nothing from outside itself. It tells what a browser
 * shows beside the page's picture: lists, pickers, tooltips, the pointer's shape and the title.
 */
export function watchPage() {
  const PICKER_TYPES = ['date', 'month', 'week', 'time', 'datetime-local', 'color']
  const PICKER_BUTTON_WIDTH = 28
  const tell = (hint: ViewHint) => tellShell(JSON.stringify(hint))
  let chooser: HTMLSelectElement | HTMLInputElement | undefined
  let lastTitle = ''

  function boxOf(element: Element): ViewBox | undefined {
    let { x, y, width, height } = element.getBoundingClientRect()
    for (let view: Window = window; view !== view.parent; view = view.parent) {
      const frame = view.frameElement
      if (!frame) return undefined
      x += frame.getBoundingClientRect().x + frame.clientLeft
      y += frame.getBoundingClientRect().y + frame.clientTop
    }
    return { x, y, width, height }
  }

  function openList(event: Event) {
    const [select] = event.composedPath()
    if (!(select instanceof HTMLSelectElement)) return
    if (select.multiple || select.size > 1 || select.matches(':disabled')) return
    event.preventDefault()
    select.focus()
    chooser = select
    const options = [...select.options].map((option) => ({
      label: option.label,
      isDisabled: option.matches(':disabled, [hidden]'),
    }))
    tell({ kind: 'list', options, selectedIndex: select.selectedIndex, box: boxOf(select) })
  }

  function openPicker(event: MouseEvent) {
    const [input] = event.composedPath()
    if (!(input instanceof HTMLInputElement) || !PICKER_TYPES.includes(input.type)) return
    const isOnButton = input.getBoundingClientRect().right - event.clientX < PICKER_BUTTON_WIDTH
    if (input.readOnly || !(isOnButton || input.type === 'color')) return
    event.preventDefault()
    chooser = input
    const { type, value, min, max } = input
    tell({ kind: 'picker', type, value, min, max, box: boxOf(input) })
  }

  function choose(value: string) {
    if (chooser instanceof HTMLSelectElement) {
      if (chooser.selectedIndex === Number(value)) return
      chooser.selectedIndex = Number(value)
    } else if (chooser) chooser.value = value
    for (const type of ['input', 'change'])
      chooser?.dispatchEvent(new Event(type, { bubbles: true }))
  }

  function onKey(event: KeyboardEvent) {
    const { key, altKey } = event
    if ([' ', 'F4', 'Enter'].includes(key) || (altKey && key.startsWith('Arrow'))) openList(event)
  }

  function tellPointer({ target }: MouseEvent) {
    if (!(target instanceof Element)) return
    const { cursor } = getComputedStyle(target)
    tell({
      kind: 'pointer',
      cursor: cursor === 'auto' && target.matches(':read-write') ? 'text' : cursor,
      tooltip: target.closest('[title]')?.getAttribute('title') ?? '',
    })
  }

  function tellCaret({ target }: FocusEvent) {
    if (target instanceof Element) tell({ kind: 'caret', box: boxOf(target) })
  }

  function tellCopied({ clipboardData, target }: ClipboardEvent) {
    if (target instanceof HTMLInputElement && target.type === 'password') return
    const text = clipboardData?.getData('text/plain') || String(getSelection())
    if (text) tell({ kind: 'copied', text })
  }

  function tellTitle() {
    if (window !== top || document.title === lastTitle) return
    lastTitle = document.title
    tell({ kind: 'title', title: lastTitle })
  }

  const onPress = (event: MouseEvent) => event.button === 0 && openList(event)

  function listen() {
    addEventListener('mousedown', onPress, true)
    addEventListener('keydown', onKey, true)
    addEventListener('click', openPicker, true)
    addEventListener('mouseover', tellPointer, true)
    addEventListener('focusin', tellCaret, true)
    addEventListener('copy', tellCopied)
    addEventListener('cut', tellCopied)
  }

  listen()
  // `document.open()` drops every listener; adding the same ones again changes nothing.
  new MutationObserver(listen).observe(document, { childList: true })
  if (window === top)
    new MutationObserver(tellTitle).observe(document, { childList: true, subtree: true })
  Object.assign(globalThis, { choose })
}

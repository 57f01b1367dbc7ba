/**
 * What is busy is `inert`: it looks as before, but takes neither clicks nor keys. The browser drops
 * the focus with it; here the very element that had it gets it back.
 */

/** Where the focus was last taken from. */
let left: { part: HTMLElement; focused: HTMLElement } | undefined

/** For the whole window, once. */
export function returnFocusAfterWork() {
  new MutationObserver((changes) => {
    for (const { target } of changes) followFocus(target as HTMLElement)
  }).observe(document, { subtree: true, attributeFilter: ['inert'] })
  // It would step to the page behind a dialog.
  addEventListener('keydown', (event) => {
    if (event.key === 'Tab' && !hasFocus() && left?.part.checkVisibility()) event.preventDefault()
  })
}

function followFocus(part: HTMLElement) {
  const focused = document.activeElement as HTMLElement
  if (part.inert) {
    if (!part.contains(focused)) return
    left = { part, focused }
    // The browser does so only when it draws, and takes the next key until then.
    focused.blur()
  } else if (left?.part === part) {
    // A form that closes would take the keys meant for what comes after it.
    if (!hasFocus() && !part.closest('[class*="leave-active"]'))
      left.focused.focus({ preventScroll: true })
    left = undefined
  }
}

function hasFocus(): boolean {
  return document.activeElement !== document.body
}

/**
 * For a dialog or drawer, with `v-bind`: while it is busy, Esc and the shade do not close it either.
 * `close` is for one that does not simply go.
 */
export function heldOpen(isBusy: boolean, close = (hide: () => void): unknown => hide()) {
  return { inert: isBusy, beforeClose: (hide: () => void) => isBusy || close(hide) }
}

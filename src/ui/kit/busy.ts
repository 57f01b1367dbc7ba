/**
 * What is busy is `inert`: it looks as before, but takes neither clicks nor keys. The browser drops
 * the focus with it; here the very element that had it gets it back, also after a dialog.
 */

/** What had the focus, and all that lies around it: a button may go, and its row stay. */
type Place = HTMLElement[]

/** Where the focus was last taken from. */
let left: { part: HTMLElement; place: Place } | undefined
/** Where the focus was before each dialog took it. */
const openers = new WeakMap<Element, Place>()

/** For the whole window, once. */
export function returnFocusAfterWork() {
  new MutationObserver((changes) => {
    for (const { target } of changes) followFocus(target as HTMLElement)
  }).observe(document, { subtree: true, attributeFilter: ['inert'] })
  // It would step to the page behind a dialog.
  addEventListener('keydown', (event) => {
    if (event.key === 'Tab' && !hasFocus() && left?.part.checkVisibility()) event.preventDefault()
  })
  onDialog('trapped', (dialog) =>
    openers.set(dialog, hasFocus() ? focusedPlace() : (left?.place ?? [])),
  )
  // The library gives the focus back only from within the dialog, and only to the same element.
  onDialog('released', (dialog) => {
    if (dialog.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
    if (!hasFocus()) giveBack(openers.get(dialog) ?? [])
  })
}

/** By the events that the library sends to a dialog when it takes the focus and lets it go. */
export function onDialog(change: 'trapped' | 'released', hear: (dialog: Element) => void) {
  const hearDialog = ({ target }: Event) => {
    if ((target as Element).closest('[aria-modal]')) hear(target as Element)
  }
  addEventListener(`focus-trap.focus-after-${change}`, hearDialog, true)
}

function followFocus(part: HTMLElement) {
  if (part.inert) {
    if (!part.contains(document.activeElement)) return
    left = { part, place: focusedPlace() }
    // The browser does so only when it draws, and takes the next key until then.
    left.place[0].blur()
  } else if (left?.part === part) {
    const { place } = left
    left = undefined
    // A form that closes would take the keys meant for what comes after it.
    if (!hasFocus() && !part.closest('[class*="leave-active"]')) giveBack(place)
  }
}

function focusedPlace(): Place {
  const place: Place = []
  for (let part = document.activeElement; part; part = part.parentElement)
    place.push(part as HTMLElement)
  return place
}

/** At once, or when the work around it has ended. */
function giveBack(place: Place) {
  const part = place[0]?.closest<HTMLElement>('[inert]')
  if (part) left = { part, place }
  else for (const element of place) if (!hasFocus()) element.focus({ preventScroll: true })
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

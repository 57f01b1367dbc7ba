/** A second click, double or only impatient, is meant for what the first one has hit. */

import type { ObjectDirective } from 'vue'
import { onDialog } from './busy.ts'

/** Longer than a double click takes, and an impatient hand. */
const SECOND_CLICK_MS = 500
/** So long after a dialog has gone its button may still be pressed: it was slow, and seemed dead. */
const IMPATIENT_MS = 5000
/** A hand that only presses moves the pointer by less. */
const RESTING_PX = 6

/** One that is fading does nothing. */
const DIALOG_BUTTON = '[aria-modal="true"] button:not([class*="leave-active"] *)'
const PAGE_ROW = ':is(tbody tr, li):not([aria-modal="true"] *)'

/** For a button that appears where another stood. */
export const vReplacement: ObjectDirective<HTMLElement> = {
  mounted(button) {
    button.inert = true
    // The time runs from when the button can be seen, however late it is drawn.
    requestAnimationFrame(() =>
      requestAnimationFrame(() =>
        setTimeout(() => {
          button.inert = false
        }, SECOND_CLICK_MS),
      ),
    )
  },
}

/**
 * For the whole window, once: a list has closed under the pointer or shows other options there, the
 * first half has moved a table's rows, or a dialog has gone from over them.
 */
export function endSecondClicksInLists() {
  let hit: Element | null = null
  /** The last press at a dialog's button, until the pointer leaves it or the rows are scrolled. */
  let dialogPress: MouseEvent | undefined
  let dialogGoneAt = 0
  let isStray = false

  function isMeantForFirst(press: MouseEvent) {
    const target = press.target as Element
    // With each further press the hand slips a little.
    if (dialogPress || target.closest(DIALOG_BUTTON)) dialogPress = press
    const isForDialog = dialogPress && press.timeStamp - dialogGoneAt < IMPATIENT_MS
    if (isForDialog && target.closest(PAGE_ROW)) return true
    if (press.detail > 1) return !!hit && !hit.contains(target)
    hit = target.closest('.el-popper li, .el-popper, .long-table tr')
    return false
  }

  onDialog('released', () => {
    dialogGoneAt = performance.now()
  })
  addEventListener('mousemove', ({ x, y }) => {
    if (dialogPress && Math.hypot(x - dialogPress.x, y - dialogPress.y) > RESTING_PX)
      dialogPress = undefined
  })
  addEventListener('wheel', () => {
    dialogPress = undefined
  })
  for (const half of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    addEventListener(
      half,
      (event) => {
        // Only where it is pressed counts: a list's scroll bar may be let go beside the list.
        if (half === 'mousedown') isStray = isMeantForFirst(event)
        // A key clicks too, but without a press.
        if (!isStray || !event.detail) return
        event.preventDefault()
        event.stopImmediatePropagation()
      },
      true,
    )
}

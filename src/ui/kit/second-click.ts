/** A second click, double or only impatient, is meant for what the first one has hit. */

import type { ObjectDirective } from 'vue'

/** Longer than a double click takes, and an impatient hand. */
const SECOND_CLICK_MS = 500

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
 * For the whole window, once: a list has closed under the pointer or shows other options there, or
 * the first half has moved a table's rows.
 */
export function endDoubleClicksInLists() {
  let hit: Element | null = null
  let isStray = false
  for (const half of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    addEventListener(
      half,
      (event) => {
        const isSecond = event.detail > 1
        // Only where it is pressed counts: a list's scroll bar may be let go beside the list.
        if (half === 'mousedown') {
          const target = event.target as Element
          if (!isSecond) hit = target.closest('.el-popper li, .el-popper, .long-table tr')
          isStray = isSecond && !!hit && !hit.contains(target)
        }
        if (!isStray || !isSecond) return
        event.preventDefault()
        event.stopImmediatePropagation()
      },
      true,
    )
}

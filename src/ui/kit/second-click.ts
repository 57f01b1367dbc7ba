/** A second click, double or only impatient, is meant for what the first one has hit. */

import { type ObjectDirective, type Ref, ref, watch } from 'vue'

/** Longer than a double click takes, and an impatient hand. */
const SECOND_CLICK_MS = 500

/**
 * For a button that appears where another stood. The time runs from when it can be seen, however
 * late it is drawn.
 */
export const vReplacement: ObjectDirective<HTMLElement> = {
  mounted(button) {
    button.inert = true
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
 * True while a deed runs that leaves another row under the pointer, and until no second click can
 * follow, which would be meant for the first row. The buttons of the rows are `inert` as long.
 */
export function untilSecondClick(isRunning: () => boolean): Ref<boolean> {
  const isExpected = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(isRunning, (runs) => {
    clearTimeout(timer)
    if (runs) isExpected.value = true
    else
      timer = setTimeout(() => {
        isExpected.value = false
      }, SECOND_CLICK_MS)
  })
  return isExpected
}

/** For the whole window, once: a list has closed under the pointer, or shows other options there. */
export function endDoubleClicksInLists() {
  let option: Element | null = null
  for (const half of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    addEventListener(
      half,
      (event) => {
        const target = event.target as Element
        if (event.detail < 2) option = target.closest('.el-popper li, .el-popper')
        else if (option && !option.contains(target)) {
          event.preventDefault()
          event.stopImmediatePropagation()
        }
      },
      true,
    )
}

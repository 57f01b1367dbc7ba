/** A second click, double or only impatient, is meant for what the first one has hit. */

import { nextTick, type ObjectDirective } from 'vue'

/** Longer than a double click takes, and an impatient hand. */
const SECOND_CLICK_MS = 500

/** The time runs from when the part can be seen, however late it is drawn. */
function holdBack(part: HTMLElement) {
  part.inert = true
  requestAnimationFrame(() =>
    requestAnimationFrame(() =>
      setTimeout(() => {
        part.inert = false
      }, SECOND_CLICK_MS),
    ),
  )
}

/** For a button that appears where another stood. */
export const vReplacement: ObjectDirective<HTMLElement> = { mounted: holdBack }

/**
 * For a deed that takes rows away with its answer, however late that comes. The row that it was asked
 * of takes no other click meanwhile, and one that then comes under the resting pointer none for a moment.
 */
export async function takeRowAway(click: MouseEvent, deed: () => Promise<unknown>) {
  const row = rowOf(click.target)
  let pointer = click
  let aimed = row
  const follow = (move: MouseEvent) => {
    pointer = move
    aimed = rowOf(move.target)
  }
  const moving = new MutationObserver(() => {
    const next = rowOf(document.elementFromPoint(pointer.clientX, pointer.clientY))
    if (!next || next === aimed) return
    holdBack(next)
    aimed = next
  })
  if (row) row.inert = true
  addEventListener('mousemove', follow)
  moving.observe(document, { childList: true, subtree: true })
  try {
    await deed()
    await nextTick()
  } finally {
    moving.disconnect()
    removeEventListener('mousemove', follow)
    if (row) row.inert = false
  }
}

function rowOf(part: EventTarget | null) {
  return (part as Element | null)?.closest<HTMLElement>('tr, li')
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

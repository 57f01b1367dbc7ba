/**
 * A list closes up when a row goes, and grows while files are being recognised: a click then meets
 * another row than the one that it was aimed at.
 */

import { nextTick, watch } from 'vue'
import { confirmDeed } from './messages.ts'

/** Time enough to see that something has moved. */
const SEEN_AFTER_MS = 1000

const movedAt = new WeakMap<Element, number>()

/**
 * `lines` is all that moves rows when it changes, but for what the user asks to see: nobody aims at
 * what another order or another `search` brings before it is there.
 */
export function trackMoves(lines: () => unknown, search = () => '') {
  watch([lines, search] as const, async ([, search], [, lastSearch]) => {
    if (search !== lastSearch) return
    const before = rowsOnView()
    const lists = [...document.querySelectorAll<HTMLElement>('ul, .long-table')]
    const scrolled = lists.map((list) => list.scrollTop)
    await nextTick()
    for (const [index, list] of lists.entries()) keepScrolled(list, scrolled[index])
    for (const { row, list, top } of rowsOnView()) {
      const former = before.find((it) => it.row === row)
      const hasMoved = former
        ? former.top !== top
        : before.some((it) => it.list === list && it.top === top)
      if (hasMoved) movedAt.set(row, performance.now())
    }
  })
}

/** In a list that is at its end, the rows above the one that goes would slide down. */
function keepScrolled(list: HTMLElement, top: number) {
  list.style.paddingBottom = ''
  const missing = top - list.scrollTop
  // Many may go at once, and those that are left must be in sight.
  if (missing <= 0 || missing > list.clientHeight / 2) return
  list.style.paddingBottom = `${missing}px`
  list.scrollTop = top
}

function rowsOnView() {
  return [...document.querySelectorAll('tbody tr, li')]
    .filter((row) => row.checkVisibility())
    .map((row) => ({ row, list: row.parentElement, top: row.getBoundingClientRect().top }))
}

interface Aim {
  /** What the row is about. */
  target: string
  deed?: string
  /** What becomes of it. */
  outcome?: string
}

/**
 * For a deed that takes its row away. It asks where the row has just moved, and takes no second click
 * on the same row while it works.
 */
export async function actOnRow(click: MouseEvent, aim: Aim, work: () => Promise<unknown>) {
  const row = (click.target as Element).closest<HTMLElement>('tr, li') as HTMLElement
  const { target, deed = '删除', outcome = '' } = aim
  if (click.timeStamp - (movedAt.get(row) ?? Number.NEGATIVE_INFINITY) < SEEN_AFTER_MS) {
    const isMeant = await confirmDeed({
      title: '列表刚刚变动过',
      message: `您点到的是：${target}\n确定${deed}吗？${outcome}`,
      deed,
      isRemoval: deed === '删除',
    })
    // The key that has opened the question may be pressed once more when it closes.
    if (!isMeant) return movedAt.set(row, performance.now())
  }
  row.inert = true
  try {
    await work()
  } finally {
    row.inert = false
  }
}

/** For the whole window, once: a button that moves away between press and release was meant all the same. */
export function followPressedButtons() {
  let pressed: { button: Element; top: number } | undefined
  addEventListener(
    'mousedown',
    (press) => {
      const button = press.button ? null : (press.target as Element).closest('button')
      pressed = button ? { button, top: button.getBoundingClientRect().top } : undefined
    },
    true,
  )
  addEventListener(
    'mouseup',
    ({ target, clientX, clientY }) => {
      if (!pressed || pressed.button.contains(target as Element)) return
      const { button, top } = pressed
      const shift = button.getBoundingClientRect().top - top
      const met = document.elementFromPoint(clientX, clientY + shift)
      if (shift && button.contains(met)) (button as HTMLElement).click()
    },
    true,
  )
}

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
    await nextTick()
    for (const { row, list, top } of rowsOnView()) {
      const former = before.find((it) => it.row === row)
      const hasMoved = former
        ? former.top !== top
        : before.some((it) => it.list === list && it.top === top)
      if (hasMoved) movedAt.set(row, performance.now())
    }
  })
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
export async function actOnRow(click: MouseEvent, aim: Aim, work: () => unknown) {
  const row = (click.target as Element).closest<HTMLElement>('tr, li') as HTMLElement
  const { target, deed = '删除', outcome = '' } = aim
  if (click.timeStamp - (movedAt.get(row) ?? Number.NEGATIVE_INFINITY) < SEEN_AFTER_MS) {
    // The other half of a double click was meant for the row that was there.
    if (click.detail > 1) return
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

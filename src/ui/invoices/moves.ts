/** While files are being recognised the lines move by themselves, and a click meets another one. */

import { watch } from 'vue'
import type { StoredRow } from '../../shared/reimbursement/tables.ts'
import { confirmDeed } from '../kit/index.ts'

/** Time enough to see that something has moved. */
const SEEN_AFTER_MS = 1000

export function lineOfInvoice({ id }: StoredRow): string {
  return `发票 ${id}`
}

/**
 * `lines` has the keys of all lines, from the top of the page. Nobody aims at what another `search`
 * brings before it is there.
 */
export function trackMoves(lines: () => readonly string[], search = () => '') {
  const deleted = new Set<string>()
  let movedAt = Number.NEGATIVE_INFINITY

  function markMoved() {
    movedAt = performance.now()
  }

  watch([lines, search] as const, ([now, search], [before, lastSearch]) => {
    if (search !== lastSearch) return
    const present = new Set(now)
    // That the others close up is what the user expects of a deletion.
    const left = before.filter((line) => present.has(line) || !deleted.has(line))
    if (left.some((line, place) => line !== now[place])) markMoved()
  })

  return {
    markMoved,
    expectDeletion(line: string) {
      deleted.add(line)
    },
    /** Asks only where the user may have aimed at another line than `target`. */
    async confirmAim(target: string): Promise<boolean> {
      if (performance.now() - movedAt > SEEN_AFTER_MS) return true
      return confirmDeed({
        title: '列表刚刚变动过',
        message: `您点到的是：${target}\n确定删除吗？文件将移入回收站`,
        deed: '删除',
        isRemoval: true,
      })
    },
  }
}

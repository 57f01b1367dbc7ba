/*
 * Converts between typed page texts, sorted page numbers and the ranges given to a printer.
 */
import type { PageRange } from '../../shared/print/printers.ts'

/** The pages that a text such as “1-3,5” names, counted from 1; nothing stands for all pages. */
export function parsePrintPageRange(text: string, totalPages: number): number[] | undefined {
  if (!text.trim()) return undefined
  if (totalPages <= 0) throw new Error('当前视图没有可打印页面')
  const pages = new Set<number>()
  let isMalformed = false
  for (const part of text.split(/[,，]/).filter((part) => part.trim())) {
    // A single “5” gives start and end 5. In “2-” the end is an empty text, which `Number` turns
    // into 0, and the check below refuses it.
    const [start, end = start] = part.split(/[-~～]/).map(Number)
    if (![start, end].every((page) => Number.isInteger(page) && page > 0)) {
      // Only noted, so that a page beyond the last one in a later part is reported first.
      isMalformed = true
      continue
    }
    const last = Math.max(start, end)
    if (last > totalPages) throw new Error(`当前视图共 ${totalPages} 页，不能打印第 ${last} 页`)
    // “3-1” counts from 1 to 3, and the set drops pages named twice.
    for (let page = Math.min(start, end); page <= last; page++) pages.add(page)
  }
  if (isMalformed || !pages.size) throw new Error('打印页码格式不正确，请输入 1 或 1-2')
  return [...pages].sort((a, b) => a - b)
}

export function toPageRanges(pages?: readonly number[]): PageRange[] | undefined {
  // Ranges count from 0: page 3 becomes from 2 to 2. Undefined, for all pages, is passed on.
  return pages?.map((page) => ({ from: page - 1, to: page - 1 }))
}

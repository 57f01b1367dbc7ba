/** A data grid as it is drawn: each row in a frozen and a scrolling half, each cell with its field. */

import { withSingleBlanks } from '../../../../shared/text.ts'

export function cellOf(within: ParentNode, field: string): HTMLElement | undefined {
  return within.querySelector<HTMLElement>(`[field="${field}"]`) ?? undefined
}

/** A narrow cell shows a shortened text and has the whole one as its tooltip. */
export function cellText(row: ParentNode, field: string): string {
  const cell = cellOf(row, field)
  return withSingleBlanks(cell?.querySelector<HTMLElement>('[title]')?.title || cell?.textContent)
}

export function rowIndexOf(row: Element): number | undefined {
  const index = row.getAttribute('datagrid-row-index')?.match(/^\d+$/) ?? row.id.match(/(?<=-)\d+$/)
  return index ? Number(index[0]) : undefined
}

export function tickBoxOf(row: ParentNode | undefined): HTMLInputElement | undefined {
  return row?.querySelector<HTMLInputElement>('input[type=checkbox]') ?? undefined
}

/** Nothing for an empty text, and for one that is no number. */
export function readAmount(value: unknown): number | undefined {
  const text = String(value ?? '').replace(/[,￥元\s]/g, '')
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined
}

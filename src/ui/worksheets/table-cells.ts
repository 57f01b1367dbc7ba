import { h, type VNode } from 'vue'
import type { WorksheetColumn, WorksheetRecordRow } from '../../shared/worksheets.ts'
import { cellText, NO_VALUE } from './cells.ts'

/** The cells of the record table: plain elements, for scrolling draws hundreds of them at a time. */

export function valueCell(column: WorksheetColumn, row: WorksheetRecordRow): VNode {
  const text = cellText(column, row[column.columnName])
  if (text) return h('span', { class: 'text', title: text }, text)
  return h('span', { class: 'muted' }, isUnread(row) ? '' : NO_VALUE)
}

export function checkboxCell(
  checked: boolean,
  onChange: (isChecked: boolean) => void,
  attributes: Record<string, unknown> = {},
): VNode {
  const change = (event: Event) => onChange((event.target as HTMLInputElement).checked)
  // The whole cell takes the click: one beside the small box would open the record.
  return h('label', { class: 'checkbox', onClick: keepFromRow }, [
    h('input', { type: 'checkbox', checked, onChange: change, ...attributes }),
  ])
}

export function buttonsCell(deeds: Record<string, () => void>): VNode {
  const buttons = Object.entries(deeds).map(([name, onClick]) =>
    h('button', { type: 'button', onClick }, name),
  )
  return h('span', { class: 'buttons', onClick: keepFromRow }, buttons)
}

function keepFromRow(event: Event) {
  event.stopPropagation()
}

/** The table needs something with an id also where a row has not been read yet. */
export function withPlaceholders(
  rows: readonly (WorksheetRecordRow | undefined)[],
): (WorksheetRecordRow | { id: string })[] {
  return rows.map((row, position) => row ?? { id: `unread-${position}` })
}

export function isUnread({ id }: { id: unknown }): boolean {
  return typeof id === 'string' && id.startsWith('unread-')
}

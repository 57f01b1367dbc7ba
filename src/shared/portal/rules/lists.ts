/** What both rule libraries do with lists. */

import { distinct } from '../../lists.ts'
import { withSingleBlanks } from '../../text.ts'

const SEPARATORS = /[,\n，、;；]/

/** The items of a list, or of a text with separators, as they stand. */
export function itemsOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : String(value ?? '').split(SEPARATORS)
}

/** Without empty items and repeats. */
export function textList(value: unknown): string[] {
  return distinct(itemsOf(value).map(withSingleBlanks)).filter(Boolean)
}

export function listText(value: string | readonly string[]): string {
  return typeof value === 'string' ? value : value.join('，')
}

/** What `read` makes of each entry that it can use; of anything but a list, nothing. */
export function readEntries<Entry>(
  list: unknown,
  read: (value: unknown, position: number) => Entry | undefined,
): Entry[] {
  return Array.isArray(list) ? list.flatMap((value, position) => read(value, position) ?? []) : []
}

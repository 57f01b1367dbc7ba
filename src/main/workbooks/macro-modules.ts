import { CFB } from '@e965/xlsx'

/* Old workbooks list their macro modules among their sheets, though these have no cells. */

const SHEET_RECORD = 0x85
const END_RECORD = 0x0a
const MODULE_KIND = 6

/**
 * For the list of sheets of an xlsx. One entry that leads nowhere makes the reader guess the file of
 * every sheet from its position.
 */
export function withoutMacroModules(workbook: Buffer): Buffer {
  return Buffer.from(workbook.toString().replace(/<(\w+:)?sheet\b[^<>]*\s\w+:id=""[^<>]*\/>/g, ''))
}

/** The reader knows only one of the two kinds of macro sheet. */
export function withKnownMacroSheets(relations: Buffer): Buffer {
  return Buffer.from(relations.toString().replaceAll('/xlIntlMacrosheet"', '/xlMacrosheet"'))
}

/** `position` as the reader counts the sheets of an xls: by where their content lies. */
export function isMacroModule(xls: Buffer, position: number): boolean {
  const file = CFB.read(xls, { type: 'buffer' })
  const records = Buffer.from((CFB.find(file, 'Workbook') ?? CFB.find(file, 'Book'))?.content ?? [])
  const kindsByOffset = new Map<number, number>()
  for (let at = 0; at + 4 <= records.length; at += 4 + records.readUInt16LE(at + 2)) {
    const record = records.readUInt16LE(at)
    if (record === END_RECORD) break
    if (record === SHEET_RECORD) kindsByOffset.set(records.readUInt32LE(at + 4), records[at + 9])
  }
  const [, kind] = [...kindsByOffset].sort(([a], [b]) => a - b)[position] ?? []
  return kind === MODULE_KIND
}

import { END_RECORD, xlsRecords } from './xls-records.ts'

/* Old workbooks list their macro modules among their sheets, though these have no cells. */

const SHEET_RECORD = 0x85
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
  const kindsByOffset = new Map<number, number>()
  for (const { kind, content } of xlsRecords(xls)) {
    if (kind === END_RECORD) break
    if (kind === SHEET_RECORD) kindsByOffset.set(content.readUInt32LE(0), content[5])
  }
  const [, kind] = [...kindsByOffset].sort(([a], [b]) => a - b)[position] ?? []
  return kind === MODULE_KIND
}

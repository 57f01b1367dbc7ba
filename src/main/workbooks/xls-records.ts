import { CFB } from '@e965/xlsx'

const BEGIN_RECORD = 0x809
export const END_RECORD = 0x0a

/** The records of an xls one after the other, each with its kind and its content. */
export function* xlsRecords(xls: Buffer): Generator<{ kind: number; content: Buffer }> {
  const file = CFB.read(xls, { type: 'buffer' })
  const stream = Buffer.from((CFB.find(file, 'Workbook') ?? CFB.find(file, 'Book'))?.content ?? [])
  for (let at = 0; at + 4 <= stream.length; ) {
    const end = at + 4 + stream.readUInt16LE(at + 2)
    yield { kind: stream.readUInt16LE(at), content: stream.subarray(at + 4, end) }
    at = end
  }
}

/** A lost block reads as many empty records; some report writers put a single one into a sound sheet. */
const EMPTY_RECORDS_OF_LOSS = 8

/** An xls has no checksum, and the reader passes over a lost block together with its rows. */
export function hasLostBlock(xls: Buffer): boolean {
  let isInSheet = false
  let emptyRecords = 0
  for (const { kind, content } of xlsRecords(xls)) {
    if (kind === BEGIN_RECORD || kind === END_RECORD) isInSheet = kind === BEGIN_RECORD
    // Between the sheets, zeros are only padding.
    emptyRecords = isInSheet && kind === 0 && !content.length ? emptyRecords + 1 : 0
    if (emptyRecords === EMPTY_RECORDS_OF_LOSS) return true
  }
  return false
}

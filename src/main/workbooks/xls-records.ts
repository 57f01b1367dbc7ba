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

/** An xls has no checksum, and the reader passes over a lost block together with its rows. */
export function hasLostBlock(xls: Buffer): boolean {
  let isInSheet = false
  for (const { kind, content } of xlsRecords(xls)) {
    if (kind === BEGIN_RECORD || kind === END_RECORD) isInSheet = kind === BEGIN_RECORD
    // Between the sheets, zeros are only padding.
    if (isInSheet && kind === 0 && !content.length) return true
  }
  return false
}

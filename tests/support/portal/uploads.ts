import assert from 'node:assert/strict'
import { read, utils } from '@e965/xlsx'

export type UploadedRow = (string | number)[]

/** The rows of a workbook's first sheet. Fails unless it has that format and begins with these headers. */
export async function readUpload(
  file: unknown,
  format: 'xls' | 'xlsx',
  headers: readonly string[],
) {
  assert.ok(file instanceof File, 'no file')
  const bytes = Buffer.from(await file.arrayBuffer())
  assert.equal(
    bytes.toString('hex', 0, 2),
    format === 'xls' ? 'd0cf' : '504b',
    `no ${format} workbook`,
  )
  const { SheetNames, Sheets } = read(bytes)
  const [header, ...rows] = utils.sheet_to_json<UploadedRow>(Sheets[SheetNames[0]], {
    header: 1,
    defval: '',
    blankrows: false,
  })
  const names = header.map((cell) => String(cell).replace('*', ''))
  assert.deepEqual(names.slice(0, headers.length), headers, 'wrong layout')
  return { sheetName: SheetNames[0], names, rows }
}

export function centsOf(amounts: readonly unknown[]): number {
  return amounts.reduce<number>((sum, amount) => sum + Math.round(Number(amount || 0) * 100), 0)
}

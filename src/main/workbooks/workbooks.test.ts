/*
 * Feeds the workbook reader good, odd and damaged files and checks the texts, values and errors
 * that come back. Nearly all input is built in memory with one of two spreadsheet libraries, and
 * several tests then change single bytes or records by hand. Reads by path or buffer go through
 * the worker, while direct calls of the parser run in this process and show its own errors. Tests
 * that need a path share one temporary folder, which is removed after the last of them.
 */
import assert from 'node:assert/strict'
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { after, test } from 'node:test'
import { CFB, utils, write } from '@e965/xlsx'
import excel from 'exceljs'
import { encode } from 'iconv-lite'
import { ZipFile } from 'yazl'
import { createScriptedShell } from '../../../tests/support/scripted-shell.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'
import { useShell } from '../app/environment.ts'
import { packUncompressed, readCheckedArchive } from './archive.ts'
import {
  assertSafeImportArchive,
  cellValue,
  excelCellToValue,
  readExternalWorkbook,
  readWorkbookBuffer,
  readWorkbookModel,
} from './index.ts'
import { parseWorkbook } from './parse.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'workbooks-'))
useShell(createScriptedShell({ root: folder }))
after(() => rm(folder, { recursive: true }))

/**
 * Gives back the path, so that it can stand inside a read call. The refusal messages quote this
 * name, and a second file of the same name would overwrite the first.
 */
async function inFile(name: string, content: string | Uint8Array): Promise<string> {
  const file = path.join(folder, name)
  await writeFile(file, content)
  return file
}

/**
 * The 18-digit codes are strings because a JavaScript number is exact only up to about 9.007e15.
 * Several tests compare with the row count, three with the heading.
 */
const SALARIES = [
  ['姓名', '证件号码', '岗位工资'],
  ['张三', '110101199001010011', 1234.5],
  ['李四', '110101199001010038', 2100],
]

for (const bookType of ['xlsx', 'biff8', 'xlml', 'html', 'ods'] as const)
  test(`reads shown texts and numbers from ${bookType}`, async () => {
    const file = await inFile(`工资.${bookType}`, workbookBytes({ 在职工资: SALARIES }, bookType))
    const [sheet] = (await readExternalWorkbook(file)).sheets
    assert.deepEqual(sheet.rows[1], ['张三', '110101199001010011', '1234.5'])
    // `cellValue` falls back to the shown text where no number was kept, so strict equality with
    // 1234.5 proves that a real number came through. For html only the text is checked.
    if (bookType !== 'html') assert.equal(cellValue(sheet, 1, 2), 1234.5)
  })

test('text tables are read in either encoding, codes as they stand', async () => {
  // Once the CSV quoting is undone, the second field is `="001"`, the usual way to keep leading
  // zeros. The expected cell is 001, without equals sign or quotes.
  const csv = '姓名,编码,备注\r\n张三,"=""001""","甲,乙"\r\n'
  const files = {
    'gbk.CSV': encode(csv, 'gbk'),
    'gbk.xls': encode(csv, 'gbk'),
    'utf8.csv': csv,
    'marked.csv': `\uFEFF${csv}`,
  }
  for (const [name, content] of Object.entries(files)) {
    const [sheet] = (await readExternalWorkbook(await inFile(name, content))).sheets
    assert.deepEqual(sheet.rows, [
      ['姓名', '编码', '备注'],
      ['张三', '001', '甲,乙'],
    ])
  }
  // A string without a `type` is encoded as UTF-8 and read with code page 65001, so the encoding
  // need not be detected here.
  const [sheet] = (await readWorkbookBuffer(csv)).sheets
  assert.equal(sheet.rows[1][0], '张三')
})

test('cells show what a Chinese Excel shows', async () => {
  // Day 45717 is 1 March 2025, and the added .5 is noon. 4879 * 0.005 should be 24.395 but is held
  // slightly lower, so plain rounding would show 24.39 instead of 24.40; the row with 24.394 makes
  // sure that the correction does not lift values that are truly lower.
  const shown: [value: number, format: string, text: string][] = [
    [45717, 'm/d/yy', '2025/3/1'],
    [45717.5, 'm/d/yy h:mm', '2025/3/1 12:00'],
    [45717, 'yyyy"年"m"月"', '2025年3月'],
    [45717, 'yyyy年MM月', '2025年03月'],
    [45717, '[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy', '2025年3月1日'],
    [1, '000_ ', '001'],
    [1234.5, '#,##0.00', '1,234.50'],
    // Stored a trace below the half cent.
    [4879 * 0.005, '#,##0.00', '24.40'],
    [-4879 * 0.005, '0.00', '-24.40'],
    [24.394, '0.00', '24.39'],
    [622848001234567, 'General', '622848001234567'],
    [110101199001010000, 'General', '1.10101E+17'],
  ]
  const cells = shown.map(([v, z]) => ({ t: 'n' as const, v, z }))
  for (const bookType of ['xlsx', 'biff8'] as const) {
    const [sheet] = (await parseWorkbook(workbookBytes({ 表: [cells] }, bookType), {})).sheets
    assert.deepEqual(
      sheet.rows[0],
      shown.map(([, , text]) => text),
    )
  }
})

test('a last row far out is refused by its cell, unless it is only formatted', async () => {
  const book = new excel.Workbook()
  const sheet = book.addWorksheet('公办在职')
  sheet.addRows(SALARIES)
  // Writes the book anew at each call, so the second read sees the value set in between.
  const read = async () =>
    readWorkbookBuffer(new Uint8Array(await book.xlsx.writeBuffer()), { cellStyles: true })
  // The very last cell an xlsx sheet can have. With only a font it must not stretch the used
  // range; with a value it does, and filling out 1048576 rows by 16384 columns would exhaust
  // memory.
  const far = sheet.getCell('XFD1048576')
  far.font = { bold: true }
  assert.equal((await read()).sheets[0].rows[1][0], '张三')
  far.value = 'x'
  await assert.rejects(read(), /工作表“公办在职”的内容一直到 XFD1048576 单元格/)
})

test('a text cell gives its text, whatever its format', async () => {
  const numbers = ['110101199003070011', '11010119900307002X']
  const cells = numbers.map((v) => ({ t: 's' as const, v, z: '[$-804]@' }))
  for (const bookType of ['xlsx', 'biff8'] as const) {
    const [sheet] = (await parseWorkbook(workbookBytes({ 表: [cells] }, bookType), {})).sheets
    assert.deepEqual(sheet.rows, [numbers])
  }
})

test('an empty record in an xls is no lost block, a run of them is', async () => {
  const file = CFB.read(workbookBytes({ 表: SALARIES }, 'biff8'), { type: 'buffer' })
  const stream = CFB.find(file, 'Workbook')
  // A copy of the stream, so that each call below inserts its zeros into the original records and
  // not into the result of the call before.
  const records = Buffer.from(stream?.content ?? [])
  // Behind the beginning of the sheet, the second such record.
  const beginning = records.indexOf(Buffer.from([0x09, 0x08]), 4)
  // A record is two bytes of type, two of length, then its data. Adding 4 and the length therefore
  // lands exactly on the border before the next record.
  const at = beginning + 4 + records.readUInt16LE(beginning + 2)
  // Four zero bytes form one record of type 0 and length 0; 64 bytes form sixteen in a row.
  const withEmptyBytes = (count: number) => {
    const parts = [records.subarray(0, at), Buffer.alloc(count), records.subarray(at)]
    const content = Buffer.concat(parts)
    // The size must change along with the content, since the container is written anew from this
    // entry.
    Object.assign(stream ?? {}, { content, size: content.length })
    return parseWorkbook(Buffer.from(CFB.write(file, { type: 'buffer' })), {})
  }
  assert.equal((await withEmptyBytes(4)).sheets[0].rows.length, SALARIES.length)
  await assert.rejects(withEmptyBytes(64), /block lost/)
})

test('an xls may fill up a cell with NUL characters', async () => {
  const { sheets } = await parseWorkbook(workbookBytes({ 表: [['姓名\0\0']] }, 'biff8'), {})
  assert.deepEqual(sheets[0].rows, [['姓名']])
})

test('a macro module among the sheets is passed over', async () => {
  const parts = await readCheckedArchive(workbookBytes({ 表: SALARIES }))
  const module = '<sheets><sheet name="模块1" sheetId="9" state="veryHidden" r:id=""/>'
  const list = String(parts.get('xl/workbook.xml')).replace('<sheets>', module)
  const xlsx = await packUncompressed(parts.set('xl/workbook.xml', Buffer.from(list)))

  const xls = workbookBytes({ 表: SALARIES, Module1: [] }, 'biff8')
  // In the sheet's directory record the name follows eight bytes: four for the position of the
  // sheet, then one each for visibility, kind, name length and name flags.
  const entry = xls.indexOf(Buffer.from('Module1', 'utf16le')) - 8
  xls.fill(0, entry, entry + 4)
  // With its position zeroed but its kind still that of a worksheet, the entry counts as a lost
  // sheet. Only kind 6, a macro module, lets it be passed over.
  await assert.rejects(parseWorkbook(xls, {}), /sheet missing/)
  xls[entry + 5] = 6

  for (const bytes of [xlsx, xls]) {
    const { sheets } = await parseWorkbook(bytes, {})
    assert.deepEqual(
      sheets.map(({ name, rows }) => [name, rows.length]),
      [['表', 3]],
    )
  }
})

test('a workbook that counts its days from 1904 shows the same dates', async () => {
  // The two day counts lie 1462 days apart: 45717 - 1462 = 44255, again 1 March 2025.
  const sheet = utils.aoa_to_sheet([[{ t: 'n', v: 44255, z: 'm/d/yy' }]])
  const book = {
    SheetNames: ['表'],
    Sheets: { 表: sheet },
    Workbook: { WBProps: { date1904: true } },
  }
  const { sheets } = await parseWorkbook(write(book, { type: 'buffer' }), {})
  assert.deepEqual(sheets[0].rows, [['2025/3/1']])
})

test('a formula that failed or was saved without its result is no amount', async () => {
  const book = new excel.Workbook()
  book
    .addWorksheet('表')
    .addRows([
      [
        { formula: 'B1*2' },
        { formula: '1/0', result: { error: '#DIV/0!' } },
        { formula: '1+1', result: 2 },
      ],
    ])
  // A missing result gives null and a failure without `error`; a failed one also keeps its error
  // as shown text. The good formula is not listed.
  const [sheet] = (await readWorkbookBuffer(new Uint8Array(await book.xlsx.writeBuffer()))).sheets
  assert.deepEqual(sheet.rows[0], [null, '#DIV/0!', '2'])
  assert.deepEqual(sheet.failedCells, [
    { row: 0, column: 0 },
    { row: 0, column: 1, error: '#DIV/0!' },
  ])
})

test('no flipped bit of an xlsx changes what is read', async () => {
  const good = workbookBytes({ 在职工资: SALARIES })
  const content = JSON.stringify(await parseWorkbook(good, {}))
  let refused = 0
  // 97 leaves 1 when divided by 8, so each step also moves to the next bit within the byte: bit 97
  // is bit 1 of byte 12, bit 194 is bit 2 of byte 24.
  for (let bit = 0; bit < good.length * 8; bit += 97) {
    const damaged = Buffer.from(good)
    damaged[bit >> 3] ^= 1 << (bit & 7)
    const read = await parseWorkbook(damaged, {}).then(JSON.stringify, () => undefined)
    if (read === undefined) refused += 1
    else assert.equal(read, content, `bit ${bit}`)
  }
  // Without this the test would also pass if damage were hardly ever noticed.
  assert.ok(refused > 500)
})

test('a line break after the end of a downloaded xlsx is no damage', async () => {
  const download = Buffer.concat([workbookBytes({ 表: SALARIES }), Buffer.from('\r\n')])
  assert.equal((await parseWorkbook(download, {})).sheets[0].rows.length, 3)
})

test('the archive check compares checksums and passes what is no archive', async () => {
  const good = workbookBytes({ 在职工资: SALARIES })
  await assertSafeImportArchive(await inFile('good.xlsx', good), 'Excel 文件')
  await assertSafeImportArchive(await inFile('ab.xls', 'ab'), 'Excel 文件')
  // The name has 24 characters, so the flipped bit lies 16 bytes behind its end. The intact file
  // is already on disk by then.
  good[good.indexOf('xl/worksheets/sheet1.xml') + 40] ^= 1
  await assert.rejects(assertSafeImportArchive(await inFile('bad.xlsx', good), 'Excel 文件'))
})

/**
 * Office keeps a password-protected workbook as an encrypted stream of this name inside a compound
 * file, so no real encryption is needed here.
 */
const encrypted = CFB.utils.cfb_new()
CFB.utils.cfb_add(encrypted, '/EncryptedPackage', Buffer.alloc(64))

/**
 * Each file is made by a function, so it is built only when its own test runs.
 */
const refusals: [what: string, file: () => Promise<string>, message: RegExp][] = [
  [
    'a damaged file',
    () => inFile('坏.xlsx', workbookBytes({ 表: SALARIES }).fill(7, 300, 400)),
    /^“坏\.xlsx”已损坏/,
  ],
  [
    'an empty file',
    () => inFile('空.xlsx', Buffer.alloc(0)),
    /^“空\.xlsx”已损坏.*（文件为 0 字节）$/,
  ],
  ['something else under the name', () => inFile('图.xlsx', Buffer.alloc(99)), /^“图\.xlsx”已损坏/],
  [
    'a file with a password',
    () => inFile('密.xlsx', CFB.write(encrypted, { type: 'buffer' })),
    /^“密\.xlsx”设有打开密码.*撤销工作簿保护.*另存为/,
  ],
  [
    'content that unpacks to far more than it is',
    () =>
      inFile('炸弹.xlsx', Buffer.alloc(0)).then((file) => pack(file, Buffer.alloc(65 * 2 ** 20))),
    /^Excel 文件解压后过大$/,
  ],
  [
    'too many entries',
    () => inFile('多.xlsx', '').then((file) => pack(file, ...Array(2049).fill(Buffer.alloc(0)))),
    /^Excel 文件包含的压缩条目过多$/,
  ],
  [
    'a file of 200 MB',
    async () => {
      const file = await inFile('大.xlsx', '')
      // Extends the empty file to its full length without producing 200 MB of data in memory.
      await truncate(file, 200 * 2 ** 20)
      return file
    },
    /^Excel 文件过大（200\.0 MB），最多允许 128\.0 MB$/,
  ],
  [
    'a sheet with far too many rows',
    () => inFile('长.csv', '1\n'.repeat(200_001)),
    /^工作表“Sheet1”的内容一直到 A200001 单元格/,
  ],
]
for (const [what, file, message] of refusals)
  test(`refuses ${what} and reads the next`, async () => {
    await assert.rejects(readExternalWorkbook(await file()), { message })
    // A refusal inside the worker must still give back its slot. With two slots, two lost ones
    // would leave every later read waiting.
    const next = await readWorkbookBuffer(workbookBytes({ 表: SALARIES }).toString('base64'), {
      type: 'base64',
    })
    assert.equal(next.sheets[0].rows.length, 3)
  })

test('the cell model gives plain values', async () => {
  const book = new excel.Workbook()
  book.addWorksheet('科目').addRow([new Date('2025-03-01'), { formula: '1+1', result: 2 }, '甲'])
  // Assigning `model` on an exceljs workbook rebuilds its worksheets, which is why the cells can
  // be fetched from it afterwards.
  const target = new excel.Workbook()
  const file = await inFile('科目.xlsx', new Uint8Array(await book.xlsx.writeBuffer()))
  await readWorkbookModel(file, target)
  const cells = [1, 2, 3].map((column) => target.worksheets[0].getRow(1).getCell(column).value)
  assert.deepEqual(cells.map(excelCellToValue), ['2025-03-01', 2, '甲'])
  // A run without text counts as empty and does not put "undefined" into the result.
  assert.equal(excelCellToValue({ richText: [{ text: '甲' }, {}, { text: '乙' }] }), '甲乙')
  assert.equal(excelCellToValue({ text: { richText: [{ text: '甲' }] }, hyperlink: 'a' }), '甲')
  assert.equal(excelCellToValue({ error: '#N/A' }), null)
  // The result is absent here because it may have been 0, so the cell gives null and not a guessed
  // number.
  assert.equal(excelCellToValue({ formula: 'A1-A1' }), null)
})

/**
 * Replaces whatever stands at the path with a zip whose entries are named 0.xml, 1.xml and so on.
 */
async function pack(file: string, ...contents: Buffer[]): Promise<string> {
  const zip = new ZipFile()
  contents.forEach((content, index) => {
    zip.addBuffer(content, `${index}.xml`)
  })
  // The output stream finishes only after this call; without it the write below would never
  // complete.
  zip.end()
  await writeFile(file, zip.outputStream)
  return file
}

/*
 * Runs parseInvoiceFile on invented files in one temporary folder and checks the fields, or the
 * reason why there are none. Two tables drive many of the cases: sameInvoice puts one invoice into
 * several formats and expects the same values, unreadable pairs a file with the error it must
 * give. Some names disagree with the contents, so that the reader has to be chosen by what the
 * file holds. Fixtures are built with top-level await before the tests that need them are
 * registered.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { after, test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import {
  classicInvoiceLines,
  inventInvoice,
  ofdBytes,
  PNG_BYTES,
  pdfBytes,
  pdfOfLines,
  zipBytes,
} from '../../../../tests/support/invoice-files.ts'
import { parseInvoiceFile } from './invoice-file.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'invoice-file-'))
after(() => rmSync(folder, { recursive: true }))

/**
 * Writes the bytes under the given name and parses them. A name used twice would overwrite the
 * earlier file, so cases need names of their own.
 */
async function parse(name: string, bytes: Buffer | Uint8Array | string) {
  writeFileSync(path.join(folder, name), bytes)
  return parseInvoiceFile(path.join(folder, name))
}

const invoice = inventInvoice(0, { seller: '万年办公用品有限公司元和分公司' })
const special = { ...invoice, title: '电子发票（增值税专用发票）' }
/**
 * digital.zip holds an OFD and special-pdf.ofd a PDF: a reader chosen by the ending would fail on
 * both.
 */
const sameInvoice: [name: string, bytes: Buffer][] = [
  ['custom.ofd', await ofdBytes(invoice)],
  ['attached.ofd', await ofdBytes(invoice, 'attached')],
  ['xbrl.ofd', await ofdBytes(invoice, 'xbrl')],
  ['digital.zip', await ofdBytes(invoice, 'digital')],
  ['digital.pdf', pdfBytes(invoice)],
  ['rotated.pdf', pdfBytes(invoice, { isRotated: true })],
  ['special-pdf.ofd', pdfBytes(special)],
]
for (const [name, bytes] of sameInvoice)
  test(`reads number, date, seller and amounts from ${name}`, async () => {
    const { fields, results } = await parse(name, bytes)
    assert.deepEqual(results[0].errors, [])
    assert.deepEqual(
      [fields.invoiceNo, fields.issueDate, fields.payee],
      ['24442000000012345678', '2024-03-05', '万年办公用品有限公司元和分公司'],
    )
    // The amount in capitals is expected just where the name contains pdf, which special-pdf.ofd
    // does as well. A new PDF case needs pdf in its name.
    assert.deepEqual(
      [fields.amountWithoutTax, fields.taxAmount, fields.totalAmount, fields.totalAmountCn],
      ['100.00', '13.00', '113.00', name.includes('pdf') ? '壹佰壹拾叁圆整' : undefined],
    )
  })

test('reads an older PDF by its labels, and rates it', async () => {
  const lines = classicInvoiceLines(inventInvoice(0, { sellerBank: '澄阜农商银行 6200 11' }))
  const parsed = await parse('classic.pdf', pdfOfLines(lines))
  assert.deepEqual(parsed.fields, {
    invoiceType: '增值税普通发票',
    invoiceCode: '032002400111',
    invoiceNo: '12345678',
    issueDate: '2024-03-05',
    amountWithoutTax: '100.00',
    taxAmount: '13.00',
    totalAmount: '113.00',
    totalAmountCn: '壹佰壹拾叁圆整',
    buyerName: '澄阜县青禾实验学校',
    buyerTaxNo: '12320000000000001A',
    sellerName: '澄阜县云帆文具店',
    sellerTaxNo: '92320000MA0000002B',
    sellerBankAccount: '澄阜农商银行 6200 11',
    payee: '澄阜县云帆文具店',
    drawer: '沈知远',
    items: [{ name: '*纸制品*复印纸', amount: '100.00', taxAmount: '13.00', taxRate: '13%' }],
  })
  // The source's own confidence, 0.95, and that of the merged result, 0.99, are separate values.
  assert.deepEqual(
    [parsed.results[0].confidence, parsed.confidence, parsed.meta.tier, parsed.verify_status],
    [0.95, 0.99, 'B', 'auto'],
  )
})

// a.xml closes with the wrong tag, so its date can come only from the scan of the plain text. In
// b.xml item 2 stands before item 1, and the result must follow the numbers. The name quoted
// within the remark must not become the drawer.
test('reads items and short keys from an OFD, also beside a document that does not parse', async () => {
  const values = { 明细2名称: '墨水', 项目1名称: '纸', 项目1金额: '5', item1TaxAmount: '0.65' }
  const data = Object.entries(values).map(([key, value]) => `<v Key="${key}" Value="${value}"/>`)
  const { fields, results } = await parse(
    'items.ofd',
    await zipBytes({
      'a.xml': '<a><kprq>20240305</kprq></b>',
      'b.xml': `<b>${data.join('')}<Note>代开企业名称：顾明山</Note><NoteCount>1</NoteCount></b>`,
    }),
  )
  assert.match(results[0].errors.join(), /^a\.xml XML 解析失败：/)
  assert.deepEqual(fields.items, [
    { name: '纸', amount: '5.00', taxAmount: '0.65' },
    { name: '墨水' },
  ])
  assert.deepEqual(
    [fields.issueDate, fields.drawer, fields.remarks],
    ['2024-03-05', undefined, '代开企业名称：顾明山'],
  )
})

/** As offices merge them: one after another, or two on a sheet. */
async function merged(invoices: Buffer[], { onOnePage = false } = {}): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const pages = await Promise.all(invoices.map((bytes) => document.embedPdf(bytes)))
  // embedPdf gives a list of pages for each file, of which the first is drawn.
  for (const [index, [page]] of pages.entries()) {
    // The first invoice needs a new sheet in either case, as there is no page 0 before it.
    const isNewPage = !onOnePage || !index
    const sheet = isNewPage ? document.addPage([595, 842]) : document.getPage(0)
    // On a shared sheet the second invoice is drawn 420 points up, about half of the 842.
    sheet.drawPage(page, { y: onOnePage ? index * 420 : 0 })
  }
  return document.save()
}

// The first file repeats one invoice on two pages, so the same number is found twice and counts
// once. The second has a foreign number, 87654321, in its remark, which must neither count as a
// second invoice nor replace 12345678.
test('an invoice of several pages is one, whatever other number its remark quotes', async () => {
  const lines = classicInvoiceLines(
    inventInvoice(0, { remarks: '原增值税普通发票 发票号码：87654321' }),
  )
  const files = [[pdfBytes(invoice), pdfBytes(invoice)], [pdfOfLines(lines)]]
  // Both files are parsed at the same time, hence the index in their names.
  const numbers = await Promise.all(
    files.map(async (pages, at) => (await parse(`one-${at}.pdf`, await merged(pages))).fields),
  )
  assert.deepEqual(
    numbers.map(({ invoiceNo }) => invoiceNo),
    ['24442000000012345678', '12345678'],
  )
})

const two = [pdfBytes(invoice), pdfBytes(inventInvoice(1))]
/**
 * Two documents in one OFD with different numbers. Put into the template below, the array is
 * joined with a comma, which is mere text between the elements.
 */
const twoDocuments = ['24442000000012345678', '24442000000012345679'].map(
  (number) => `<DocBody><CustomData Name="发票号码">${number}</CustomData></DocBody>`,
)
const locked = await PDFDocument.load(pdfBytes(invoice))
locked.encrypt({ userPassword: 'a', ownerPassword: 'b' })
/**
 * 3000 entries are above the 2048 that the expected message allows.
 */
const manyEntries = Object.fromEntries(Array.from({ length: 3000 }, (_, at) => [`${at}.xml`, '']))
const wrongChecksum = await ofdBytes(invoice)
// PK\x01\x02 opens an entry in the ZIP's central directory, and its checksum starts at byte 16.
// Flipping one bit leaves the data whole but no longer matching the checksum.
wrongChecksum[wrongChecksum.indexOf('PK\x01\x02') + 16] ^= 1
const bomb = await ofdBytes(invoice)
// Byte 24 of the same header holds the unpacked size. The entry now claims 2 ** 30 bytes, 1 GiB,
// though the file stays small.
bomb.writeUInt32LE(2 ** 30, bomb.indexOf('PK\x01\x02') + 24)
/**
 * other.zip and empty.ofd have the same content and differ in their ending, which alone changes
 * the reason given.
 */
const unreadable: [name: string, bytes: Uint8Array, reason: RegExp][] = [
  ['picture.dat', PNG_BYTES, /^图片发票需要手工录入/],
  ['plain', Buffer.from('文字'), /^暂不支持的文件类型：unknown$/],
  ['other.zip', await zipBytes({ 'a.txt': '' }), /^暂不支持的文件类型：\.zip$/],
  ['scan.pdf', pdfOfLines([]), /^PDF 未抽取到文本/],
  ['cut.pdf', pdfBytes(invoice).subarray(0, 900), /^PDF 已损坏/],
  ['locked.pdf', await locked.save(), /^PDF 设有密码/],
  ['empty.ofd', await zipBytes({ 'a.txt': '' }), /^OFD 内未找到 XML 文件/],
  ['many.ofd', await zipBytes(manyEntries), /^OFD 发票包含的文件过多，最多允许 2048 个条目$/],
  ['bomb.ofd', bomb, /解压后过大/],
  ['damaged.ofd', wrongChecksum, /内容已损坏/],
  ['two-pages.pdf', await merged(two), /^文件里有 2 张发票（号码 \d+78、\d+79）/],
  ['one-sheet.pdf', await merged(two, { onOnePage: true }), /^文件里有 2 张发票/],
  ['two.ofd', await zipBytes({ 'OFD.xml': `<OFD>${twoDocuments}</OFD>` }), /^文件里有 2 张发票/],
  ['text.ofd', await zipBytes({ 'a.xml': `<a>${'字'.repeat(1e6)}</a>` }), /超过 100 万字/],
]
for (const [name, bytes, reason] of unreadable)
  test(`says why ${name} gives no fields`, async () => {
    // Parsing must not reject here: the reason comes as an error in an ordinary result without
    // fields.
    const { fields, results, confidence } = await parse(name, bytes)
    assert.deepEqual([fields, confidence], [{}, 0])
    assert.match(results[0].errors.join(), reason)
    // An empty text and a missing one both pass; text that was read must not be handed on.
    assert.equal(results[0].rawText || undefined, undefined)
  })

test('refuses a file of more than 128 MiB unread', async () => {
  // This call just puts a valid small picture in place; truncateSync then lengthens it to 129 MiB.
  await parse('huge.png', PNG_BYTES)
  truncateSync(path.join(folder, 'huge.png'), 129 * 1024 * 1024)
  // Unlike the files in the table, this one rejects, because parseInvoiceFile does not catch what
  // fails before a reader is chosen.
  await assert.rejects(parseInvoiceFile(path.join(folder, 'huge.png')), {
    message: '发票文件过大（129.0 MB），最多允许 128.0 MB',
  })
})

/** Invented invoices as files, built in the ways in which real ones are. */

import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'
import { type Cell, workbookBytes } from './workbooks.ts'

export type InventedInvoice = ReturnType<typeof usualInvoice>

/** A picture of one grey point. */
export const PNG_BYTES = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGM4AAAAwgDBUl5XUQAAAABJRU5ErkJggg==',
  'base64',
)
export const REGISTER_HEADER = ['收款人姓名', '记账科目', '支付金额', '开票日期']

/** `number` changes number and seller, so that no two are even suspected to be the same. */
export function inventInvoice(number = 0, changes: Partial<InventedInvoice> = {}): InventedInvoice {
  // The changes win, but nothing is recalculated: whoever changes `net` must also give a fitting
  // `tax`, `total` and `words`.
  return { ...usualInvoice(number), ...changes }
}

/**
 * The number has 20 digits, of which the last eight grow: 0 ends in 12345678 and 1 in 12345679.
 * The sellers' names differ, but their tax number stays the same.
 */
function usualInvoice(number: number) {
  return {
    title: '电子发票（普通发票）',
    no: `244420000000${12345678 + number}`,
    date: '2024年03月05日',
    buyer: '澄阜县青禾实验学校',
    buyerTaxNo: '12320000000000001A',
    seller: `澄阜县云帆文具店${number ? `第${number}分店` : ''}`,
    sellerTaxNo: '92320000MA0000002B',
    sellerBank: '',
    item: '*纸制品*复印纸',
    net: '100.00',
    tax: '13.00',
    total: '113.00',
    words: '壹佰壹拾叁圆整',
    drawer: '沈知远',
    remarks: '',
  }
}

/**
 * Measured from the top left corner of the page, also for a PDF, where `drawPdf` converts it.
 */
type Text = [x: number, y: number, text: string]

/** A fully digital invoice draws its whole form first and its values last. */
function digitalForm({ title }: InventedInvoice): Text[] {
  // Labels and values are far apart in the file and meet by position alone: 发票号码： is at 410, 34
  // and its value at 460, 34. Some labels of one row are a point apart in height, as 160 and 161
  // are.
  return [
    [220, 40, title],
    [410, 34, '发票号码：'],
    [410, 52, '开票日期：'],
    [20, 88, '购买方信息'],
    [20, 106, '名称：'],
    [20, 124, '统一社会信用代码/纳税人识别号：'],
    [310, 88, '销售方信息'],
    [310, 106, '名称：'],
    [30, 160, '项目名称'],
    [380, 161, '金额'],
    [500, 160, '税额'],
    [310, 124, '统一社会信用代码/纳税人识别号：'],
    [60, 260, '合计'],
    [30, 285, '价税合计（大写）'],
    [420, 286, '（小写）'],
    [20, 320, '备注'],
    [50, 375, '开票人：'],
  ]
}

/** By the tag that an OFD gives each. */
function digitalValues(invoice: InventedInvoice): [tag: string, text: Text][] {
  // The currency sign is a text of its own, five points to the left of its figures and under the
  // same tag.
  const amount = (tag: string, x: number, y: number, figures: string): [string, Text][] => [
    [tag, [x, y, '¥']],
    [tag, [x + 5, y, figures]],
  ]
  // The bank and the remarks are not among these values, so changes to them show on the classic
  // invoice alone.
  return [
    ['InvoiceNo', [460, 34, invoice.no]],
    ['IssueDate', [460, 52, invoice.date]],
    ['BuyerName', [50, 106, invoice.buyer]],
    ['BuyerTaxID', [165, 124, invoice.buyerTaxNo]],
    ['SellerName', [340, 106, invoice.seller]],
    ['SellerTaxID', [455, 124, invoice.sellerTaxNo]],
    ...amount('TaxExclusiveTotalAmount', 375, 260, invoice.net),
    ...amount('TaxTotalAmount', 495, 260, invoice.tax),
    ['', [130, 285, invoice.words]],
    ...amount('TaxInclusiveTotalAmount', 460, 286, invoice.total),
    ['InvoiceClerk', [90, 375, invoice.drawer]],
    ['Item', [30, 180, invoice.item]],
    ['Amount', [380, 181, invoice.net]],
  ]
}

/** On an older invoice each value stands beside its label. */
export function classicInvoiceLines(invoice: InventedInvoice): string[] {
  // The number is cut to its last eight digits and stands beside a separate code. The line for the
  // bank is left out when there is none.
  return [
    '澄阜增值税普通发票',
    '发票代码：032002400111',
    `发票号码：${invoice.no.slice(-8)}`,
    `开票日期：${invoice.date}`,
    '购买方',
    `名称：${invoice.buyer}`,
    `纳税人识别号：${invoice.buyerTaxNo}`,
    '货物或应税劳务、服务名称 金额 税率 税额',
    `${invoice.item} ${invoice.net} 13% ${invoice.tax}`,
    `合计 ¥${invoice.net} ¥${invoice.tax}`,
    `价税合计（大写） ${invoice.words} （小写）¥${invoice.total}`,
    '销售方',
    `名称：${invoice.seller}`,
    `纳税人识别号：${invoice.sellerTaxNo}`,
    ...(invoice.sellerBank ? [`开户行及账号：${invoice.sellerBank}`] : []),
    `备注：${invoice.remarks}`,
    `开票人：${invoice.drawer}`,
  ]
}

/**
 * Turned or not, the page looks the same to a reader; what differs is the direction of the text
 * inside the file.
 */
export function pdfBytes(invoice: InventedInvoice, { isRotated = false } = {}): Buffer {
  const values = digitalValues(invoice).map(([, text]) => text)
  return drawPdf([...digitalForm(invoice), ...values], isRotated)
}

/**
 * One line every 20 points from 30 down, so 19 lines fit the page height of 397 and a twentieth
 * would fall below its edge. No lines give a page without any text.
 */
export function pdfOfLines(lines: string[]): Buffer {
  return drawPdf(lines.map((line, index) => [30, 30 + index * 20, line]))
}

/** The font is named and not embedded, so its text can only be read with the character maps. */
function drawPdf(texts: Text[], isRotated = false): Buffer {
  const content = texts.map(([x, y, text]) => {
    // PDF counts upwards from the bottom, so a y of 34 becomes 363. On the rotated page the text
    // runs up a portrait sheet, and the quarter turn clockwise brings x and y back to where they
    // were meant.
    const place = isRotated ? `0 1 -1 0 ${y} ${x}` : `1 0 0 1 ${x} ${397 - y}`
    // The encoding named by the font expects two bytes for each character, high byte first,
    // whereas Node writes the low byte first. The letter A thus becomes 0041.
    const codes = Buffer.from(text.replaceAll('¥', '￥'), 'utf16le').swap16().toString('hex')
    return `BT /F 9 Tf ${place} Tm <${codes}> Tj ET`
  })
  const stream = content.join('\n')
  const page = isRotated ? '/MediaBox[0 0 397 595]/Rotate 90' : '/MediaBox[0 0 595 397]'
  // An object's number is its place in this list, counted from 1, and references such as `4 0 R`
  // rely on it. Inserting an object shifts all those after it.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R${page}/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>`,
    `<</Length ${stream.length}>>\nstream\n${stream}\nendstream`,
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/FontDescriptor 7 0 R/W[1 95 500]' +
      '/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>>>',
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[0 -200 1000 900]/ItalicAngle 0' +
      '/Ascent 880/Descent -120/CapHeight 880/StemV 90>>',
  ]
  // Everything in the file is ASCII, the Chinese text being hex, so the length of the string is
  // also the offset in bytes.
  let file = '%PDF-1.4\n'
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [index, object] of objects.entries()) {
    // The offset has to be taken before the object is appended. Each entry must be exactly 20
    // bytes long, which is why a space precedes the line break.
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  const trailer = `trailer\n<</Size ${objects.length + 1}/Root 1 0 R>>`
  // The table follows the objects directly, so the length of `file` is the offset at which it
  // starts.
  return Buffer.from(`${file}${table}${trailer}\nstartxref\n${file.length}\n%%EOF\n`)
}

/** `kind` says where seller and total stand: among the custom data, in an attachment or in tags. */
export function ofdBytes(
  invoice: InventedInvoice,
  kind: 'custom' | 'attached' | 'xbrl' | 'digital' = 'custom',
): Promise<Buffer> {
  const { no, date, seller, net, tax, total } = invoice
  // These fields are present in every kind. Seller and total are added for `custom` alone, so that
  // the other kinds can be read in full only by looking into their further entries.
  const customData = Object.entries({
    发票号码: no,
    开票日期: date,
    合计金额: net,
    合计税额: tax,
    销售方纳税人识别号: invoice.sellerTaxNo,
    ...(kind === 'custom' && { 销售方名称: seller, 价税合计: total }),
  }).map(([name, value]) => `<ofd:CustomData Name="${name}">${value}</ofd:CustomData>`)
  // The attachment also holds the amounts of a single line, 1.00 and 0.13, which must not be
  // mistaken for the invoice's totals.
  const further = {
    custom: {},
    attached: {
      'Doc_0/Attachs/original_invoice.xml': `<fp:eInvoice xmlns:fp="urn:invented">
        <fp:Seller><fp:SellerName>${seller}</fp:SellerName></fp:Seller>
        <fp:TaxInclusiveTotalAmount>${total}</fp:TaxInclusiveTotalAmount>
        <fp:TaxTotalAmount>${tax}</fp:TaxTotalAmount>
        <fp:GoodsInfo><fp:Amount>1.00</fp:Amount><fp:TaxAmount>0.13</fp:TaxAmount></fp:GoodsInfo>
      </fp:eInvoice>`,
    },
    xbrl: {
      'Doc_0/Attachments/invoice.xml': `<xbrl xmlns:inv="urn:invented">
        <inv:NameOfSeller contextRef="c"><![CDATA[${seller}]]></inv:NameOfSeller>
        <inv:TotalAmountExcludingTax contextRef="c">${net}</inv:TotalAmountExcludingTax>
        <inv:TaxIncludedAmountInFigures contextRef="c">${total}</inv:TaxIncludedAmountInFigures>
      </xbrl>`,
    },
    digital: digitalOfdEntries(invoice),
  }
  return zipBytes({
    ...further[kind],
    'OFD.xml': ofdXml('OFD', `<ofd:CustomDatas>${customData.join('')}</ofd:CustomDatas>`),
  })
}

/**
 * The tags hold no text, just the ids of text objects on the page, so a reader has to follow them.
 * The form lies apart in a template.
 */
function digitalOfdEntries(invoice: InventedInvoice) {
  const textObject = (id: number, [x, y, text]: Text) =>
    `<ofd:TextObject ID="${id}"><ofd:TextCode X="${x}" Y="${y}">${text}</ofd:TextCode></ofd:TextObject>`
  // Ids from 100 up keep clear of the form, whose 17 texts take 2 to 18.
  const values = digitalValues(invoice).map(([tag, text], index) => ({
    tag,
    text,
    id: 100 + index,
  }))
  // Sign and figures of an amount share a tag and become two references in it: the net amount
  // refers to 106 and 107. The amount in words has no tag and yields nothing here.
  const tags = [...Map.groupBy(values, ({ tag }) => tag)].map(([tag, texts]) => {
    const references = texts.map(({ id }) => `<:ObjectRef PageRef="1">${id}</:ObjectRef>`)
    return tag && `<:${tag}>${references.join('')}</:${tag}>`
  })
  const form = digitalForm(invoice).map((text, index) => textObject(2 + index, text))
  const page = values.map(({ id, text }) => textObject(id, text))
  return {
    'Doc_0/Tags/CustomTag.xml': `<:eInvoice xmlns:="">${tags.join('')}</:eInvoice>`,
    'Doc_0/Pages/Page_0/Content.xml': ofdXml('Page', page.join('')),
    'Doc_0/Tpls/Tpl_0/Content.xml': ofdXml('Page', form.join('')),
  }
}

function ofdXml(root: string, content: string): string {
  return `<?xml version="1.0" encoding="UTF-8"?><ofd:${root} xmlns:ofd="urn:invented">${content}</ofd:${root}>`
}

export function zipBytes(entries: Record<string, string | Buffer>): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, content] of Object.entries(entries)) zip.addBuffer(Buffer.from(content), name)
  // Without this the output stream would not end and the promise would stay pending.
  zip.end()
  return buffer(zip.outputStream)
}

/**
 * Another header can be given to try registers whose columns are named or ordered differently.
 */
export function registerBytes(lines: Cell[][], header: Cell[] = REGISTER_HEADER): Buffer {
  return workbookBytes({ 发票登记: [header, ...lines] })
}

/** Two that register themselves, and a scan that waits to be typed in. */
export async function writeInvoiceFiles(folder: string, buyer = inventInvoice().buyer) {
  // The numbers 0 and 1 keep the two invoices distinct, while both go to the same buyer. The
  // folder must already exist.
  const stationery = inventInvoice(0, { buyer })
  const item = '*建筑服务*水电维修'
  const repair = inventInvoice(1, { buyer, seller: '澄阜县安居水电维修部', item })
  writeFileSync(path.join(folder, '文具发票.ofd'), await ofdBytes(stationery, 'digital'))
  writeFileSync(path.join(folder, '维修发票.pdf'), pdfBytes(repair))
  // A page without text stands for the scan, since nothing can be read from it.
  writeFileSync(path.join(folder, '扫描的发票.pdf'), pdfOfLines([]))
}

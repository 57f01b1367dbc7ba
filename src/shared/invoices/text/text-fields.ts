/*
 * Turns the plain text of an invoice into parsed fields. The text is normalised first, then read
 * twice: by labels, and by the layout of digital invoices, whose members replace those found by
 * labels. Buyer and seller are each read from the stretch of text between their headings, by the
 * same steps. Counting the invoices of a file runs the same extraction on each piece of a page and
 * keeps only the number.
 */
import { type InvoiceParsedFields, withoutEmptyMembers } from '../parse.ts'
import { extractInvoiceItems, findNetAndTax, findTotalAmount } from './amounts.ts'
import { readDigitalInvoiceLayout } from './digital-layout.ts'
import {
  CAPITAL_AMOUNT_PATTERN,
  cleanPartyName,
  findDate,
  INVOICE_AMOUNT_PATTERN,
  INVOICE_DATE_PATTERN,
  isLabelWord,
  linesOf,
  normalizeInvoiceText,
  taxNumberForm,
  trimDecorations,
} from './forms.ts'
import { findLabelLineValue, findLabelledValue, sliceBetweenLabels } from './labels.ts'

const TYPES_BY_TITLE = [
  '增值税电子普通发票',
  '增值税电子专用发票',
  '增值税专用发票',
  '增值税普通发票',
  '机动车销售统一发票',
  '通用电子发票',
]
const SIGNERS = ['收款人', '复核', '开票人']
const PROXY_LABELS = ['代开企业名称', '代开企业']
const ORGANISATION = /公司|学校|中心|单位|厂|店|局|院|社|集团|银行|事务所|经营部/
/**
 * A line with a date, an amount or a long code is no name, even if it holds a word such as 银行.
 */
const NO_NAME = [INVOICE_DATE_PATTERN, INVOICE_AMOUNT_PATTERN, /[A-Za-z\d]{15}/]

/** Reads an invoice from its text, which has a line for each baseline of the page. */
export function extractInvoiceTextFields(rawText: string): InvoiceParsedFields {
  const text = normalizeInvoiceText(rawText)
  // Empty members are dropped from the label reading before the layout's are laid over it. The
  // payee is set last, from whichever seller name won.
  const fields = { ...withoutEmptyMembers(readByLabels(text)), ...readDigitalInvoiceLayout(text) }
  return withoutEmptyMembers({ ...fields, payee: fields.sellerName })
}

/**
 * The numbers of all invoices in a file, given the text of each page. An invoice of several pages
 * repeats its number, and several invoices may share a page.
 */
export function listInvoiceNumbers(pages: string[]): string[] {
  // The lookahead splits before each title without consuming it, so each piece still begins with
  // 电子发票 and passes the filter. Pieces without a number vanish; a number repeated on two pages is
  // returned twice.
  return pages
    .flatMap((page) => normalizeInvoiceText(page).split(/(?=电子发票 ?\()/))
    .filter((text) => text.startsWith('电子发票') || detectInvoiceTypeFromText(text))
    .flatMap((text) => extractInvoiceTextFields(text).invoiceNo ?? [])
}

function readByLabels(text: string): InvoiceParsedFields {
  return {
    invoiceType: detectInvoiceTypeFromText(text),
    issueDate: findIssueDate(text),
    invoiceCode: findLabelledValue(text, ['发票代码'], /\d{10,12}/),
    invoiceNo: findLabelledValue(text, ['发票号码', '发票号', '号码'], /\d{8,20}/),
    checkCode: findLabelledValue(text, ['校验码'], /\d{6,30}/),
    machineCode: findLabelledValue(text, ['机器编号', '机打代码', '机器号码'], /[a-z\d-]{6,30}/i),
    totalAmount: findTotalAmount(text),
    totalAmountCn: findLabelledValue(text, ['价税合计(大写)', '大写'], CAPITAL_AMOUNT_PATTERN),
    ...findNetAndTax(text),
    ...readBuyer(text),
    ...readSeller(text),
    reviewer: findPerson(text, ['复核人', '复核']),
    drawer: findPerson(text, ['开票人']),
    remarks: sliceBetweenLabels(text, ['备注'], SIGNERS)
      ?.replace(/^备注:?/, '')
      .trim()
      .slice(0, 500),
    items: extractInvoiceItems(text),
  }
}

function detectInvoiceTypeFromText(text: string): string | undefined {
  // “电子发票(普通发票)” gives 数电票/电子普通发票. In 增值税电子普通发票 the characters 电子发票 do not stand together, so,
  // unless the text names a digital invoice elsewhere, it is found among the titles.
  const kind = ['普通发票', '专用发票'].find((it) => text.includes(it))
  if (kind && /数电|全面数字化|电子发票/.test(text)) return `数电票/电子${kind}`
  return TYPES_BY_TITLE.find((title) => text.includes(title))
}

function findIssueDate(text: string): string | undefined {
  // The date may be printed before its label or after it, so the window reaches both ways. An
  // absent label gives an empty window, which holds no date.
  const nearLabels = ['开票日期', '填开日期', '开具日期'].map((label) => {
    const place = text.indexOf(label)
    return place < 0 ? '' : text.slice(Math.max(0, place - 180), place + label.length + 180)
  })
  return nearLabels.map(findDate).find(Boolean) ?? findDate(text)
}

function readBuyer(text: string): InvoiceParsedFields {
  const block = sliceBetweenLabels(text, ['购买方', '购方'], ['销售方', '销方', '货物或应税劳务'])
  // Without a buyer's heading nothing is read. Searching the whole text, as the seller's side
  // does, could give both parties the same name.
  const buyer = extractPartyBlock(block ?? '', ['名称', '购买方名称', '购方名称'])
  return {
    buyerName: buyer.name,
    buyerTaxNo: buyer.taxNo,
    buyerAddressPhone: buyer.addressPhone,
    buyerBankAccount: buyer.bankAccount,
  }
}

function readSeller(text: string): InvoiceParsedFields {
  const block = sliceBetweenLabels(text, ['销售方', '销方', '代开企业'], ['备注', ...SIGNERS])
  const nameLabels = ['名称', '销售方名称', '销方名称', ...PROXY_LABELS]
  const seller = extractPartyBlock(block ?? text, nameLabels)
  // The proxy labels are tried once more on the whole text, since the seller's block may begin
  // after them.
  return {
    sellerName: seller.name ?? cleanPartyName(findLabelLineValue(text, PROXY_LABELS)),
    sellerTaxNo: seller.taxNo,
    sellerAddressPhone: seller.addressPhone,
    sellerBankAccount: seller.bankAccount,
  }
}

function extractPartyBlock(block: string, nameLabels: string[]) {
  const valueAt = (...labels: string[]) => findLabelLineValue(block, labels)
  // The whole block is searched for a tax number only when no label gives a value; a labelled
  // value of the wrong form leaves the number absent. A name that proves to be a mere label gives
  // way to a line that looks like an organisation.
  return {
    name: cleanPartyName(valueAt(...nameLabels)) ?? cleanPartyName(findOrganisationLine(block)),
    taxNo: taxNumberForm(valueAt('纳税人识别号', '统一社会信用代码', '税号') ?? block),
    addressPhone: valueAt('地址、电话', '地址电话'),
    bankAccount: valueAt('开户行及账号', '开户银行及账号'),
  }
}

function findOrganisationLine(block: string): string | undefined {
  return linesOf(block)
    .map(trimDecorations)
    .filter((line) => line.length >= 4 && !isLabelWord(line))
    .find((line) => ORGANISATION.test(line) && !NO_NAME.some((pattern) => pattern.test(line)))
}

function findPerson(text: string, labels: string[]): string | undefined {
  // The signers may share a line: after 复核, “甲 开票人:乙” gives 甲. A first word of more than 12
  // characters is taken for other text.
  const name = findLabelLineValue(text, labels)?.split(/[\s,]/)[0]
  return name && name.length <= 12 ? name : undefined
}

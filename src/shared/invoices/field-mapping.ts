/*
 * Turns the texts that a parser found on an invoice into a row under column names.
 * `mapParserFieldsToInvoice` copies the mapped fields as printed, then replaces those that need
 * work: amounts become numbers, the type one of three names, and the box with bank and account is
 * split. `invoiceColumnForField` reads the same table, so both use the same columns.
 */
import { readNumber } from '../numbers.ts'
import { toTrimmedText, withSingleBlanks } from '../text.ts'
import {
  type InvoiceField,
  type InvoiceParsedFields,
  type InvoiceParseResult,
  type ParsedInvoiceRow,
  withoutEmptyMembers,
} from './parse.ts'

const COLUMN_OF_FIELD = {
  invoiceType: 'invoice_type',
  invoiceCode: 'invoice_code',
  invoiceNo: 'invoice_no',
  issueDate: 'invoice_date',
  checkCode: 'check_code',
  amountWithoutTax: 'amount',
  taxAmount: 'tax_amount',
  totalAmount: 'total_amount',
  totalAmountCn: 'total_amount_cn',
  sellerName: 'seller_name',
  sellerTaxNo: 'seller_tax_no',
  buyerName: 'buyer_name',
  buyerTaxNo: 'buyer_tax_no',
  payee: 'payee_name',
  drawer: 'drawer',
  remarks: 'remark',
} satisfies Partial<Record<InvoiceField, string>>
type MappedField = keyof typeof COLUMN_OF_FIELD

/**
 * The account has to end the text. Hyphens within it are accepted only after a label; without one,
 * a blank must stand before the digits.
 */
const LABELLED_ACCOUNT = /(?:银行)?[账帐]号[:：]? *(\d[\d -]*\d)$/
const TRAILING_ACCOUNT = / (\d[\d ]*\d)$/
const BANK_LABEL =
  /^[ ,，;；]*(?:销方|销售方|收款方|收款人)?(?:开户银行|开户行|银行名称|开户网点)[:：]? */

export function mapParserFieldsToInvoice(
  fields: InvoiceParsedFields,
  result?: Partial<InvoiceParseResult>,
): ParsedInvoiceRow {
  const { bank, account } = splitBankAndAccount(fields.sellerBankAccount)
  const asPrinted = Object.entries(COLUMN_OF_FIELD).map(([field, column]) => [
    column,
    fields[field as MappedField],
  ])
  // The order counts: the amounts and the type come in as printed text first, and the members
  // below overwrite them.
  return withoutEmptyMembers({
    ...Object.fromEntries(asPrinted),
    amount: amountOf(fields.amountWithoutTax),
    tax_amount: amountOf(fields.taxAmount),
    total_amount: amountOf(fields.totalAmount),
    invoice_type: fields.invoiceType && simplifyInvoiceType(fields.invoiceType),
    payee_bank: bank,
    payee_account: account,
    ...(result && {
      verify_status: result.verify_status || 'auto',
      verify_source: result.verify_source || '[]',
      confidence: result.confidence,
    }),
  })
}

export function invoiceColumnForField(field: string): string {
  // A name that the table lacks is answered unchanged.
  return COLUMN_OF_FIELD[field as MappedField] ?? field
}

/** An invoice prints both in one box: "开户行:某某银行某某支行 账号:6200 0000 0011". */
export function splitBankAndAccount(printed: string | null | undefined) {
  const text = withSingleBlanks(printed)
  // In the example above the match starts at 账号, so the text before it, without its label, gives
  // 某某银行某某支行, and the account becomes 620000000011. Without a match the whole text is the bank and
  // the account is empty.
  const match = LABELLED_ACCOUNT.exec(text) ?? TRAILING_ACCOUNT.exec(text)
  const bank = text
    .slice(0, match?.index)
    .replace(BANK_LABEL, '')
    .replace(/[ ,，;；]+$/, '')
  return { bank: bank.trim(), account: match?.[1].replace(/[ -]/g, '') ?? '' }
}

function simplifyInvoiceType(type: string): string {
  // Has to come first: 电子专用发票 contains 电子 too, but is to become 专用发票.
  if (type.includes('专用')) return '专用发票'
  return /数电|全电|电子/.test(type) ? '全电发票' : '普通发票'
}

function amountOf(text: string | undefined): number | undefined {
  // Currency signs and thousands commas go before reading: ¥1,234.50 is read as 1234.50.
  return readNumber(toTrimmedText(text).replace(/[¥￥,]/g, ''))
}

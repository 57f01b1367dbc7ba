/*
 * Picks the invoice's fields and items out of the flat key map of an OFD. For a field,
 * lookupFlatKey tries the exact keys of its rule and then similar ones, and the rule's form tidies
 * or rejects the value found. Items are gathered apart from that, from keys that carry a number.
 * The map's keys are normalized, so the names in the rules go through normalizeFlatKey before they
 * are compared.
 */
import { dayOfMatch, formatDay } from '../../../shared/invoices/invoice-date.ts'
import {
  type InvoiceField,
  type InvoiceItem,
  type InvoiceParsedFields,
  withoutEmptyMembers,
} from '../../../shared/invoices/parse.ts'
import { parseChineseCapitalAmount } from '../../../shared/invoices/text/capital-amount.ts'
import { invoiceNumberForm, moneyForm, taxNumberForm } from '../../../shared/invoices/text/forms.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { type FlatKeyMap, normalizeFlatKey } from './ofd-keys.ts'

interface FieldRule {
  /** The names of the national formats. They come first and count only as they stand. */
  standard?: string[]
  /**
   * Tried in this order after the standard names. Looser matching starts from these alone.
   */
  keys: string[]
  /**
   * Gives the value its final shape, or nothing if it does not fit. No further key is tried after
   * that.
   */
  form?: (value: string) => string | undefined
}

const FIELD_RULES: Partial<Record<InvoiceField, FieldRule>> = {
  invoiceType: { keys: ['发票类型', '票种', 'invoiceType'] },
  invoiceCode: {
    standard: ['CodeOfInvoice'],
    keys: ['发票代码', 'invoiceCode'],
    // Blanks go first, so 0320 0240 0111 is read as 032002400111.
    form: (value) => /\d{10,12}/.exec(withoutBlanks(value))?.[0],
  },
  invoiceNo: {
    standard: ['NumberOfInvoice'],
    keys: ['发票号码', '发票号', 'invoiceNo', 'fphm'],
    form: invoiceNumberForm,
  },
  issueDate: {
    standard: ['DateOfIssue'],
    keys: ['开票日期', '填开日期', 'issueDate', 'kprq'],
    form: dateForm,
  },
  checkCode: {
    keys: ['校验码', 'checkCode'],
    form: (value) => /\d{6,30}/.exec(withoutBlanks(value))?.[0],
  },
  buyerName: {
    standard: ['NameOfPurchaser'],
    keys: ['购买方名称', '购方名称', 'buyerName', 'gfmc'],
  },
  buyerTaxNo: {
    keys: ['购买方纳税人识别号', '购方税号', 'buyerTaxNo', 'gfsh'],
    form: taxNumberForm,
  },
  sellerName: {
    standard: ['NameOfSeller'],
    keys: ['销售方名称', '销方名称', '代开企业名称', '代开企业', 'sellerName', 'xfmc'],
  },
  sellerTaxNo: {
    keys: ['销售方纳税人识别号', '销方税号', 'sellerTaxNo', 'xfsh'],
    form: taxNumberForm,
  },
  amountWithoutTax: {
    standard: ['TaxExclusiveTotalAmount', 'TotalAmountExcludingTax'],
    keys: ['合计金额', '不含税金额', 'amountWithoutTax', 'hjje'],
    form: moneyForm,
  },
  taxAmount: {
    standard: ['TaxTotalAmount', 'TotalTaxAmount'],
    keys: ['合计税额', 'taxAmount', 'hjse'],
    form: moneyForm,
  },
  totalAmount: {
    standard: ['TaxInclusiveTotalAmount', 'TaxIncludedAmountInFigures'],
    keys: ['价税合计', '价税合计小写', 'totalAmount', 'jshj'],
    form: moneyForm,
  },
  totalAmountCn: {
    keys: ['价税合计大写', '大写金额', 'totalAmountCn'],
    // Parsing serves only as a test here; the wording is kept as it stands.
    form: (value) => parseChineseCapitalAmount(value) && value,
  },
  drawer: { keys: ['开票人', 'drawer', 'kpr'] },
  reviewer: { keys: ['复核人', 'reviewer', 'fhr'] },
  remarks: { standard: ['Note'], keys: ['备注', 'remarks', 'bz'] },
}
/**
 * Keys that belong to some field exactly. Without this set 价税合计, a key of totalAmount, would also
 * match 价税合计大写 and take the amount in words.
 */
const KNOWN_KEYS = new Set(Object.values(FIELD_RULES).flatMap(exactKeysOf))

/** The first test that a key passes says which member of an item it fills. */
const ITEM_MEMBERS: [test: RegExp, member: keyof InvoiceItem][] = [
  [/名称|货物|劳务|service|name|xmmc/, 'name'],
  [/规格|型号|spec/, 'spec'],
  [/单价|unitprice|dj/, 'unitPrice'],
  [/单位|unit/, 'unit'],
  [/税率|rate|slv/, 'taxRate'],
  [/数量|quantity|sl/, 'quantity'],
  [/taxamount/, 'taxAmount'],
  [/金额|amount|je/, 'amount'],
  [/税额|tax/, 'taxAmount'],
  [/项目/, 'name'],
]
/**
 * Members whose values are brought into the form of money, so that 5 becomes 5.00.
 */
const ITEM_MONEY = ['unitPrice', 'amount', 'taxAmount']
const MAX_ITEMS = 100

export function extractOfdCustomFields(map: FlatKeyMap): InvoiceParsedFields {
  const fields: InvoiceParsedFields = Object.fromEntries(
    Object.entries(FIELD_RULES).map(([field, rule]) => {
      const value = lookupFlatKey(map, rule)
      return [field, value && rule.form ? rule.form(value) : value]
    }),
  )
  // The payee is the seller, under a second name.
  return withoutEmptyMembers({ ...fields, payee: fields.sellerName, items: extractOfdItems(map) })
}

/** A key that merely resembles one of the field's is a guess: it comes last, and is no other field's. */
function lookupFlatKey(map: FlatKeyMap, rule: FieldRule): string | undefined {
  const strangers = [...map.keys()].filter((key) => !KNOWN_KEYS.has(key))
  // Either key may contain the other: 备注信息 can fill the remarks through 备注. Each wanted key adds
  // at most one stranger, the first in the map's order.
  const resembling = rule.keys
    .map(normalizeFlatKey)
    .flatMap(
      (wanted) => strangers.find((key) => key.includes(wanted) || wanted.includes(key)) ?? [],
    )
  return [...exactKeysOf(rule), ...resembling].map((key) => map.get(key)).find(Boolean)
}

function exactKeysOf({ standard = [], keys }: FieldRule): string[] {
  return [...standard, ...keys].map(normalizeFlatKey)
}

function dateForm(value: string): string | undefined {
  // Separators are optional, so 20240305 and 2024年3月5日 both give year, month and day.
  const match = /(\d{4})\D?(\d{1,2})\D?(\d{1,2})/.exec(value)
  return match ? formatDay(dayOfMatch(match)) : undefined
}

function extractOfdItems(map: FlatKeyMap): InvoiceItem[] {
  const items = new Map<number, InvoiceItem>()
  for (const [key, value] of map) {
    // The number ties an item's values together: 明细2名称 belongs to item 2. A key without one, such
    // as 项目名称, is passed over.
    const number = /(?:明细|项目|item|mx|sp)\D*(\d+)/.exec(key)?.[1]
    // The order of ITEM_MEMBERS matters: item1taxamount has to meet taxamount before amount, and
    // slv has to meet the rate before sl means a quantity.
    const member = ITEM_MEMBERS.find(([test]) => test.test(key))?.[1]
    if (!number || !member) continue
    // Money that moneyForm cannot read stays as it was written.
    const text = (ITEM_MONEY.includes(member) && moneyForm(value)) || value
    // Adds to what earlier keys gave the item; a later key for the same member replaces the value.
    items.set(Number(number), { ...items.get(Number(number)), [member]: text })
  }
  // Sorted by number, since the map keeps the order in which keys were found. An item with neither
  // name nor amount is dropped before the limit is applied, so it takes no place.
  return [...items]
    .sort(([a], [b]) => a - b)
    .map(([, item]) => item)
    .filter(({ name, amount }) => name || amount)
    .slice(0, MAX_ITEMS)
}

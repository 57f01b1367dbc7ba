/** What a stored capture says, also deep inside the tax platform's answer. */

import { PROXY_PAYEE } from '../invoices/bank-defaults.ts'
import { splitBankAndAccount } from '../invoices/field-mapping.ts'
import { isRecord, parseJson, parseJsonList } from '../json.ts'
import { sumMoney } from '../money.ts'
import { readNumber } from '../numbers.ts'
import { toTrimmedText } from '../text.ts'
import type { CaptureRow, PendingCapture } from './captures.ts'

const SELLER_BANK_KEYS = ['salerBank', 'sellerBankAccount', 'sellerBank']

export function decorateCaptureForDisplay(row: CaptureRow): PendingCapture {
  // As text, the JSON columns would give a name together with the `"}` behind it.
  const { verify_result_json, raw_json, attachments_json, ...columns } = row
  const verifyResult = parseJson(verify_result_json)
  const raw = parseJson(raw_json)
  const attachments = parseJsonList(attachments_json)
  const seller = splitBankAndAccount(toTrimmedText(deepFindValue(verifyResult, SELLER_BANK_KEYS)))
  const isMismatch = [row.status, row.sync_state].includes('buyer_mismatch')
  const buyer = toTrimmedText(row.buyer_name) || '未返回购方'
  return {
    ...row,
    verify_result: verifyResult,
    raw,
    attachments,
    attachment_count: attachments.length,
    display_amount: totalOf(row),
    proxy_payee_name: findProxyIssuerName(columns, verifyResult, raw),
    seller_bank: seller.bank,
    seller_account: seller.account,
    buyer_mismatch: isMismatch,
    buyer_mismatch_message: isMismatch
      ? `发票购方为“${buyer}”，与当前绑定单位不一致，已同步但不会自动入库。`
      : '',
  }
}

/** Not every answer of the cloud has the total; without the tax either, the net amount must do. */
function totalOf({ total_amount, amount_without_tax, tax_amount }: CaptureRow): number | null {
  if (total_amount !== null || amount_without_tax === null) return total_amount
  return sumMoney([amount_without_tax, tax_amount ?? 0])
}

/** Who is paid directly: the one for whom the tax office issued the invoice, else its seller. */
export function issuerOrSellerName(capture: PendingCapture): string {
  return capture.proxy_payee_name || toTrimmedText(capture.seller_name)
}

/** The cloud sends 1234.5 as well as "1,234.50". */
export function readCloudNumber(value: unknown): number | null {
  return readNumber(typeof value === 'string' ? value.replace(/[,\s]/g, '') : value) ?? null
}

/** A line for each item that the platform lists; without any, the invoice's own remark. */
export function itemListRemark(verifyResult: unknown, remark: string): string {
  const items = deepFindValue(verifyResult, ['itemList'])
  const lines = (Array.isArray(items) ? items : []).filter(isRecord).map((item) => {
    const { name, spec, unit, amount, priceAmt, taxAmt } = item
    return [name, spec, unit, amount, priceAmt && `金额${priceAmt}`, taxAmt && `税额${taxAmt}`]
      .filter(Boolean)
      .join(' ')
  })
  return lines.filter(Boolean).join('\n') || remark
}

function findProxyIssuerName(...values: unknown[]): string {
  for (const value of breadthFirst(values)) {
    const name = typeof value === 'string' && PROXY_PAYEE.exec(value)?.[1]
    if (name) return name
  }
  return ''
}

function deepFindValue(root: unknown, keys: string[]): unknown {
  const wanted = keys.map((key) => key.toLowerCase())
  for (const record of breadthFirst([root]).filter(isRecord))
    for (const [key, value] of Object.entries(record))
      if (wanted.includes(key.toLowerCase()) && value != null && value !== '') return value
  return null
}

/** The values and all that is nested in them, the upper levels first. */
function breadthFirst(values: unknown[]): unknown[] {
  const all = [...values]
  for (const value of all)
    if (value && typeof value === 'object')
      for (const inner of Object.values(value)) all.push(inner)
  return all
}

/*
 * Rates how well an invoice was read, as a confidence figure and as a tier from A+ to D. One
 * source is scored by the fields it holds; the scores of several sources then combine into one
 * figure, raised by additional sources and lowered by conflicts and missing required fields. The
 * tier does not use that combined figure: it depends on which kinds of source supplied which
 * fields, and on the same two counts, which the caller passes in.
 */
import { roundCents } from '../money.ts'
import { clamp } from '../numbers.ts'
import {
  type InvoiceField,
  type InvoiceParsedFields,
  type InvoiceRecognitionTier,
  type InvoiceSource,
  type InvoiceSourceResult,
  REQUIRED_INVOICE_FIELDS,
} from './parse.ts'

const BASE_CONFIDENCE: Partial<Record<InvoiceSource, number>> = { ofd: 0.45, pdf: 0.4 }
const SECONDARY_FIELDS: InvoiceField[] = [
  'buyerName',
  'sellerTaxNo',
  'amountWithoutTax',
  'taxAmount',
  'items',
]

interface TierFlags {
  isDuplicate?: boolean
  bankAccountMatched?: boolean
  hasHistoryMatch?: boolean
}

/** Reads the invoice's own data, not a picture of it. */
export function isStructured({ source }: { source: InvoiceSource }): boolean {
  return source === 'ofd' || source === 'pdf' || source === 'qr'
}

/**
 * A `manual` source is neither weak nor structured, so a seller name that only it holds counts for
 * neither group.
 */
export function isWeak({ source }: { source: InvoiceSource }): boolean {
  return source === 'ocr' || source === 'api'
}

export function sourceConfidence(fields: InvoiceParsedFields, source: InvoiceSource): number {
  const count = (names: readonly InvoiceField[]) => names.filter((name) => fields[name]).length
  const base = BASE_CONFIDENCE[source] ?? 0.3
  // A pdf with all four required and five secondary fields gets 0.4 + 0.4 + 0.15 = 0.95; an ofd
  // would reach 1 and is held at 0.98.
  const confidence = base + 0.1 * count(REQUIRED_INVOICE_FIELDS) + 0.03 * count(SECONDARY_FIELDS)
  return Math.min(0.98, roundCents(confidence))
}

/** Of the results that hold any field. */
export function mergedConfidence(
  results: InvoiceSourceResult[],
  conflicts: number,
  missing: number,
) {
  if (!results.length) return 0
  const structured = results.filter(isStructured)
  // Weak readings cannot pull the figure down while a structured one exists; without one, the best
  // reading counts alone.
  const base = structured.length
    ? structured.reduce((sum, { confidence }) => sum + confidence, 0) / structured.length
    : Math.max(...results.map(({ confidence }) => confidence))
  // Two structured results of 0.6 earn 0.03 + 0.08, so with two missing fields the outcome is 0.71
  // - 0.2 = 0.51.
  const bonus =
    Math.min(0.12, 0.03 * (results.length - 1)) + Math.min(0.08, 0.04 * structured.length)
  const confidence = roundCents(base + bonus - 0.15 * conflicts - 0.1 * missing)
  return clamp(confidence, 0.01, 0.99)
}

export function classifyRecognitionTier(
  results: InvoiceSourceResult[],
  conflicts: number,
  missing: number,
  { isDuplicate, bankAccountMatched, hasHistoryMatch }: TierFlags = {},
): InvoiceRecognitionTier {
  const {
    totals,
    hasSeller,
    hasNumberAndDate,
    hasWeakSellerOnly,
    isFileRead,
    isQrRead,
    isQrWhole,
  } = evidenceOf(results)
  // Must come first, since a duplicate is D however good the evidence. A single conflict is enough
  // only when two structured results both hold a total.
  if (isDuplicate || conflicts >= 2 || (conflicts && totals > 1)) return 'D'

  if (!conflicts && !missing) {
    const isMatched = bankAccountMatched || hasHistoryMatch
    const isQrConfirmed = isQrWhole && (isFileRead || hasWeakSellerOnly)
    if (isMatched && (isQrConfirmed || (hasHistoryMatch && totals && hasNumberAndDate))) return 'A+'
    if (isMatched && isFileRead && hasSeller) return 'A'
    if (isQrWhole && (hasWeakSellerOnly || isMatched)) return 'A'
  }
  // Reached with fields missing too: a whole code carries number, date and total, so it earns B
  // even without a seller.
  if (!conflicts && (isQrWhole || (results.some(isWeak) && missing <= 1))) return 'B'
  return (isFileRead || isQrRead) && missing <= 1 ? 'B' : 'C'
}

function evidenceOf(results: InvoiceSourceResult[]) {
  const structured = results.filter(isStructured).map(({ fields }) => fields)
  const codes = results.filter(({ source }) => source === 'qr')
  const { invoiceNo, issueDate, totalAmount } = codes[0]?.fields ?? {}
  const isQrRead = codes.some(({ confidence }) => confidence > 0)
  const hasSeller = structured.some((fields) => fields.sellerName)
  return {
    totals: structured.filter((fields) => fields.totalAmount).length,
    hasSeller,
    hasNumberAndDate: structured.some((fields) => fields.invoiceNo && fields.issueDate),
    hasWeakSellerOnly: !hasSeller && results.some((it) => isWeak(it) && it.fields.sellerName),
    isFileRead: results.some(
      ({ source, confidence, fields }) =>
        confidence >= 0.3 &&
        (source === 'ofd' || (source === 'pdf' && Object.keys(fields).length >= 2)),
    ),
    isQrRead,
    isQrWhole: isQrRead && Boolean(invoiceNo && issueDate && totalAmount),
  }
}

/*
 * Combines what several sources read from one invoice file into a single set of fields. For each
 * field the candidates are normalised and grouped into clusters that agree; the cluster with the
 * highest summed score supplies the value, and a second cluster makes the field a conflict. Scores
 * add a source's confidence to a weight that depends on the source and the field. Conflicts and
 * missing required fields then decide the status, confidence and tier of the whole.
 */
import { distinct } from '../lists.ts'
import { withoutBlanks } from '../text.ts'
import {
  type InvoiceField,
  type InvoiceFieldConflict,
  type InvoiceParseResult,
  type InvoiceRecognitionStep,
  type InvoiceSource,
  type InvoiceSourceResult,
  REQUIRED_INVOICE_FIELDS,
} from './parse.ts'
import {
  classifyRecognitionTier,
  isStructured,
  isWeak,
  mergedConfidence,
} from './recognition-tier.ts'
import {
  cleanPartyName,
  findDate,
  invoiceNumberForm,
  moneyForm,
  taxNumberForm,
} from './text/forms.ts'

type TextField = Exclude<InvoiceField, 'items'>

/** Values that agree, shown as the best-weighted source gave it. */
interface InvoiceFieldCluster {
  /**
   * Used for comparing only. It stays that of the first candidate, even when a better source
   * replaces the display value.
   */
  normalizedValue: string
  displayValue: string
  source: InvoiceSource
  score: number
}

const MONEY_FIELDS: InvoiceField[] = ['totalAmount', 'taxAmount', 'amountWithoutTax']
const QR_FIRST: InvoiceSource[] = ['qr', 'ofd', 'pdf']
const USUAL_PRIORITY: InvoiceSource[] = ['ofd', 'pdf']
/**
 * Fields not listed here use USUAL_PRIORITY. The empty list of `machineCode` is different: it
 * turns ranking off, leaving each source its base weight.
 */
const FIELD_SOURCE_PRIORITY: Partial<Record<InvoiceField, InvoiceSource[]>> = {
  invoiceCode: QR_FIRST,
  invoiceNo: QR_FIRST,
  checkCode: QR_FIRST,
  issueDate: QR_FIRST,
  totalAmount: QR_FIRST,
  invoiceType: QR_FIRST,
  sellerName: ['ofd', 'pdf', 'qr'],
  machineCode: [],
}

/** Chooses each field's value among the sources of one file, and says where they disagree. */
export function mergeInvoiceSourceResults(results: InvoiceSourceResult[]): InvoiceParseResult {
  const contributing = results.filter(({ fields }) => Object.keys(fields).length)
  const { fields, fieldSources, mismatch } = mergeFields(contributing)
  const missing = REQUIRED_INVOICE_FIELDS.filter((field) => !fields[field])
  // A conflict outranks a gap: 'pending' is reached only when the sources agree. `results` and
  // `verify_source` also keep sources that read nothing, while the confidence is worked out from
  // the contributing ones alone.
  return {
    fields,
    results,
    confidence: mergedConfidence(contributing, mismatch.length, missing.length),
    mismatch,
    verify_status: mismatch.length ? 'conflict' : missing.length ? 'pending' : 'auto',
    verify_source: JSON.stringify(distinct(results.map(({ source }) => source))),
    isComplete: !missing.length,
    missingRequiredFields: missing,
    meta: { tier: classifyRecognitionTier(results, mismatch.length, missing.length), fieldSources },
  }
}

export function toRecognitionStep(result: InvoiceSourceResult): InvoiceRecognitionStep {
  const { source, fields, confidence, errors, rawText, meta } = result
  // The status looks at fields first, so a source without fields is a 'fail' even if it reported
  // no error.
  return {
    step: source === 'api' ? 'platform_verify' : source,
    status: !Object.keys(fields).length ? 'fail' : errors.length ? 'partial' : 'success',
    fields,
    confidence,
    errors,
    rawText,
    engine: meta?.engine,
    timeMs: meta?.timeMs,
  }
}

function mergeFields(results: InvoiceSourceResult[]) {
  const fields: InvoiceParseResult['fields'] = {}
  const fieldSources: InvoiceParseResult['meta']['fieldSources'] = {}
  const mismatch: InvoiceFieldConflict[] = []
  for (const field of new Set(results.flatMap((it) => Object.keys(it.fields) as InvoiceField[]))) {
    if (field === 'items') {
      // Line items are taken whole from the best-scored source. They are not compared, so
      // differing lists raise no conflict.
      const [best] = results
        .filter((result) => result.fields.items)
        .sort((a, b) => scoreOf(b, field) - scoreOf(a, field))
      if (!best) continue
      fields.items = best.fields.items
      fieldSources.items = best.source
      continue
    }
    const clusters = clusterFieldCandidates(results, field)
    // Values that normalise to nothing form no cluster, so the field stays unset and can still
    // count as missing.
    if (!clusters.length) continue
    fields[field] = clusters[0].displayValue
    fieldSources[field] = clusters[0].source
    const values = clusters.map((it) => ({
      source: it.source,
      value: it.displayValue,
      confidence: it.score,
    }))
    // The field has its value by now; a conflict only adds the rival values for the user to judge.
    if (values.length > 1) mismatch.push({ field, values })
  }
  return { fields, fieldSources, mismatch }
}

/** The best first. */
function clusterFieldCandidates(results: InvoiceSourceResult[], field: TextField) {
  const clusters: InvoiceFieldCluster[] = []
  for (const result of results) {
    const { source } = result
    const displayValue = result.fields[field] ?? ''
    const normalizedValue = normalizeFieldValue(field, displayValue)
    if (!normalizedValue) continue
    const score = scoreOf(result, field)
    // Each candidate joins the first cluster it matches. Since near matches are allowed, the order
    // of the sources can influence the grouping.
    const same = clusters.find((it) => fieldValuesEqual(field, it.normalizedValue, normalizedValue))
    if (!same) clusters.push({ normalizedValue, displayValue, source, score })
    else {
      // Agreement adds up, so two sources at 0.6 each (1.2) beat a lone one at 1.0.
      same.score += score
      // The spelling shown follows the weight for this field, not the confidence.
      if (sourceFieldWeight(source, field) > sourceFieldWeight(same.source, field))
        Object.assign(same, { source, displayValue })
    }
  }
  return clusters.sort((a, b) => b.score - a.score)
}

function scoreOf({ source, confidence }: InvoiceSourceResult, field: InvoiceField): number {
  return confidence + sourceFieldWeight(source, field)
}

function sourceFieldWeight(source: InvoiceSource, field: InvoiceField): number {
  const base = isStructured({ source }) ? 0.18 : isWeak({ source }) ? 0.06 : 0.02
  const priority = FIELD_SOURCE_PRIORITY[field] ?? USUAL_PRIORITY
  if (!priority.length) return base
  const place = priority.indexOf(source)
  // An earlier place earns more: under QR_FIRST 'qr' gains 0.09, 'ofd' 0.06 and 'pdf' 0.03. A
  // source outside the list keeps half its base.
  return place < 0 ? base * 0.5 : base + (priority.length - place) * 0.03
}

function normalizeFieldValue(field: TextField, value: string): string | undefined {
  if (MONEY_FIELDS.includes(field)) return moneyForm(value)
  // A date that can't be read is still compared as trimmed text, so it isn't lost.
  if (field === 'issueDate') return findDate(value) ?? value.trim()
  if (field.endsWith('TaxNo')) return taxNumberForm(value)
  if (field === 'invoiceNo') return invoiceNumberForm(value)
  if (field.endsWith('Name')) return cleanPartyName(value) ?? withoutBlanks(value)
  return withoutBlanks(value).toUpperCase()
}

function fieldValuesEqual(field: TextField, a: string, b: string): boolean {
  // One cent of difference is tolerated: 10.00 and 10.01 agree, 10.00 and 10.02 don't. Rounding
  // after the multiplication keeps floating-point error from tipping that limit.
  if (MONEY_FIELDS.includes(field)) return Math.round(Math.abs(Number(a) - Number(b)) * 100) <= 1
  // Names may differ by two characters, which absorbs small misreadings; codes, numbers and dates
  // must match exactly.
  return field.endsWith('Name') ? editDistance(a, b) <= 2 : a === b
}

function editDistance(a: string, b: string): number {
  // Only the previous row of the distance table is kept. It starts as 0, 1, 2 and so on, the cost
  // of building each prefix of `b` from nothing.
  let above = Array.from({ length: b.length + 1 }, (_, column) => column)
  for (let row = 0; row < a.length; row++) {
    const line = [row + 1]
    for (let column = 0; column < b.length; column++) {
      const substitution = above[column] + (a[row] === b[column] ? 0 : 1)
      line.push(Math.min(substitution, above[column + 1] + 1, line[column] + 1))
    }
    above = line
  }
  return above[b.length]
}

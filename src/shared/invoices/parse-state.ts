/** What the page makes of a parse that it asked for itself. */

import { escapeHtml, unescapeHtml } from '../html.ts'
import { isRecord } from '../json.ts'
import { invoiceColumnForField, mapParserFieldsToInvoice } from './field-mapping.ts'
import { IMAGE_INVOICE_EXTENSIONS } from './files.ts'
import { blankInvoiceRecord, type InvoiceRecord } from './form-record.ts'
import type { PendingFileItem } from './intake.ts'
import { invoiceFieldLabel, sourceLabel } from './labels.ts'
import {
  type InvoiceFieldConflict,
  type InvoiceParseResult,
  type InvoiceSourceResult,
  withoutEmptyMembers,
} from './parse.ts'

/**
 * Taken from PendingFileItem so that the page's own parses and the listed files keep the same
 * three members.
 */
export type PendingParseState = Pick<
  PendingFileItem,
  'parse_type' | 'parse_reason' | 'parse_detail'
>

export interface FieldConflictRow {
  /** The invoice's column. */
  field: string
  label: string
  values: string
}

/** Without the bank defaults, which need the dictionary. */
export function recordOfParseResult(result: InvoiceParseResult): InvoiceRecord {
  // Sources that read nothing are left out. As the entries are keyed by source, a later result of
  // the same source would replace an earlier one.
  const sources = result.results
    .filter(({ fields }) => Object.keys(fields).length)
    .map(({ source, fields, confidence, errors, meta = {} }) => {
      // Only these members of `meta` are kept, beside the fields and errors. The raw text is not
      // in the trace; that of the QR code goes to `qr_raw`.
      const { timeMs, blockCount, engine } = meta
      return [source, { fields, confidence, errors, timeMs, blockCount, engine }]
    })
  // This is the form by sources that readInvoiceOcrRaw turns back into steps.
  const trace = { merged: result.fields, sources: Object.fromEntries(sources) }
  return blankInvoiceRecord({
    ...mapParserFieldsToInvoice(result.fields),
    verify_status: result.verify_status || 'pending',
    verify_source: result.verify_source || '',
    confidence: result.confidence ?? null,
    qr_raw: result.results.find(({ source, rawText }) => source === 'qr' && rawText)?.rawText ?? '',
    ocr_raw: JSON.stringify(trace, null, 2),
    mismatch_fields: JSON.stringify(buildFieldConflictRows(result.mismatch).map((it) => it.field)),
  })
}

export function buildFieldConflictRows(conflicts: InvoiceFieldConflict[]): FieldConflictRow[] {
  // A field for which no invoice column is found is dropped at the end, so the names stored in
  // `mismatch_fields` are not empty.
  return conflicts
    .map(({ field, values }) => ({
      field: invoiceColumnForField(field),
      label: labelOfField(field),
      values: values.map(({ source, value }) => `${source}: ${value}`).join('；'),
    }))
    .filter(({ field }) => field)
}

/** Why a file that was read still waits. */
export function buildPendingParseState(
  filePath: string,
  result: InvoiceParseResult,
  record: InvoiceRecord,
): PendingParseState {
  const lines = result.results.flatMap(describeSource)
  // The extra line is for pictures without any 'qr' result. A 'qr' result that found nothing
  // already has its line from describeSource.
  const isImage = IMAGE_INVOICE_EXTENSIONS.some((ending) => filePath.toLowerCase().endsWith(ending))
  if (isImage && !result.results.some(({ source }) => source === 'qr'))
    lines.push('二维码：未识别到二维码（图片件无法自动获取销售方，请人工补录或走平台查验）')

  // The order of the checks sets which reason is shown: unfit first, then conflicts, then missing
  // values. An unfit file returns before its conflicts are listed.
  const whyUnfit = result.results.find((it) => it.whyUnfit)?.whyUnfit
  if (whyUnfit) return stateOf('warning', whyUnfit, lines)
  const conflicts = buildFieldConflictRows(result.mismatch).map(
    ({ label, values }) => `字段冲突：${label} ${values}`,
  )
  if (conflicts.length) return stateOf('danger', '字段冲突', [...lines, ...conflicts])
  // With nothing unfit, in conflict or missing, the reading itself succeeded, so the last message
  // puts the failure on archiving or saving.
  const missing = missingForRegistration(record).join('、')
  return missing
    ? stateOf('warning', `缺少${missing}`, [
        ...lines,
        `自动入库要求：价税合计、销方名称都必须识别到；当前缺少 ${missing}`,
      ])
    : stateOf('warning', '入库失败', [
        ...lines,
        '识别成功，但复制归档或写入数据库失败，请手工处理。',
      ])
}

export function failedParseState(error: string): PendingParseState {
  return stateOf('danger', '解析失败', [error || '解析过程异常'])
}

/** The page asks less of an invoice than the queue does before it registers it unasked. */
export function missingForRegistration({ total_amount, seller_name }: InvoiceRecord): string[] {
  // An amount of 0 counts as present, since only null and undefined are missing. An empty seller
  // name counts as missing.
  return [...(total_amount == null ? ['价税合计'] : []), ...(seller_name ? [] : ['销方名称'])]
}

/** A detail is stored as HTML, and shown as plain lines. */
export function textOfParseDetail(detail = ''): string {
  // Splitting has to come before unescaping. An escaped tag inside a value, as in `&lt;br&gt;店`,
  // would otherwise be taken for a line break.
  return detail
    .split(/<br\s*\/?>/i)
    .map(unescapeHtml)
    .join('\n')
}

function stateOf(
  parse_type: PendingParseState['parse_type'],
  parse_reason: string,
  lines: string[],
): PendingParseState {
  // Each line is escaped before joining, so the only real break tags are those put between lines.
  // textOfParseDetail relies on that.
  return { parse_type, parse_reason, parse_detail: lines.map(escapeHtml).join('<br>') }
}

function describeSource({ source, fields, errors, rawText, meta }: InvoiceSourceResult): string[] {
  const filled = Object.entries(withoutEmptyMembers(fields))
  // Recognition through Baidu arrives as 'ocr' and is told apart only by its provider; it borrows
  // the label of 'api'.
  const label = sourceLabel(source === 'ocr' && meta?.provider === 'baidu' ? 'api' : source)
  const found = filled.length ? `识别到 ${filled.length} 项映射字段` : '未识别到有效映射字段'
  // sourceLabel hands back unlisted names as they are, so 未知 appears only when the source itself
  // is empty. Errors follow the count on the same line, and each filled field gets its own.
  return [
    `${label || '未知'}：${[found, ...errors].join('；')}`,
    ...filled.map(([field, value]) => `  映射字段 ${labelOfField(field)}=${describeValue(value)}`),
    ...(source === 'qr' && rawText ? [`  二维码原文=${rawText}`] : []),
  ]
}

function describeValue(value: unknown): string {
  if (Array.isArray(value)) return value.map(describeValue).join('，')
  if (!isRecord(value)) return String(value)
  // The first of these members that is neither null nor undefined is shown, so `{ word: '10.00' }`
  // gives 10.00. An object with none of them is shown as JSON rather than as [object Object].
  return String(value.word ?? value.words ?? value.value ?? value.text ?? JSON.stringify(value))
}

/**
 * Goes through the column name because the labels are keyed by it: `totalAmount` becomes
 * `total_amount`, then 价税合计.
 */
function labelOfField(field: string): string {
  return invoiceFieldLabel(invoiceColumnForField(field))
}

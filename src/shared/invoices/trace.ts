/** How a file was recognised, for the user to read. */

import { isRecord, parseJsonRecord } from '../json.ts'
import { distinct } from '../lists.ts'
import { textOf } from '../reimbursement/tables.ts'
import type { InvoiceOcrRaw } from './intake.ts'
import { amountSourceLabel } from './labels.ts'
import { toRecognitionStep } from './merge.ts'
import { stepsOfSources, uncalledPlatformStep } from './ocr-raw.ts'
import type { InvoiceParsedFields, InvoiceParseResult, ParsedInvoiceRow } from './parse.ts'

/**
 * The order here is the order of the rows in `compareSources`. A field missing here is still
 * shown, after these and under its own name.
 */
const COMPARED_FIELDS: Record<string, string> = {
  invoiceNo: '发票号码',
  invoiceCode: '发票代码',
  issueDate: '开票日期',
  checkCode: '校验码',
  sellerName: '销售方',
  sellerTaxNo: '销售方税号',
  buyerName: '购买方',
  buyerTaxNo: '购买方税号',
  totalAmount: '价税合计',
  amountWithoutTax: '不含税金额',
  taxAmount: '税额',
  totalAmountCn: '价税合计(大写)',
  drawer: '开票人',
  invoiceType: '发票类型',
}
const SHOWN_JSON_LENGTH = 50

/** Nothing when no step was recorded. */
export function readStoredTrace(stored: unknown): InvoiceOcrRaw | undefined {
  const record = typeof stored === 'string' ? parseJsonRecord(stored) : stored
  if (!isRecord(record)) return undefined
  // Recorded steps win; a record without them has its steps worked out from `sources`. What gives
  // no list, or an empty one, counts as no trace.
  const steps = record.steps ?? (isRecord(record.sources) && stepsOfSources(record.sources))
  if (!Array.isArray(steps) || !steps.length) return undefined
  // `compareSources` reads the members of `merged`, so it must be an object even where none was
  // stored.
  return { ...record, steps, merged: record.merged ?? {} }
}

export function traceOfParseResult({ results, fields }: InvoiceParseResult): InvoiceOcrRaw {
  const steps = results.filter(({ source }) => source !== 'ocr').map(toRecognitionStep)
  // The trace of a parse always has a platform step, so a check that was not made is shown as
  // such.
  if (!steps.some(({ step }) => step === 'platform_verify'))
    steps.push(uncalledPlatformStep('未触发'))
  return { steps, merged: fields }
}

/** For a file of which only the result is known. */
export function summarizeParsedInvoice(row: ParsedInvoiceRow): string {
  const lines = Object.entries({
    发票号码: row.invoice_no,
    开票日期: row.invoice_date,
    销售方: row.seller_name,
    价税合计: row.total_amount,
    不含税金额: row.amount,
    税额: row.tax_amount,
    识别层级: row.ocr_level,
    金额来源: amountSourceLabel(textOf(row.amount_source)),
    导入状态: row.import_status,
  }).flatMap(([label, value]) => (textOf(value) ? `${label}: ${value}` : []))
  // Lines without a value are left out, so a row with none at all needs this sentence to avoid an
  // empty text.
  return lines.join('\n') || '已有识别缓存，但没有可展示的明细字段'
}

/** One row for each field that has a value; `overruled` are the values that lost a dispute. */
export function compareSources({ steps, merged }: InvoiceOcrRaw) {
  const fieldsOf = (name: string) => steps.find(({ step }) => step === name)?.fields
  // Fields of all steps are gathered, though only some steps have a column; a field known to
  // another step alone is dropped by the last filter unless it was merged.
  const met = [...steps.map(({ fields }) => fields ?? {}), merged].flatMap(Object.keys)
  return distinct([...Object.keys(COMPARED_FIELDS), ...met])
    .filter((field) => field !== 'items')
    .map((field) => {
      const shown = (fields: InvoiceParsedFields = {}) => cellText(Reflect.get(fields, field))
      const qr = shown(fieldsOf('qr'))
      // The OFD value is used only where the PDF step shows none, field by field.
      const file = shown(fieldsOf('pdf')) || shown(fieldsOf('ofd'))
      const final = shown(merged)
      // A dispute needs both values, compared as shown. With qr 100.00, file 90.00 and final
      // 100.00, only 90.00 is overruled; if the final value is a third one, both are.
      const overruled = qr && file && qr !== file ? [qr, file].filter((it) => it !== final) : []
      return { label: COMPARED_FIELDS[field] ?? field, qr, file, final, overruled }
    })
    .filter(({ qr, file, final }) => qr || file || final)
}

function cellText(value: unknown): string {
  // Lists show only their count and records only the start of their JSON, so that a cell stays
  // short.
  if (Array.isArray(value)) return `[${value.length}项]`
  return isRecord(value) ? JSON.stringify(value).slice(0, SHOWN_JSON_LENGTH) : textOf(value)
}

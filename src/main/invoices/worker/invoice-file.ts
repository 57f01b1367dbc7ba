/*
 * Finds out what kind of file it has, lets the PDF or OFD reader take it, and merges the outcome
 * into one result. A reader's failure becomes a result with confidence 0, so it passes through the
 * same merge as a success. processInvoiceFile builds on parseInvoiceFile and adds the hash, the
 * size and the values in the form of invoice columns. A failure while sniffing is not caught and
 * reaches the caller.
 */
import { stat } from 'node:fs/promises'
import {
  invoiceColumnForField,
  mapParserFieldsToInvoice,
} from '../../../shared/invoices/field-mapping.ts'
import { mergeInvoiceSourceResults, toRecognitionStep } from '../../../shared/invoices/merge.ts'
import type {
  InvoiceParseResult,
  InvoiceProcessResult,
  InvoiceSource,
  InvoiceSourceResult,
} from '../../../shared/invoices/parse.ts'
import { readNumber } from '../../../shared/numbers.ts'
import { messageOf } from '../../../shared/text.ts'
import { digestOfFile } from '../../app/digests.ts'
import { UnfitInvoiceFileError } from './fitness.ts'
import { readOfdInvoice } from './ofd.ts'
import { readPdfInvoice } from './pdf.ts'
import { type InvoiceFileSniff, sniffInvoiceFile } from './sniff.ts'

/** A file that can be opened never fails: what keeps it from being read is among its errors. */
export async function parseInvoiceFile(filePath: string): Promise<InvoiceParseResult> {
  return mergeInvoiceSourceResults([await readSource(filePath, await sniffInvoiceFile(filePath))])
}

export async function processInvoiceFile(filePath: string): Promise<InvoiceProcessResult> {
  // A digest that fails gives null and does not stop the parsing.
  const fileHash = await digestOfFile(filePath).catch(() => null)
  const merged = await parseInvoiceFile(filePath)
  const firstOf = (source: InvoiceSource) => merged.results.find((it) => it.source === source)
  const qr = firstOf('qr')
  // A source without a result leaves its members empty or false. structuredParseSucceeded takes an
  // OFD or PDF result with a confidence of at least 0.3 and a seller's name; an invoice number
  // alone is not enough.
  return {
    filePath,
    fileHash,
    fileSize: (await stat(filePath).catch(() => undefined))?.size ?? 0,
    parsedFields: merged.fields,
    mismatchFields: merged.mismatch.map(({ field }) => invoiceColumnForField(field)),
    steps: [qr, firstOf('pdf'), firstOf('ofd')].flatMap((it) => (it ? toRecognitionStep(it) : [])),
    invoiceData: { ...mapParserFieldsToInvoice(merged.fields, merged), qr_raw: qr?.rawText },
    whyUnfit: merged.results.find(({ whyUnfit }) => whyUnfit)?.whyUnfit,
    qrFields: qr?.fields ?? {},
    qrSuccess: Boolean(qr?.confidence && qr.fields.invoiceNo),
    qrAmount: readNumber(qr?.fields.totalAmount),
    structuredParseSucceeded: merged.results.some(
      ({ source, confidence, fields }) =>
        (source === 'ofd' || source === 'pdf') && confidence >= 0.3 && fields.sellerName,
    ),
  }
}

async function readSource(filePath: string, sniff: InvoiceFileSniff): Promise<InvoiceSourceResult> {
  if (sniff.isPdf) return readPdfInvoice(filePath).catch((error) => unread('pdf', error))
  if (sniff.isOfd) return readOfdInvoice(filePath).catch((error) => unread('ofd', error))
  const reason = sniff.isImage
    ? '图片发票需要手工录入：请对照预览填写票面信息'
    : `暂不支持的文件类型：${sniff.ext || 'unknown'}`
  // No reader ran, so the sniffed facts go along as meta.
  return { ...unread('manual', reason), meta: sniff }
}

/**
 * whyUnfit is set just for an UnfitInvoiceFileError, with the same message as in errors; for other
 * failures the member is absent.
 */
function unread(source: InvoiceSource, reason: unknown): InvoiceSourceResult {
  const errors = [messageOf(reason)]
  const isUnfit = reason instanceof UnfitInvoiceFileError
  return { source, fields: {}, confidence: 0, errors, ...(isUnfit && { whyUnfit: errors[0] }) }
}

/*
 * Turns an OFD archive into the fields, text and confidence of one invoice. The archive is walked
 * twice, first against the limits and then to unpack it, and its XML entries become documents in
 * the order of the walk. Two guards may throw before any field is taken for the result. An XML
 * that does not parse stops nothing: its error is reported and its stripped text still counts.
 */
import path from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import {
  type InvoiceSourceResult,
  REQUIRED_INVOICE_FIELDS,
} from '../../../shared/invoices/parse.ts'
import { sourceConfidence } from '../../../shared/invoices/recognition-tier.ts'
import { normalizeInvoiceText } from '../../../shared/invoices/text/forms.ts'
import { extractInvoiceTextFields } from '../../../shared/invoices/text/text-fields.ts'
import { verifyZipChecksum, visitSafeZip } from '../../app/zip/index.ts'
import { assertIsNoTextBomb, assertIsOneInvoice } from './fitness.ts'
import { extractOfdCustomFields } from './ofd-fields.ts'
import { buildFlatKeyMap } from './ofd-keys.ts'
import {
  collectXmlTexts,
  readXmlDocument,
  stripXmlTags,
  visitElements,
  type XmlDocument,
} from './ofd-xml.ts'
import { INVOICE_ZIP_LIMITS } from './sniff.ts'

const LABEL = 'OFD 发票'

/** An OFD is a zip of XML documents. Their named values count first, their bare text after. */
export async function readOfdInvoice(filePath: string): Promise<InvoiceSourceResult> {
  const documents = await readXmlEntries(filePath)
  if (!documents.length) throw new Error('OFD 内未找到 XML 文件，文件可能损坏或不是标准 OFD。')
  // A document without a tree adds nothing to the first half, so only the second half carries its
  // text.
  const text = [
    ...documents.flatMap(({ tree }) => collectXmlTexts(tree)),
    ...documents.map(({ text }) => stripXmlTags(text)),
  ].join('\n')
  assertIsNoTextBomb(text)
  assertIsOneInvoice(listOfdInvoiceNumbers(documents))
  const custom = extractOfdCustomFields(buildFlatKeyMap(documents))
  const rawText = normalizeInvoiceText(text)
  const isComplete = REQUIRED_INVOICE_FIELDS.every((field) => custom[field])
  // The spread order decides conflicts: if both sources give an `invoiceNo`, the one from `custom`
  // stays.
  const fields = isComplete ? custom : { ...extractInvoiceTextFields(rawText), ...custom }
  return {
    source: 'ofd',
    fields,
    confidence: sourceConfidence(fields, 'ofd'),
    rawText,
    errors: documents.flatMap(({ error }) => error ?? []),
    meta: {
      xmlCount: documents.length,
      fileName: path.basename(filePath),
      hasCustomData: Object.keys(custom).length > 0,
    },
  }
}

/** An OFD may hold several documents, each with its own data. */
function listOfdInvoiceNumbers(documents: XmlDocument[]): string[] {
  const numbers: string[] = []
  const trees = documents.map(({ tree }) => tree)
  visitElements(trees, (name, tree) => {
    if (name !== 'DocBody') return
    // A key map for each body keeps the numbers apart, so two bodies with a number give two
    // entries; a body without one adds none.
    const { invoiceNo } = extractOfdCustomFields(buildFlatKeyMap([{ text: '', tree }]))
    if (invoiceNo) numbers.push(invoiceNo)
  })
  return numbers
}

/** Nothing is unpacked before the whole archive has passed the limits. */
async function readXmlEntries(filePath: string): Promise<XmlDocument[]> {
  await visitSafeZip(filePath, LABEL, INVOICE_ZIP_LIMITS)
  const documents: XmlDocument[] = []
  await visitSafeZip(filePath, LABEL, INVOICE_ZIP_LIMITS, async (entry, open) => {
    if (!/\.xml$/i.test(entry.fileName)) return verifyZipChecksum(entry, open)
    const bytes = await buffer(await open())
    // The check reads the bytes already in memory, so the entry is not unpacked a second time.
    await verifyZipChecksum(entry, async () => Readable.from([bytes]))
    documents.push(readXmlDocument(entry.fileName, new TextDecoder().decode(bytes)))
  })
  return documents
}

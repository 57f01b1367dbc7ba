/*
 * Reads the text layer of a PDF and takes the invoice fields from it. Pages are read one after
 * another and kept apart, since the check for a single invoice looks at the list while the field
 * extraction looks at the joined text. A file that opens but holds no text is a result with low
 * confidence; one that cannot be opened throws.
 */
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { PDFPageProxy } from 'pdfjs-dist'
import type { InvoiceSourceResult } from '../../../shared/invoices/parse.ts'
import { sourceConfidence } from '../../../shared/invoices/recognition-tier.ts'
import { normalizeInvoiceText } from '../../../shared/invoices/text/forms.ts'
import {
  extractInvoiceTextFields,
  listInvoiceNumbers,
} from '../../../shared/invoices/text/text-fields.ts'
import { messageOf } from '../../../shared/text.ts'
import { assertIsNoTextBomb, assertIsOneInvoice } from './fitness.ts'

/** In points; less is the rounding of the program that made the file. */
const SAME_BASELINE = 0.1

export async function readPdfInvoice(filePath: string): Promise<InvoiceSourceResult> {
  const { texts, ...meta } = await extractPdfText(await readFile(filePath))
  const text = texts.join('\n\n')
  assertIsNoTextBomb(text)
  const rawText = normalizeInvoiceText(text)
  // Comes before the check for one invoice, so a scan gets the advice to use OCR.
  if (!rawText) {
    const errors = ['PDF 未抽取到文本，可能是扫描件。建议回落到 pdfToImage + OCR。']
    return { source: 'pdf', fields: {}, confidence: 0.05, rawText, errors, meta }
  }
  assertIsOneInvoice(listInvoiceNumbers(texts))
  const fields = extractInvoiceTextFields(rawText)
  const confidence = sourceConfidence(fields, 'pdf')
  return { source: 'pdf', fields, confidence, rawText, errors: [], meta }
}

async function extractPdfText(bytes: Buffer) {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  // Without the character maps, a Chinese font that is not embedded gives no text and no error.
  const cMaps = fileURLToPath(new URL('cmaps', import.meta.resolve('pdfjs-dist/package.json')))
  // pdf.js wants a plain `Uint8Array`, not a `Buffer`, and appends the map's name to `cMapUrl`,
  // hence the closing slash.
  const loading = getDocument({ data: new Uint8Array(bytes), cMapUrl: `${cMaps}/`, verbosity: 0 })
  try {
    const document = await loading.promise
    const texts: string[] = []
    for (let number = 1; number <= document.numPages; number++)
      texts.push(await textOfPage(await document.getPage(number)))
    const { info } = await document.getMetadata()
    return { texts, pages: texts.length, info }
  } catch (cause) {
    const trouble = (cause as Error).name === 'PasswordException' ? '设有密码' : '已损坏或格式不对'
    throw new Error(`PDF ${trouble}，无法读取（${messageOf(cause)}）`, { cause })
  } finally {
    // Runs after success and failure alike, to release the document and its worker.
    await loading.destroy()
  }
}

/** In the order of drawing, on which the fully digital layout relies; never sorted by position. */
async function textOfPage(page: PDFPageProxy): Promise<string> {
  const asShown = page.getViewport({ scale: 1 })
  let text = ''
  let baseline: number | undefined
  for (const item of (await page.getTextContent()).items) {
    // Empty items are passed over before they can move the baseline.
    if (!('str' in item) || !item.str) continue
    // Entries 4 and 5 are the item's origin; the viewport turns them with the page's rotation, so
    // `y` runs down the page as shown.
    const [, y] = asShown.convertToViewportPoint(item.transform[4], item.transform[5])
    // Compared with the item just before: from 100 to 100.05 the line goes on, from 100 to 112 a
    // new one starts.
    if (baseline !== undefined && Math.abs(y - baseline) > SAME_BASELINE) text += '\n'
    text += item.str
    baseline = y
  }
  return text
}

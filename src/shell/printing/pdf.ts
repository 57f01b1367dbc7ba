/*
 * Prints a loaded page to PDF and measures, counts or turns the pages of finished PDFs. Options
 * are checked before the browser is asked, and its failures become messages for the user. The PDF
 * library is imported only when a finished document has to be read.
 */
import { A4_PAGE_SIZE, type PageRange, type PrintOptions } from '../../shared/print/printers.ts'
import { messageOf } from '../../shared/text.ts'
import type { BrowserPage } from './types.ts'

/**
 * PDF lengths are in points, 72 to the inch: 595.28 points make 210 mm.
 */
const MM_PER_POINT = 25.4 / 72

export async function renderPdf(page: BrowserPage, options: PrintOptions): Promise<Uint8Array> {
  // Sizes come in thousandths of a millimetre: 210000 becomes `210mm`.
  const { width, height } = options.pageSize ?? A4_PAGE_SIZE
  const scale = (options.scaleFactor ?? 100) / 100
  const isSize = [width, height].every((length) => Number.isFinite(length) && length > 0)
  // Written as a negation so that NaN is refused too. Scales from 10 to 200 percent pass.
  if (!isSize || !(scale >= 0.1 && scale <= 2)) throw new Error('打印纸张或比例无效')
  const pageRanges = (options.pageRanges ?? []).map(countedFromOne).join(',')
  try {
    return await page.pdf({
      width: `${width / 1000}mm`,
      height: `${height / 1000}mm`,
      landscape: options.landscape === true,
      preferCSSPageSize: true,
      printBackground: true,
      scale,
      pageRanges,
    })
  } catch (cause) {
    // The page's steps may wrap the browser's error, so the inner cause is read first.
    if (/page range/i.test(messageOf((cause as Error).cause ?? cause)))
      throw new Error('所选页码超出了总页数，没有打印', { cause })
    throw new Error('打印内容没有生成，请重试', { cause })
  }
}

export async function countPdfPages(pdf: Uint8Array): Promise<number> {
  return (await loadPdf(pdf)).getPageCount()
}

/** In whole millimetres: the browser misses the size it was asked for by a few tenths. */
export async function firstPageSize(pdf: Uint8Array) {
  const { width, height } = (await loadPdf(pdf)).getPage(0).getSize()
  return { widthMm: Math.round(width * MM_PER_POINT), heightMm: Math.round(height * MM_PER_POINT) }
}

/** Turns the pages that lie across the paper. */
export async function turnOntoPaper(pdf: Uint8Array, isPaperWide: boolean): Promise<Uint8Array> {
  const { degrees } = await import('@cantoo/pdf-lib')
  const document = await loadPdf(pdf)
  // A page counts as wide only if wider than high: 297 × 210 is turned for upright paper, while a
  // square page is turned for wide paper.
  const across = document
    .getPages()
    .filter((page) => page.getWidth() > page.getHeight() !== isPaperWide)
  for (const page of across) page.setRotation(degrees(270))
  // With nothing to turn, the same bytes go back without being rewritten.
  return across.length ? document.save() : pdf
}

async function loadPdf(pdf: Uint8Array) {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  // Keeps the library from putting its own producer and dates into the document.
  return PDFDocument.load(pdf, { updateMetadata: false })
}

function countedFromOne({ from, to }: PageRange) {
  // Both ends are included and count from zero: 0 to 2 becomes `1-3`, and equal ends mean a single
  // page.
  if (!Number.isInteger(from) || !Number.isInteger(to) || from < 0 || to < from)
    throw new Error('打印页码范围无效')
  return `${from + 1}-${to + 1}`
}

/*
 * Collects the pages of several PDFs in one document. Pages are copied first because pdf-lib
 * refuses to add a page that belongs to another document.
 */
import { PDFDocument } from '@cantoo/pdf-lib'

export function createDocument(): Promise<PDFDocument> {
  return PDFDocument.create()
}

export async function appendPdf(merged: PDFDocument, bytes: Uint8Array) {
  const source = await PDFDocument.load(bytes)
  for (const page of await merged.copyPages(source, source.getPageIndices())) merged.addPage(page)
}

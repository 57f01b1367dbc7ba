import type { Printer } from '../../src/shared/print/printers.ts'
import type { BrowserPage, PrinterJob, Printers } from '../../src/shell/printing/types.ts'

export const TEST_PRINTERS: readonly Printer[] = [
  { name: '报表打印机', displayName: '报表打印机', isDefault: true, status: '3' },
  { name: '凭证打印机', displayName: '凭证打印机', isDefault: false, status: '3' },
]

/** Printers that hand each job to the test; `choose` answers the dialog with a name or nothing. */
export function scriptedPrinters(
  printers: readonly Printer[],
  choose: () => string | undefined,
  keep: (job: PrinterJob) => void,
): Printers {
  return {
    list: async () => [...printers],
    async choose() {
      const printerName = choose()
      return printerName ? { printerName } : undefined
    },
    send: async (job) => keep(job),
  }
}

/** Stands for the main page of a core that has no window: one empty sheet. */
export const emptyPage: BrowserPage = {
  evaluate: async () => undefined,
  async pdf({ width = '', height = '' } = {}) {
    const { PDFDocument } = await import('@cantoo/pdf-lib')
    const points = (mm: string | number) => (Number.parseFloat(`${mm}`) / 25.4) * 72
    const document = await PDFDocument.create()
    document.addPage([points(width), points(height)])
    return document.save()
  },
}

/** The size and the text of each page of a PDF, the text without blanks. */
export async function readPdfPages(pdf: Uint8Array) {
  const { PDFiumLibrary } = await import('@hyzyla/pdfium')
  const library = await PDFiumLibrary.init()
  const document = await library.loadDocument(pdf)
  const pages = [...document.pages()].map((page) => {
    const { originalWidth, originalHeight } = page.getOriginalSize()
    return {
      widthMm: (originalWidth / 72) * 25.4,
      heightMm: (originalHeight / 72) * 25.4,
      // Some fonts name the radical where the character looks the same.
      text: page.getText().normalize('NFKC').replace(/\s/g, ''),
    }
  })
  document.destroy()
  library.destroy()
  return pages
}

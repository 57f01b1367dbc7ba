/*
 * Binds the hidden browser, the main window's page and the system's printers into one printing
 * service. A print job first settles its printer, then renders the PDF, then finds the paper, and
 * only then is sent, so a cancelled choice or an unknown printer costs no rendering. Failures of
 * `print` come back as an outcome, while those of `run` and `renderPdf` reject.
 */
import { A4_PAGE_SIZE, type PrintOptions, type PrintOutcome } from '../../shared/print/printers.ts'
import { messageOf, toTrimmedText } from '../../shared/text.ts'
import { querySystemChineseFonts } from './fonts.ts'
import { createHiddenBrowser } from './hidden-browser.ts'
import { countPdfPages, firstPageSize, renderPdf } from './pdf.ts'
import type { BrowserPage, PrintablePage, PrinterJob, Printers, Printing } from './types.ts'

/** A page becomes a PDF, and that goes to the printer: the browser's own printing knows only A4. */
export function createPrinting(
  printers: Printers,
  openMainPage: () => BrowserPage | undefined,
): Printing {
  const browser = createHiddenBrowser()

  function mainPage() {
    const page = openMainPage()
    if (!page) throw new Error('窗口尚未打开，无法打印')
    return page
  }

  // Takes a function because the main page is looked up anew at each call; it may not exist yet
  // when this object is built.
  function printable(page: () => BrowserPage): PrintablePage {
    return {
      run: async (script) => page().evaluate(script),
      renderPdf: async (options = {}) => renderPdf(page(), options),
      async print(options) {
        try {
          // Without `await` here, a rejection would pass by the `catch` and reach the caller.
          return await print(page(), options, printers)
        } catch (error) {
          console.error('[print]', error)
          return { status: 'failed', reason: messageOf(error) }
        }
      },
    }
  }

  return {
    async openHiddenPage(file, options) {
      const page = await browser.open(file, options)
      return { ...printable(() => page), close: page.close }
    },
    mainPage: printable(mainPage),
    countPdfPages,
    listPrinters: () => printers.list(),
    listChineseFonts: () => querySystemChineseFonts(),
    close: browser.close,
  }
}

async function print(
  page: BrowserPage,
  options: PrintOptions,
  printers: Printers,
): Promise<PrintOutcome> {
  const choice = await findPrinter(toTrimmedText(options.printerName), printers)
  if (!choice) return { status: 'cancelled' }
  // Page ranges picked with the printer win over those in the options. A printer found by name
  // brings neither ranges nor copies, so it prints the options' ranges once.
  const { printerName, copies = 1, pageRanges = options.pageRanges } = choice
  const pdf = await renderPdf(page, { ...options, pageRanges })
  await printers.send({ printerName, pdf, paper: await paperFor(pdf, options), copies })
  return { status: 'done' }
}

async function findPrinter(name: string, printers: Printers): ReturnType<Printers['choose']> {
  const installed = await printers.list()
  if (!name) {
    if (!installed.length) throw new Error('本机没有可用的打印机，请先在系统中添加打印机')
    return printers.choose(installed)
  }
  // Spaces and letter case don't count, but the job carries the name as the system spells it.
  const printer = installed.find((one) => one.name.trim().toLowerCase() === name.toLowerCase())
  if (!printer) throw new Error(`找不到打印机“${name}”，没有打印。请在打印设置中重新选择打印机`)
  return { printerName: printer.name }
}

/**
 * Page sizes come in thousandths of a millimetre: 210000 becomes 210. Without one, the first page
 * decides. An A4 page, upright or lying, takes the shared A4 size through a second call, which
 * ends at the first line.
 */
async function paperFor(pdf: Uint8Array, { pageSize }: PrintOptions): Promise<PrinterJob['paper']> {
  if (pageSize) return { widthMm: pageSize.width / 1000, heightMm: pageSize.height / 1000 }
  const size = await firstPageSize(pdf)
  const sides = [size.widthMm, size.heightMm]
  const isA4 = Math.min(...sides) === 210 && Math.max(...sides) === 297
  return isA4 ? paperFor(pdf, { pageSize: A4_PAGE_SIZE }) : size
}

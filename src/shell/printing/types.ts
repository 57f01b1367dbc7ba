import type { Page } from 'playwright-core'
import type { ChineseFont } from '../../shared/print/fonts.ts'
import type { PageRange, Printer, PrintOptions, PrintOutcome } from '../../shared/print/printers.ts'

export interface Printing {
  /** Loads an HTML file unseen. The page opens no window, follows no link and has no network. */
  openHiddenPage(file: string, options: { allowsScripts: boolean }): Promise<HiddenPage>
  /** The page of the main window. */
  readonly mainPage: PrintablePage
  countPdfPages(pdf: Uint8Array): Promise<number>
  listPrinters(): Promise<Printer[]>
  /** Asks the system anew each time, which takes seconds on Windows. */
  listChineseFonts(): Promise<ChineseFont[]>
  /** Ends the hidden pages' browser; the next page starts it again. */
  close(): Promise<void>
}

/** Always with backgrounds, and with no margins but those of the page's own rules. */
export interface PrintablePage {
  /** Answers the value of an expression, awaited. */
  run(script: string): Promise<unknown>
  renderPdf(options?: Omit<PrintOptions, 'printerName'>): Promise<Uint8Array>
  /** At true size. What a named printer cannot take goes to no other. */
  print(options: PrintOptions): Promise<PrintOutcome>
}

export interface HiddenPage extends PrintablePage {
  close(): Promise<void>
}

/** What printing needs of a page in a browser. */
export interface BrowserPage {
  evaluate(script: string): Promise<unknown>
  pdf(options: Parameters<Page['pdf']>[0]): Promise<Uint8Array>
}

/** The printers of one operating system. */
export interface Printers {
  list(): Promise<Printer[]>
  /** Nothing when the user cancels. */
  choose(printers: readonly Printer[]): Promise<PrinterChoice | undefined>
  send(job: PrinterJob): Promise<void>
}

export interface PrinterChoice {
  printerName: string
  copies?: number
  pageRanges?: readonly PageRange[]
}

export interface PrinterJob {
  printerName: string
  /** Only the pages to print. One that lies across the paper is turned onto it. */
  pdf: Uint8Array
  paper: { widthMm: number; heightMm: number }
  copies: number
}

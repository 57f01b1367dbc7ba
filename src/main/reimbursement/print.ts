/*
 * Lists the printers and prints the main page through the shell's printing interface. Options are
 * checked by type before they are passed on, and a paper size that the caller leaves out is read
 * from the page itself.
 */
import type { Printer, PrintOptions } from '../../shared/print/printers.ts'
import type { Envelope } from '../../shared/reimbursement/envelope.ts'
import { textOf } from '../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../shared/text.ts'
import { shell } from '../app/environment.ts'

/** The travel forms say in this element which paper they are laid out for. */
const READ_TRAVEL_PAGE_RULE = `document.getElementById('travel-print-page')?.textContent`

export async function listPrinters(): Promise<Required<Printer>[]> {
  const printers = await shell().printing.listPrinters()
  return printers.map(({ name, displayName, isDefault, status }) => ({
    name,
    displayName: displayName || name,
    isDefault,
    status: status ?? '',
  }))
}

/** Prints the main page as it stands; without a printer's name the user is asked. */
export async function printCurrentView(options?: PrintOptions): Promise<Envelope> {
  const { printerName, landscape, scaleFactor, pageRanges, pageSize } = options ?? {}
  // An option of the wrong type is dropped rather than refused. The page is only asked for its
  // size when pageSize is missing.
  const outcome = await shell().printing.mainPage.print({
    printerName: toTrimmedText(printerName),
    landscape: typeof landscape === 'boolean' ? landscape : undefined,
    scaleFactor: typeof scaleFactor === 'number' ? scaleFactor : undefined,
    pageRanges: Array.isArray(pageRanges) ? pageRanges : undefined,
    pageSize: pageSize ?? (await readTravelPageSize()),
  })
  if (outcome.status === 'done') return { success: true }
  const error = outcome.status === 'cancelled' ? '已取消打印' : outcome.reason || '打印失败'
  return { success: false, error }
}

async function readTravelPageSize(): Promise<PrintOptions['pageSize']> {
  // If the script fails in the page, the rule counts as empty and printing goes on without a size.
  const rule = await shell()
    .printing.mainPage.run(READ_TRAVEL_PAGE_RULE)
    .catch(() => '')
  const sizesMm = /size:\s*([\d.]+)mm\s+([\d.]+)mm/i.exec(textOf(rule))?.slice(1) ?? []
  // Millimetres become thousandths: "size: 210mm 297mm" gives 210000 and 297000. Without a match
  // both are undefined, and the comparison below fails.
  const [width, height] = sizesMm.map((mm) => Math.round(Number(mm) * 1000))
  return width > 0 && height > 0 ? { width, height } : undefined
}

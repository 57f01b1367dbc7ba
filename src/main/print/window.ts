import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { firstLayoutOf } from '../../shared/print/layout.ts'
import { A4_PAGE_SIZE, type PrintOptions } from '../../shared/print/printers.ts'
import type { HiddenPage, PrintablePage } from '../../shell/printing/types.ts'
import { now } from '../app/clock.ts'
import { shell } from '../app/environment.ts'
import { assertDocumentFontsInstalled } from './fonts.ts'
import { type Pagination, runPrintPagination } from './pagination.ts'

const LARGEST_DOCUMENT_BYTES = 20 * 1024 * 1024

/**
 * Loads the document into a hidden page of its own and breaks a profiled one into pages. The page
 * and its file live only as long as `action`.
 */
export async function withPrintWindow<Result>(
  html: string,
  purpose: string,
  action: (page: PrintablePage, pagination?: Pagination) => Result | Promise<Result>,
): Promise<Result> {
  assertPrintableSize(html)
  await assertDocumentFontsInstalled(html)
  const isProfiled = firstLayoutOf(html) !== undefined
  const name = `xcjs-${purpose}-${now().getTime()}-${randomBytes(6).toString('hex')}.html`
  const file = path.join(tmpdir(), name)
  let page: HiddenPage | undefined
  try {
    await writeFile(file, html, { flag: 'wx', mode: 0o600 }).catch((cause) => {
      throw new Error('打印用的临时文件没有写成，请确认磁盘还有空间，然后重试', { cause })
    })
    page = await shell().printing.openHiddenPage(file, { allowsScripts: isProfiled })
    const pagination = isProfiled ? await runPrintPagination(page.run) : undefined
    if (pagination) assertPrintableSize(pagination.html)
    return await action(page, pagination)
  } finally {
    await page?.close()
    // What has been printed must not be reported as failed.
    await rm(file, { force: true, maxRetries: 3 }).catch((error) => console.warn('[print]', error))
  }
}

/** On A4, turned as the first sheet asks. A dialog that the user cancels is no failure. */
export async function printDocument(
  html: string,
  purpose: string,
  { printerName, pageRanges }: Pick<PrintOptions, 'printerName' | 'pageRanges'>,
) {
  const layout = firstLayoutOf(html)
  const landscape = layout !== undefined && layout.pageWidthMm > layout.pageHeightMm
  const outcome = await withPrintWindow(html, purpose, (page) =>
    page.print({ printerName, pageRanges, landscape, pageSize: A4_PAGE_SIZE }),
  )
  if (outcome.status === 'failed') throw new Error(outcome.reason || '打印失败')
  return outcome.status
}

/**
 * Of each sheet of a profiled document. The pages of a fixed one show only in its PDF, which takes
 * many times as long, and only all together.
 */
export function countPrintedPages(html: string, purpose: string): Promise<number[]> {
  return withPrintWindow(html, purpose, async (page, pagination) => {
    if (pagination) return pagination.sheetPages
    return [await shell().printing.countPdfPages(await page.renderPdf())]
  })
}

export function assertPrintableSize(html: string) {
  if (Buffer.byteLength(html) > LARGEST_DOCUMENT_BYTES) throw new Error('工资表打印内容过大')
}

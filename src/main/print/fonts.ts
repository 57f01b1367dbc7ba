import {
  assertFontListed,
  cacheFontList,
  normalizePrintFontName,
} from '../../shared/print/fonts.ts'
import { shell } from '../app/environment.ts'

const LIST_KEPT_MS = 60_000

export const listSystemChineseFontsCached = cacheFontList(
  () => shell().printing.listChineseFonts(),
  LIST_KEPT_MS,
)

/** The browser would take another font without a word, and the calibration no longer fit. */
export async function assertPrintFontInstalled(name: unknown) {
  const family = normalizePrintFontName(name)
  if (family) assertFontListed(await listSystemChineseFontsCached(true), family)
}

/** One look at the system serves all the fonts that the document names. */
export async function assertDocumentFontsInstalled(html: string) {
  const attributes = html.matchAll(/\sdata-print-font="([^"]+)"/g)
  const names = new Set([...attributes].map(([, encoded]) => decodeURIComponent(encoded)))
  await Promise.all([...names].map(assertPrintFontInstalled))
}

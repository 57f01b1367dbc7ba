import {
  assertFontListed,
  cacheFontList,
  normalizePrintFontName,
  PRINT_FONT_SAMPLE,
  printFontFamilyCss,
} from '../../shared/print/fonts.ts'
import { salaryApi } from '../bridge.ts'

export const listPrintFonts = cacheFontList((refresh) => salaryApi.listSystemPrintFonts(refresh))

/** Before a page measures or prints itself: what is drawn in another font would not fit. */
export async function ensurePrintFontReady(name: unknown) {
  const family = normalizePrintFontName(name)
  if (family) {
    assertFontListed(await listPrintFonts(true), family)
    await document.fonts.load(`16px ${printFontFamilyCss(family)}`, PRINT_FONT_SAMPLE)
  }
  await document.fonts.ready
}

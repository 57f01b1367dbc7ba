import type { Paper, ReportPrintKind } from './kinds.ts'
import type { ReportPrintProfile } from './profiles.ts'

/** Where a sheet lies on its pages. It travels in the document, for the script that breaks them. */
export interface PrintLayout extends Partial<ReportPrintProfile> {
  pageWidthMm: number
  pageHeightMm: number
  /** From the top of the page; the half sheet is cut off below it. */
  contentHeightMm: number
  /** Before scaling. */
  designWidthMm: number
  scalePercent: number
  topMarginMm: number
  bottomMarginMm: number
  offsetXmm: number
  offsetYmm: number
  maxBodyRowsPerPage?: number
}

export const PX_PER_MM = 96 / 25.4
export const A4_MM = { width: 210, height: 297 }
/** Both papers are printed as an A4 page; the half sheet is its top. */
export const PAPER_HEIGHTS_MM: Record<Paper, number> = { small: 130, a4: A4_MM.height }
export const FIXED_MARGINS_MM = { top: 15, side: 5, bottom: 10 }
export const DESIGN_WIDTH_MM = A4_MM.width - 2 * FIXED_MARGINS_MM.side

const OWN_MEASURES: Partial<Record<ReportPrintKind, { widthMm?: number; topMm: number }>> = {
  automatic: { widthMm: 206, topMm: 6 },
  insurance: { widthMm: 182, topMm: 6 },
  summary: { topMm: 6 },
}

export function sheetLayout(
  sheet: { widthMode: 'px' | 'percent'; maxBodyRowsPerPage?: number },
  kind: ReportPrintKind,
  paper: Paper,
  profile: ReportPrintProfile,
): PrintLayout {
  const own = OWN_MEASURES[kind]
  const isLandscape = profile.orientation === 'landscape'
  const pageHeightMm = isLandscape ? A4_MM.width : A4_MM.height
  return withUsableWidth({
    ...profile,
    pageWidthMm: isLandscape ? A4_MM.height : A4_MM.width,
    pageHeightMm,
    contentHeightMm: Math.min(PAPER_HEIGHTS_MM[paper], pageHeightMm),
    designWidthMm: sheet.widthMode === 'percent' ? reportWidthMm(kind) : DESIGN_WIDTH_MM,
    topMarginMm: profile.marginTopMm ?? own?.topMm ?? FIXED_MARGINS_MM.top,
    bottomMarginMm: profile.marginBottomMm ?? FIXED_MARGINS_MM.bottom,
    maxBodyRowsPerPage: profile.rowsPerPage ?? sheet.maxBodyRowsPerPage,
  })
}

/** Before scaling. */
export function reportWidthMm(kind: ReportPrintKind): number {
  return OWN_MEASURES[kind]?.widthMm ?? DESIGN_WIDTH_MM
}

/** In the mode `fit`, scales the sheet to the width that margins and offset leave. */
function withUsableWidth(layout: PrintLayout): PrintLayout {
  const fits = layout.widthMode === 'fit'
  const margin = fits ? FIXED_MARGINS_MM.side : 0
  const { marginLeftMm = margin, marginRightMm = margin } = layout
  const shiftMm = fits ? 2 * Math.abs(layout.offsetXmm) : 0
  const usableMm = layout.pageWidthMm - marginLeftMm - marginRightMm - shiftMm
  if (usableMm <= 0) throw new Error('打印左右边距没有留下可用宽度')
  const scalePercent = (usableMm / layout.designWidthMm) * 100
  return fits ? { ...layout, marginLeftMm, marginRightMm, scalePercent } : layout
}

function validatePrintLayout(layout: PrintLayout) {
  const { pageWidthMm, pageHeightMm, contentHeightMm, designWidthMm, scalePercent } = layout
  const { topMarginMm, bottomMarginMm, offsetXmm, offsetYmm, maxBodyRowsPerPage = 1 } = layout
  const sizes = [pageWidthMm, pageHeightMm, contentHeightMm, designWidthMm, scalePercent]
  if (!sizes.every((size) => Number.isFinite(size) && size > 0))
    throw new Error('打印纸张或比例无效')
  if (![topMarginMm, bottomMarginMm, offsetXmm, offsetYmm].every(Number.isFinite))
    throw new Error('打印边距或偏移无效')
  if (contentHeightMm > pageHeightMm || topMarginMm < 0 || bottomMarginMm < 0)
    throw new Error('打印内容区域超出纸张')
  if (!Number.isInteger(maxBodyRowsPerPage) || maxBodyRowsPerPage < 1)
    throw new Error('打印每页行数无效')
  const lengths = [layout.marginLeftMm, layout.marginRightMm, layout.fontSizePt, layout.rowHeightMm]
  if (!lengths.every((length = 0) => Number.isFinite(length) && length >= 0))
    throw new Error('打印排版尺寸无效')
}

/** The sheet is centred between the side margins, then shifted by the printer's offsets. */
export function printLayoutCssVariables(layout: PrintLayout): string {
  validatePrintLayout(layout)
  const { pageWidthMm, designWidthMm, marginLeftMm = 0, marginRightMm = 0 } = layout
  const scale = layout.scalePercent / 100
  const widthMm = designWidthMm * scale
  const spareMm = pageWidthMm - marginLeftMm - marginRightMm - widthMm
  const lengths = Object.entries({
    'design-width': designWidthMm,
    'physical-width': widthMm,
    'page-width': pageWidthMm,
    'page-height': layout.pageHeightMm,
    'content-height': layout.contentHeightMm,
    'offset-x': layout.offsetXmm,
    'offset-y': layout.offsetYmm,
    left: marginLeftMm + spareMm / 2 + layout.offsetXmm,
    top: layout.topMarginMm + layout.offsetYmm,
  }).map(([name, mm]) => `--print-${name}:${mm}mm`)
  return [`--print-scale:${scale}`, ...lengths].join(';')
}

export function printLayoutAttributes(layout: PrintLayout): string {
  validatePrintLayout(layout)
  const encoded = encodeURIComponent(JSON.stringify(layout))
  return `data-print-layout="${encoded}" data-print-design-width-mm="${layout.designWidthMm}"`
}

/** Of the first sheet; nothing for a document without profiles. */
export function firstLayoutOf(html: string): PrintLayout | undefined {
  // No text can be taken for the attribute: in texts the quotation mark is escaped.
  const encoded = /\sdata-print-layout="([^"]+)"/.exec(html)?.[1]
  return encoded ? JSON.parse(decodeURIComponent(encoded)) : undefined
}

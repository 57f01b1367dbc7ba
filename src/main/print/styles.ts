/*
 * Builds the CSS text for printed sheets and for their previews on screen, with measures taken
 * from the shared layout constants. The base rules cover every sheet and fit a paper size into an
 * A4 page. Pages made by the page script take their size, position and scale from custom
 * properties, so the markup has to set those. The rules for the four reports pick sheets by
 * data-report-kind and rows by data-source-row, and outweigh the plain td rules by having more
 * selectors. A chosen font wins over all of them through !important.
 */
import type { Paper, ReportPrintKind } from '../../shared/print/kinds.ts'
import { A4_MM, FIXED_MARGINS_MM, PAPER_HEIGHTS_MM } from '../../shared/print/layout.ts'

/**
 * Shared by the print rules and the fixed preview, so that both leave the same text area.
 */
const { top, side, bottom } = FIXED_MARGINS_MM

export function baseSheetCss(paper: Paper): string {
  // The printer page stays A4, so a shorter paper is had by a deeper bottom margin. With A4 at
  // 297, a paper 130 high and a bottom margin of 5, this gives 172; 125 less the top margin is
  // left for rows, just as on the short paper itself.
  const below = A4_MM.height - PAPER_HEIGHTS_MM[paper] + bottom
  // thead repeats on each page a table runs over, and a row is not split between pages.
  // justify-content does nothing for a table cell itself: it is there for a .spaced child, a flex
  // box that inherits it. Each i in .spaced shares the spare width, from half an em up to the
  // width of the blanks in data-blanks. The .salary-workbook-sheet rules need --salary-font set on
  // the sheet or above it.
  return `
@page { size: A4 portrait; margin: ${top}mm ${side}mm ${below}mm ${side}mm }
* { box-sizing: border-box; margin: 0; padding: 0; -webkit-print-color-adjust: exact; print-color-adjust: exact }
body { font-family: "宋体", SimSun, serif; color: #000 }
.sheet { break-after: page }
.sheet:last-of-type { break-after: auto }
.grid { border-collapse: collapse; table-layout: fixed }
thead { display: table-header-group }
tr { break-inside: avoid }
td { border: 0.5px solid #000; padding: 1px 3px; font-size: 9px; line-height: 1.1; text-align: center; vertical-align: middle; white-space: nowrap; overflow: hidden }
.num { text-align: right; font-family: Consolas, "Courier New", monospace }
.id-card { font-family: Consolas, "Courier New", monospace }
.r-head td { font-weight: 700 }
.salary-workbook-sheet td { font-size: var(--salary-font); padding: 0.5px 1px; justify-content: center }
.salary-workbook-sheet .num { text-align: center; font-family: Arial, sans-serif }
.salary-workbook-sheet :is(.r-head, .r-last) td { white-space: normal }
.r-title td { border: 0; font-weight: 700 }
.r-title .title-txt { font-size: 15px; letter-spacing: 2px; padding-top: 6px; padding-bottom: 2px }
.r-title + .r-title td { font-size: 10px; font-weight: 400; text-align: left; letter-spacing: 0; padding-bottom: 4px }
.salary-workbook-sheet .r-title .title-txt { font-size: 17px }
.salary-workbook-sheet .r-title + .r-title td { font-size: 12px; justify-content: left }
.salary-workbook-sheet .grid .runs-on { white-space: normal; overflow-wrap: anywhere }
.salary-workbook-sheet .r-title .runs-on.small { font-size: var(--salary-font); letter-spacing: 0 }
.salary-workbook-sheet tbody .to-right { text-align: left; justify-content: left }
.salary-workbook-sheet .grid td.to-left { text-align: right; justify-content: right }
.spaced { display: flex; justify-content: inherit }
.spaced i { flex: 1 1 0; min-width: 0.5em; max-width: max-content; overflow: hidden }
.spaced i::before { content: attr(data-blanks); white-space: pre }`
}

/** The pages that the page script makes, on paper and on screen. */
export const printProfilePageCss = `
@page { margin: 0 }
@page report-portrait { size: A4 portrait; margin: 0 }
@page report-landscape { size: A4 landscape; margin: 0 }
section[data-print-layout] { width: var(--print-physical-width) }
.print-profile-content { width: var(--print-design-width); zoom: var(--print-scale) }
.print-profile-content :is(td, th) { overflow: visible }
.print-profile-pages { margin: 0; padding: 0 }
.print-profile-page { position: relative; width: var(--print-page-width); height: var(--print-page-height); margin: 0; padding: 0; overflow: visible; background: #fff; break-after: page }
.print-profile-page:last-child { break-after: auto }
.print-profile-page > section[data-print-layout] { position: absolute; left: var(--print-left); top: var(--print-top); break-inside: avoid; break-after: auto }
.print-page-number { position: absolute; left: 0; width: 100%; text-align: center; font: 9pt sans-serif; color: #000 }
.print-footer-spacer td { border: 0 !important; padding: 0 !important; font-size: 0 !important }
@media screen {
  body.print-profile-ready { min-width: max-content; padding: 20px; background: #e6ebf1 }
  .print-profile-ready .print-profile-pages { display: flex; flex-direction: column; align-items: center; gap: 20px }
  .print-profile-ready .print-profile-page { flex: none; box-shadow: 0 2px 10px rgb(28 39 51 / 18%) }
  .print-profile-page[data-crop="true"]::after { content: "210×130 裁剪位置（参考线不打印）"; position: absolute; top: var(--print-content-height); left: 0; right: 0; padding: 2px 8px; border-top: 1px dashed #8a96a3; font: 11px sans-serif; color: #6b7785; text-align: right }
}
@media print {
  body { padding: 0; background: #fff }
  .print-profile-pages { display: block }
}`

/**
 * One :is() holds all the names, so that a suffix such as " td" applies to each kind; after a
 * plain comma list it would reach only the last. The weight is also the same for one kind or four,
 * which leaves the order of the rules to decide.
 */
const kinds = (...names: string[]) =>
  `.sheet:is(${names.map((name) => `[data-report-kind="${name}"]`).join(', ')}) .grid`
/**
 * The added tr and attribute make a row rule outweigh the .num, .r-head and .r-title rules
 * wherever it stands. Between row rules of equal weight the later wins: row 1 of 'automatic' first
 * gets 10pt, then the calc() size.
 */
const rows = (...numbers: number[]) =>
  `tr:is(${numbers.map((number) => `[data-source-row="${number}"]`).join(', ')})`
/**
 * A further report needs its name here, an entry in REPORT_TYPES and a font-size rule of its own.
 */
const reports = kinds('automatic', 'insurance', 'summary', 'retired-housing')

/** The usual type of the four reports, and what a cell's padding and border take of its width. */
export const REPORT_TYPES: Partial<Record<ReportPrintKind, { typePt: number; framePt: number }>> = {
  automatic: { typePt: 10, framePt: 5.5 },
  insurance: { typePt: 9.5, framePt: 7 },
  summary: { typePt: 9, framePt: 4 },
  'retired-housing': { typePt: 10, framePt: 7 },
}
/**
 * A --fitted-type set on the sheet or above replaces the usual size; without it 'insurance' gets
 * 9.5pt. Pass only kinds that REPORT_TYPES has, or the fallback reads "undefinedpt". Sizes written
 * out in the rules below, such as 8pt for insurance numbers, do not follow the fitted type.
 */
const typeOf = (kind: ReportPrintKind) => `var(--fitted-type, ${REPORT_TYPES[kind]?.typePt}pt)`

/** The four reports of a run; the other kinds keep the base rules. */
export const REPORT_KIND_PRINT_CSS = `
${reports} td { border: 0.6pt solid #000; font-family: inherit; line-height: 1.2; vertical-align: middle; white-space: normal; overflow-wrap: anywhere; overflow: visible }
${kinds('automatic')} td { font-size: ${typeOf('automatic')}; padding: 1.2pt 2.2pt }
${kinds('insurance')} td { font-size: ${typeOf('insurance')}; line-height: 1.1; padding: 0.75pt 3pt }
${kinds('summary')} td { font-size: ${typeOf('summary')}; padding: 2pt 1.5pt }
${kinds('retired-housing')} td { font-size: ${typeOf('retired-housing')}; padding: 1.5pt 3pt }
${reports} .r-title td { border: 0 }
${reports} .r-head td { text-align: center; font-weight: 600 }
${reports} td.num { text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums }
${kinds('insurance')} td.num { font-family: Arial, sans-serif; font-size: 8pt; padding-inline: 1pt }
${reports} ${rows(0)} td { font-size: 16pt; font-weight: 700; line-height: 1.3; letter-spacing: 1pt; text-align: center; padding-block: 3pt 5pt }
${kinds('automatic', 'insurance')} ${rows(1)} td { font-size: 10pt; font-weight: 400; text-align: right; padding-bottom: 3pt }
${kinds('automatic')} ${rows(1)} td { font-size: calc(var(--fitted-type, 11pt) * 0.9) }
${kinds('summary')} ${rows(1)} td { font-size: 7.5pt; text-align: right }
${kinds('automatic', 'insurance')} ${rows(2)} td { font-size: 11pt; font-weight: 600; text-align: center; padding-block: 3pt }
${kinds('summary')} ${rows(2, 6)} td { font-size: 11pt; font-weight: 600; text-align: center; padding: 4pt 2pt }
${kinds('summary')} ${rows(5, 9)} td { border: 0; font-size: 9pt; text-align: left; white-space: normal }
${kinds('summary')} ${rows(3, 7)} td { font-weight: 600; text-align: center }`

/** A chosen font holds over every rule above. */
export const CHOSEN_FONT_CSS = `
section[data-print-font]:not([data-print-font=""]) :is(.print-profile-content, td) { font-family: var(--print-font) !important }`

/** For the preview of the fixed layout. */
export function screenPreviewCss(paper: Paper): string {
  // The sheets stay in the body but hidden; what shows is .preview-pages. A page has the height of
  // the paper itself, so its padding takes the plain bottom margin and not the deepened one. The
  // 40px are the body's padding on both sides. Widths and heights include padding only because the
  // base rules set border-box, so these rules go together with baseSheetCss.
  return `
body { min-width: calc(${A4_MM.width}mm + 40px); padding: 20px; background: #e6ebf1 }
body > .sheet { display: none }
.preview-pages { display: flex; flex-direction: column; align-items: center; gap: 20px }
.preview-page { flex: none; width: ${A4_MM.width}mm; height: ${PAPER_HEIGHTS_MM[paper]}mm; padding: ${top}mm ${side}mm ${bottom}mm; overflow: hidden; background: #fff; box-shadow: 0 2px 10px rgb(28 39 51 / 18%) }`
}

/** The sheets as one document that carries no script and loads nothing. */

import { escapeHtml } from '../../../shared/html.ts'
import { sum } from '../../../shared/lists.ts'
import { clamp } from '../../../shared/numbers.ts'
import { printFontFamilyCss } from '../../../shared/print/fonts.ts'
import type { Paper } from '../../../shared/print/kinds.ts'
import {
  A4_MM,
  PAPER_HEIGHTS_MM,
  type PrintLayout,
  PX_PER_MM,
  printLayoutAttributes,
  printLayoutCssVariables,
} from '../../../shared/print/layout.ts'
import type { ReportPrintProfile } from '../../../shared/print/profiles.ts'
import {
  TEMPORARY_AMOUNT_SOURCE_LABELS,
  TEMPORARY_FIELD_GROUP_LABELS,
} from '../../../shared/temp-payroll/fields.ts'
import {
  buildTemporaryReportContent,
  type ReportContentOptions,
} from '../../../shared/temp-payroll/report.ts'
import {
  type ColumnGroup,
  isAmountCell,
  type TemporaryReportSheet,
} from '../../../shared/temp-payroll/report-sheet.ts'
import type { TemporaryPayrollOutputSnapshot } from '../../../shared/temp-payroll/snapshot.ts'
import { printProfilePageCss } from '../../print/index.ts'

/**
 * `historical` changes only the label in the facts line; which version is shown depends on the
 * snapshot passed in. `layout` decides between the two ways of building the page.
 */
interface ReportOptions extends ReportContentOptions {
  historical: boolean
  paper: Paper
  /** Without one the browser breaks the pages. */
  layout?: ReportPrintProfile
}

const MARGIN_MM = 10
/**
 * The width in pixels that the font size is fitted to when no print profile gives a page width.
 */
const WIDTH_WITHOUT_LAYOUT_PX = 1046
/**
 * Everything is forbidden except inline styles, which the document needs for its style element and
 * for the style attributes on sections and tables. A linked font, image or style sheet added later
 * would not load.
 */
const CONTENT_POLICY =
  "default-src 'none'; script-src 'none'; style-src 'unsafe-inline'; img-src 'none'; font-src 'none'; connect-src 'none'; base-uri 'none'; form-action 'none'; frame-src 'none'"
/**
 * The sheets' group names differ from the field groups' in two places: employer stands for the
 * employer insurance, and columns without a group get an empty heading.
 */
const GROUP_LABELS: Record<ColumnGroup, string> = {
  ...TEMPORARY_FIELD_GROUP_LABELS,
  employer: TEMPORARY_FIELD_GROUP_LABELS.employerInsurance,
  '': '',
}

/**
 * Shared by both ways of building the page. The header group repeats the column heads on each
 * printed page, rows are not split between pages, and the last sheet forces no break, which would
 * otherwise add an empty page. The 2px cell padding is counted in fontSizePx(), so the two must
 * change together.
 */
const SHEET_CSS = `
* { box-sizing: border-box; -webkit-print-color-adjust: exact; print-color-adjust: exact }
body { margin: 0; font-family: 'Noto Sans CJK SC', 'Microsoft YaHei', 'SimSun', sans-serif; color: #000 }
.report-sheet:not(:last-of-type) { break-after: page }
table { width: 100%; border-collapse: collapse }
thead { display: table-header-group }
tr { break-inside: avoid }
th, td { padding: 2px; border: 1px solid #444; text-align: center; overflow-wrap: anywhere }
th { font-weight: 700; background: #f0f2f5 }
.groups th { background: #dfe4ea }
[data-group="employer"] { background: #f6f0e2 }
.amount { text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums }
.short { white-space: nowrap }
.frame td { border: 0 }
h2 { margin: 0 0 6px; font-size: 15px; text-align: center }
p { margin: 4px 0; font-size: 10px; text-align: left }`

const PLAIN_CSS = `
.meta { font-size: 11px }
@media print { .meta { font-size: 9px } }
@media screen { body { min-width: 1120px; padding: 16px } .report-sheet { max-width: 1320px; margin: 16px auto } }`

/**
 * Placed after the shared rules in the style element, so that its h2 size wins over theirs.
 */
const PROFILED_CSS = `${printProfilePageCss}
h2 { font-size: 12pt }
.meta { font-size: 9pt }`

/**
 * Builds the whole document as one string. With a print profile each sheet becomes a section with
 * its page geometry attached; without one the sheets follow each other as plain tables and the
 * browser breaks the pages. The sheets and warnings are returned along with the HTML.
 */
export function buildTemporaryPayrollReportHtml(
  snapshot: TemporaryPayrollOutputSnapshot,
  options: ReportOptions,
) {
  const { unitName, period, version, rows, remark } = snapshot
  const { paper, layout } = options
  const { sheets, warnings } = buildTemporaryReportContent(snapshot, options)
  // The row count is that of the whole snapshot, even where the options lead to fewer rows being
  // shown.
  const facts = `${unitName} · ${period} · 第 ${version} 版 · ${versionLabel(options.historical)} · 全月 ${rows.length} 行`
  const lines = [facts, warnings.join('；'), remark ?? ''].filter(Boolean)
  // Each line is escaped before joining, so the line breaks stay markup while the unit's name and
  // the remark stay text.
  const meta = `<p class="meta">${lines.map((line) => escapeHtml(line)).join('<br>')}</p>`
  // With a profile only the first sheet carries the facts, since index 0 is the one that gets
  // them; without one they stand once before all sheets.
  const body = layout
    ? sheets.map((sheet, index) =>
        profiledSheetHtml(sheet, pageGeometry(paper, layout), layout.fontFamily, index ? '' : meta),
      )
    : [meta, ...sheets.map(plainSheetHtml)]
  // With a profile the page margin is 0, because the geometry brings its own margins and both
  // would add up.
  const page = `@page { size: A4 ${paper === 'small' ? 'portrait' : 'landscape'}; margin: ${layout ? 0 : MARGIN_MM}mm }`
  const html = [
    '<!DOCTYPE html>',
    '<html lang="zh-CN"><head><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${CONTENT_POLICY}">`,
    `<title>${escapeHtml(`${unitName} ${period} 临时人员工资明细`)}</title>`,
    `<style>${page}${SHEET_CSS}${layout ? PROFILED_CSS : PLAIN_CSS}</style>`,
    '</head><body>',
    ...body,
    '</body></html>',
  ].join('\n')
  return { html, sheets, warnings }
}

export function versionLabel(isHistorical: boolean): string {
  return isHistorical ? '历史版本' : '当前版本'
}

/** The half sheet is the top of an upright A4 page; the whole one lies across. */
function pageGeometry(
  paper: Paper,
  { scalePercent, offsetXmm, offsetYmm }: ReportPrintProfile,
): PrintLayout {
  const [pageWidthMm, pageHeightMm] =
    paper === 'small' ? [A4_MM.width, A4_MM.height] : [A4_MM.height, A4_MM.width]
  // On a whole A4 sheet lying across, the design width is 297 - 2 * 10 = 277 mm; on the upright
  // page of a half sheet it is 210 - 20 = 190 mm. The minimum keeps the content from being taller
  // than the page it is printed on.
  return {
    pageWidthMm,
    pageHeightMm,
    contentHeightMm: Math.min(PAPER_HEIGHTS_MM[paper], pageHeightMm),
    designWidthMm: pageWidthMm - 2 * MARGIN_MM,
    topMarginMm: MARGIN_MM,
    bottomMarginMm: MARGIN_MM,
    scalePercent,
    offsetXmm,
    offsetYmm,
  }
}

function plainSheetHtml(sheet: TemporaryReportSheet) {
  const { title, size, head, body, notes } = partsOf(sheet, WIDTH_WITHOUT_LAYOUT_PX)
  return `<section class="report-sheet">${title}<table ${size}><thead>${head}</thead><tbody>${body}</tbody></table>${notes}</section>`
}

/** Title and notes are rows too: the pagination knows only the table. */
function profiledSheetHtml(
  sheet: TemporaryReportSheet,
  geometry: PrintLayout,
  fontFamily: string,
  meta: string,
) {
  // The geometry is in millimetres and the font size is fitted in pixels, hence the conversion.
  const { title, size, head, body, notes } = partsOf(sheet, geometry.designWidthMm * PX_PER_MM)
  // The second row of a sheet holds its column heads, so its length is the number of columns to
  // span.
  const wideRow = (content: string) =>
    `<tr class="frame"><td colspan="${sheet.rows[1].length}">${content}</td></tr>`
  const font = printFontFamilyCss(fontFamily)
  // No font part is added when the profile yields no font. The finished style is escaped below
  // because a quotation mark in a font's name would end the attribute.
  const style = printLayoutCssVariables(geometry) + (font && `;font-family:${font}`)
  return (
    `<section class="report-sheet sheet" data-sheet-name="${escapeHtml(sheet.name)}" ${printLayoutAttributes(geometry)} style="${escapeHtml(style)}">` +
    `<div class="print-profile-content"><table class="grid" ${size}>` +
    `<thead>${wideRow(title + meta)}${head}</thead><tbody>${body}${wideRow(notes)}</tbody></table></div></section>`
  )
}

/**
 * Splits a sheet into HTML pieces that both kinds of page put together. It expects the title as
 * the first cell of row 0, the column heads in row 1 and the data from row 2 on.
 */
function partsOf(sheet: TemporaryReportSheet, widthPx: number) {
  const [[title], headers, ...body] = sheet.rows
  const employer = (column: number) =>
    sheet.groups[column] === 'employer' ? ' data-group="employer"' : ''
  const cellHtml = (cell: string | number, row: number, column: number) => {
    // Sources are keyed by the row's place in the whole sheet, title and heads included. The first
    // data row is therefore row 2, which is why the body below passes index + 2.
    const source = sheet.sources?.[`${row}:${column}`]
    const marks =
      employer(column) +
      (source ? ` data-source="${source}" title="${TEMPORARY_AMOUNT_SOURCE_LABELS[source]}"` : '')
    // Amounts are printed with two decimals, and a dagger marks those of legacy source. Other
    // cells of up to four characters are kept on one line.
    return isAmountCell(sheet, cell, column)
      ? `<td class="amount"${marks}>${cell.toFixed(2)}${source === 'legacy' ? ' †' : ''}</td>`
      : `<td${String(cell).length <= 4 ? ' class="short"' : ''}${marks}>${escapeHtml(String(cell))}</td>`
  }
  const headerCells = headers.map(
    (header, column) => `<th${employer(column)}>${escapeHtml(String(header))}</th>`,
  )
  return {
    title: `<h2>${escapeHtml(String(title))}</h2>`,
    size: `style="font-size:${fontSizePx(sheet, widthPx).toFixed(2)}px"`,
    head: `${groupRowHtml(sheet.groups)}<tr>${headerCells.join('')}</tr>`,
    body: body
      .map(
        (row, index) =>
          `<tr>${row.map((cell, column) => cellHtml(cell, index + 2, column)).join('')}</tr>`,
      )
      .join('\n'),
    notes: sheet.notes.map((note) => `<p>${escapeHtml(note)}</p>`).join(''),
  }
}

function groupRowHtml(groups: readonly ColumnGroup[]) {
  // Sheets without any group get no extra row.
  if (!groups.some(Boolean)) return ''
  // A group starts wherever its name differs from the column before. Column 0 always starts one,
  // as nothing precedes it. For ['', '', 'employer'] the starts are 0 and 2 and the spans 2 and 1.
  // The same name further on, after another group, gets a heading of its own.
  const starts = [...groups.keys()].filter((column) => groups[column] !== groups[column - 1])
  const cells = starts.map((start, index) => {
    const span = (starts[index + 1] ?? groups.length) - start
    return `<th colspan="${span}" data-group="${groups[start]}">${GROUP_LABELS[groups[start]]}</th>`
  })
  return `<tr class="groups">${cells.join('')}</tr>`
}

/** Amounts never wrap; texts longer than 13 characters do. */
function fontSizePx(sheet: TemporaryReportSheet, widthPx: number) {
  const [, headers, ...body] = sheet.rows
  // Widths are estimated in units of the font size: 1 for characters beyond Latin-1, such as
  // Chinese ones, and 0.58 for the rest. The amount 3500.00 has seven signs and needs 7 * 0.58 + 1
  // = 5.06.
  const widthOf = (text: string) =>
    [...text].reduce((sum, sign) => sum + (sign > '\xff' ? 1 : 0.58), 0)
  const need = (cell: string | number, column: number) =>
    isAmountCell(sheet, cell, column)
      ? widthOf(cell.toFixed(2)) + 1
      : Math.min(13, widthOf(String(cell)))
  // Only data cells count. The heads may wrap, and 3 is the least a column gets, also when the
  // sheet has no data.
  const needs = headers.map((_, column) =>
    body.reduce((widest, row) => Math.max(widest, need(row[column], column)), 3),
  )
  const content = sum(needs)
  // Each column loses 4px to its padding, and the rest is shared out. With 25 columns of 5.06 on
  // 1046px that is (1046 - 100) / 126.5, about 7.48px. The result is held between 5 and 10, so a
  // very wide sheet may still need more room than it has.
  return clamp((widthPx - 4 * headers.length) / content, 5, 10)
}

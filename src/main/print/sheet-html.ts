/*
 * Turns a sheet model into HTML sections. The model is first arranged into a table of head and
 * bodies; then one of two frames sets the column widths, either from the texts or from given
 * shares, and supplies a `wrap` that puts the table around the finished rows. Each body becomes a
 * section with the whole head repeated. The widths must be known before rows are written, because
 * texts beside the list run on according to them.
 */
import { escapeHtml } from '../../shared/html.ts'
import { sum } from '../../shared/lists.ts'
import { printFontFamilyCss } from '../../shared/print/fonts.ts'
import { type Paper, type ReportPrintKind, reportKindOfSheet } from '../../shared/print/kinds.ts'
import {
  DESIGN_WIDTH_MM,
  PX_PER_MM,
  printLayoutAttributes,
  printLayoutCssVariables,
  reportWidthMm,
  sheetLayout,
} from '../../shared/print/layout.ts'
import { profileOfKind, type ReportPrintProfiles } from '../../shared/print/profiles.ts'
import { textHtml, withTextsRunningOn } from './running-texts.ts'
import type { PrintSheetModel } from './sheet-model.ts'
import {
  arrangeTable,
  fitColumns,
  fitReportColumns,
  NUMBER,
  type SheetTable,
  type TableCell,
  type TableRow,
} from './sheet-table.ts'
import { REPORT_TYPES } from './styles.ts'

/**
 * A point is 1/72 inch, and an inch is 25.4 mm.
 */
const PT_PER_MM = 72 / 25.4

/**
 * With profiles one section, which the page script breaks into pages; without, one for each page
 * that the row limit asks for. Empty when no column is visible.
 */
export function renderPrintSheetHtml(
  model: PrintSheetModel,
  paper: Paper,
  sheetName: string,
  profiles?: ReportPrintProfiles,
): string {
  const attributes = profiles && profileAttributes(model, paper, sheetName, profiles)
  // An undefined limit falls back to infinity, which leaves the body in one piece.
  const table = arrangeTable(model, profiles ? undefined : model.maxBodyRowsPerPage)
  if (!table) return ''
  const isByText = model.widthMode === 'px'
  // Only a profiled sheet passes its report kind on; without it the shares are used as they are,
  // and no type is fitted.
  const { head, bodies, wrap } = isByText
    ? frameByText(model, table)
    : frameByShares(model, table, profiles && reportKindOfSheet(sheetName))
  // Indexed by position among the printed columns, as cells are: with columns 0, 2 and 3 printed
  // and identities in column 2, this is false, true, false.
  const identityPositions = table.columns.map((column) => model.identityCols.has(column))
  const rowsHtml = (rows: TableRow[]) =>
    rows.map((row) => rowHtml(row, identityPositions, profiles !== undefined)).join('\n')

  const start = `<section class="${isByText ? 'sheet salary-workbook-sheet' : 'sheet'}"`
  const sections = bodies.map((body) => {
    const grid = wrap(`<thead>${rowsHtml(head)}</thead><tbody>${rowsHtml(body)}</tbody>`)
    return attributes
      ? `${start} ${attributes}><div class="print-profile-content">${grid}</div></section>`
      : `${start}>${grid}</section>`
  })
  return sections.join('\n')
}

function profileAttributes(
  model: PrintSheetModel,
  paper: Paper,
  sheetName: string,
  profiles: ReportPrintProfiles,
): string {
  const kind = reportKindOfSheet(sheetName)
  const profile = profileOfKind(profiles, kind)
  const layout = sheetLayout(model, kind, paper, profile)
  const font = printFontFamilyCss(profile.fontFamily)
  // The variable is left out when the font value is empty, since the `&&` then adds only that
  // empty text.
  const style = printLayoutCssVariables(layout) + (font && `;--print-font:${font}`)
  // The style is escaped as a whole, so quotes in a font family cannot end the attribute.
  // `toWellFormed` comes before `encodeURIComponent`, which throws on a lone surrogate.
  return [
    `data-sheet-name="${escapeHtml(sheetName)}"`,
    `data-report-kind="${kind}" data-print-kind="${kind}" data-print-paper="${paper}"`,
    `data-print-font="${encodeURIComponent(profile.fontFamily.toWellFormed())}"`,
    printLayoutAttributes(layout),
    `style="${escapeHtml(style)}"`,
  ].join(' ')
}

function frameByShares({ colWidths }: PrintSheetModel, table: SheetTable, kind?: ReportPrintKind) {
  // A width of 0 counts as 1, so no printed column vanishes and the sum of the shares cannot be 0
  // on that account.
  const own = table.columns.map((column) => colWidths[column] || 1)
  const type = kind && REPORT_TYPES[kind]
  const { shares, fittedPt } = type
    ? fitReportColumns(table, own, reportWidthMm(kind) * PT_PER_MM, type)
    : { shares: own }
  // Shares of 1, 1 and 2 become 25 %, 25 % and 50 %.
  const percents = shares.map((share) => (share / sum(shares)) * 100)
  // `--fitted-type` is set only where `fitReportColumns` had to change the shares; it may then
  // still equal the normal type size.
  const style = `width:100%${fittedPt ? `;--fitted-type:${fittedPt.toFixed(2)}pt` : ''}`
  const wrap = (rows: string) =>
    `<table class="grid" style="${style}">${columnGroup(percents, '%')}${rows}</table>`
  return { ...table, wrap }
}

function frameByText({ colWidths }: PrintSheetModel, table: SheetTable) {
  const tablePx = DESIGN_WIDTH_MM * PX_PER_MM
  // The weights only divide the width that is left once each column has room for its texts; a
  // missing or zero width weighs 50.
  const weights = table.columns.map((column) => colWidths[column] || 50)
  const { fontPx, widthsPx } = fitColumns(table, weights, tablePx)
  const wrap = (rows: string) =>
    `<div class="zoomer" style="--salary-font:${fontPx.toFixed(3)}px">` +
    `<table class="grid" style="width:${tablePx.toFixed(3)}px">` +
    `${columnGroup(widthsPx, 'px')}${rows}</table></div>`
  // Needs the final widths and type size, so it can run only after `fitColumns`. It gives rows of
  // the list back unchanged.
  const runOn = (rows: TableRow[]) => rows.map((row) => withTextsRunningOn(row, widthsPx, fontPx))
  return { head: runOn(table.head), bodies: table.bodies.map(runOn), wrap }
}

function columnGroup(widths: number[], unit: string): string {
  const columns = widths.map((width) => `<col style="width:${width.toFixed(3)}${unit}">`)
  return `<colgroup>${columns.join('')}</colgroup>`
}

function rowHtml(row: TableRow, identityPositions: boolean[], isProfiled: boolean): string {
  const { role, sourceRow, isFooter, keepsBlanks, cells } = row
  // The order decides: an identity number made of digits gets `id-card` and not `num`. A text that
  // has run on is no identity, even if it starts in that column.
  const classOf = ({ text, position, runsOn }: TableCell) => {
    if (role === 'title' && sourceRow === 0) return 'title-txt'
    if (identityPositions[position] && !runsOn) return 'id-card'
    // Titles and headers never count as numbers, so a year used as a heading gets no `num`.
    return role !== 'title' && role !== 'head' && NUMBER.test(text.trim()) ? 'num' : ''
  }
  // Marks that only profiled sheets carry: the row's place in the model, and whether it belongs to
  // the footer.
  const marks = ` data-source-row="${sourceRow}"${isFooter ? ' data-print-footer="true"' : ''}`
  const content = cells.map((cell) => cellHtml(cell, classOf(cell), keepsBlanks)).join('')
  return `<tr class="r-${role}"${isProfiled ? marks : ''}>${content}</tr>`
}

function cellHtml(cell: TableCell, className: string, keepsBlanks?: boolean): string {
  const { text, colSpan, rowSpan, runsOn, isSmall } = cell
  // Empty parts drop out, so a title that ran on and was reduced gets, for example, `title-txt
  // runs-on to-right small`, and a plain cell gets no class attribute at all.
  const classes = [className, runsOn && `runs-on to-${runsOn}`, isSmall && 'small']
    .filter(Boolean)
    .join(' ')
  const attributes = [
    classes && ` class="${classes}"`,
    colSpan > 1 ? ` colspan="${colSpan}"` : '',
    rowSpan > 1 ? ` rowspan="${rowSpan}"` : '',
  ]
  // `textHtml` does the escaping, so the text must arrive here raw.
  return `<td${attributes.join('')}>${textHtml(text, keepsBlanks)}</td>`
}

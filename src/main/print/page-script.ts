/**
 * Breaks the sheets of a profiled document into pages, by measuring them. This runs in the hidden
 * page: `pagination.ts` sends the text of everything exported here, so all of it is exported and
 * nothing but types imported.
 */

import type { PrintLayout } from '../../shared/print/layout.ts'

/** One sheet on its way onto pages. */
interface Sheet {
  layout: PrintLayout
  scale: number
  /** The section with its head and an empty body. */
  frame: HTMLElement
  /** Where the usable height ends, from the top of the page. */
  endMm: number
  heightPx: number
  fail(reason: string): never
}

interface Page {
  element: HTMLElement
  section: HTMLElement
  body: HTMLTableSectionElement
}

type Row = HTMLTableRowElement

export const MEASURES = {
  pxPerMm: 96 / 25.4,
  tolerancePx: 0.75,
  toleranceMm: 0.1,
  pageNumberMm: 8,
  pageNumberGapMm: 2,
  tallestRowMm: 30,
  keptFreePx: 1,
}

export async function paginateDocument() {
  await document.fonts.ready
  const { body } = document
  if (body.dataset.printPaginationComplete !== 'true') {
    const sources = body.querySelectorAll<HTMLElement>(':scope > section[data-print-layout]')
    if (!sources.length) throw new Error('没有可测量分页的报表内容')
    for (const source of sources) source.remove()
    const list = body.appendChild(document.createElement('div'))
    list.className = 'print-profile-pages'
    const sheetPages = Array.from(sources, (source) => paginateSheet(source, list))
    body.classList.add('print-profile-ready')
    body.dataset.previewPages = String(list.children.length)
    body.dataset.sheetPages = JSON.stringify(sheetPages)
    body.dataset.printPaginationComplete = 'true'
  }
  const html = `<!DOCTYPE html>\n${document.documentElement.outerHTML}`
  const { previewPages, sheetPages = '[]' } = body.dataset
  return { html, pageCount: Number(previewPages), sheetPages: JSON.parse(sheetPages) }
}

/** Answers how many pages the sheet has. */
export function paginateSheet(source: HTMLElement, list: HTMLElement): number {
  const sheet = placeSheet(source)
  const { layout } = sheet
  const table = source.querySelector('table')
  if (!table?.tBodies[0]) return sheet.fail('缺少完整的报表表格')
  const columnCount = [...(table.rows[0]?.cells ?? [])].reduce((sum, td) => sum + td.colSpan, 0)
  const rows = [...table.tBodies[0].rows]
  forceSizes(sheet, table, rows)
  table.tBodies[0].replaceChildren()

  const pages = fillPages(sheet, groupRows(sheet, rows), list)
  if (layout.heightMode === 'stretch' && pages.length === 1) stretchRows(sheet, pages[0])
  if (layout.footerPosition === 'bottom') pushFooterDown(sheet, pages.at(-1) as Page, columnCount)
  if (layout.showPageNumbers) numberPages(sheet, pages)
  for (const page of pages) {
    if (isTooTall(sheet, page)) sheet.fail('内容超出可打印高度')
    assertTextFits(sheet, page)
  }
  return pages.length
}

export function placeSheet(frame: HTMLElement): Sheet {
  const layout: PrintLayout = JSON.parse(decodeURIComponent(frame.dataset.printLayout as string))
  const fail = (reason: string) => {
    const name = frame.dataset.sheetName || '未命名报表'
    throw new Error(`报表「${name}」${reason}，请调整字体、缩放或纸张后重试`)
  }
  const { pageWidthMm, marginLeftMm = 0, marginRightMm = 0 } = layout
  const scale = layout.scalePercent / 100
  const spareMm = pageWidthMm - marginLeftMm - marginRightMm - layout.designWidthMm * scale
  if (Math.abs(layout.offsetXmm) > spareMm / 2 + MEASURES.toleranceMm)
    fail('放大或偏移后超出纸张左右边距')

  const topMm = layout.topMarginMm + layout.offsetYmm
  const numberMm = layout.showPageNumbers ? MEASURES.pageNumberMm : 0
  const endMm = layout.contentHeightMm - Math.max(layout.bottomMarginMm, numberMm)
  if (topMm < 0 || endMm <= topMm) fail('偏移后没有可用的打印高度')
  return { layout, scale, frame, endMm, heightPx: (endMm - topMm) * MEASURES.pxPerMm, fail }
}

/** The profile names the sizes on paper, after scaling. */
export function forceSizes({ layout, scale }: Sheet, table: HTMLTableElement, rows: Row[]) {
  const { fontSizePt, rowHeightMm } = layout
  if (fontSizePt)
    for (const cell of table.querySelectorAll<HTMLElement>('tr:not(.r-title) > :is(td, th)'))
      cell.style.setProperty('font-size', `${fontSizePt / scale}pt`, 'important')
  if (rowHeightMm)
    for (const row of rows) if (!isFooter(row)) row.style.height = `${rowHeightMm / scale}mm`
}

/** Rows that must stay on one page: those joined by a merge, and a footer at the bottom. */
export function groupRows(sheet: Sheet, rows: Row[]): Row[][] {
  const groups: Row[][] = []
  let end = 0
  for (const [index, row] of rows.entries()) {
    if (index >= end) groups.push([])
    groups[groups.length - 1].push(row)
    for (const cell of row.cells) end = Math.max(end, index + (cell.rowSpan || rows.length))
  }
  if (sheet.layout.footerPosition !== 'bottom') return groups
  if (groups.some((group) => group.some(isFooter) && !group.every(isFooter)))
    sheet.fail('合计签字区与明细有跨行合并，不能单独定位到底部，请选择紧随明细')
  const footer = groups.findIndex((group) => group.every(isFooter))
  return footer < 0 ? groups : [...groups.slice(0, footer), groups.slice(footer).flat()]
}

/** Measuring is what takes time, so each page is first tried with as many groups as the last. */
export function fillPages(sheet: Sheet, groups: Row[][], list: HTMLElement): Page[] {
  const pages = [addPage(sheet, list, true)]
  if (isTooTall(sheet, pages[0])) sheet.fail('表头超出一页可打印高度')
  let count = 1
  for (let start = 0; start < groups.length; start += count) {
    if (start) pages.push(addPage(sheet, list, sheet.layout.repeatHeader !== false))
    const page = pages[pages.length - 1]
    const allowed = withinRowLimit(sheet, groups.slice(start))
    count = Math.min(count, allowed.length)
    page.body.append(...allowed.slice(0, count).flat())
    while (count < allowed.length && !isTooTall(sheet, page)) page.body.append(...allowed[count++])
    while (isTooTall(sheet, page)) {
      if (count === 1) sheet.fail('单行或不可拆分的合并区域超出一页可打印高度')
      for (const row of allowed[--count]) row.remove()
    }
  }
  return pages
}

/** The first groups, as many as the limit of rows lets onto one page. */
export function withinRowLimit(sheet: Sheet, groups: Row[][]): Row[][] {
  const { maxBodyRowsPerPage, rowsPerPage } = sheet.layout
  if (!maxBodyRowsPerPage) return groups
  let rowCount = 0
  const tooMany = groups.findIndex((group) => {
    rowCount += group.filter((row) => !rowsPerPage || !isFooter(row)).length
    return rowCount > maxBodyRowsPerPage
  })
  if (tooMany === 0) sheet.fail('单个合并区域超过每页允许的行数')
  return tooMany < 0 ? groups : groups.slice(0, tooMany)
}

export function addPage({ frame, layout }: Sheet, list: HTMLElement, hasHead: boolean): Page {
  const element = list.appendChild(document.createElement('div'))
  const names: Record<string, string> = {
    '210x297': 'report-portrait',
    '297x210': 'report-landscape',
  }
  element.className = 'print-profile-page'
  element.style.cssText = frame.style.cssText
  element.style.page = names[`${layout.pageWidthMm}x${layout.pageHeightMm}`] ?? ''
  element.dataset.crop = String(layout.contentHeightMm < layout.pageHeightMm)
  element.dataset.sheetName = frame.dataset.sheetName ?? ''
  element.dataset.printPageIndex = String(list.children.length)
  const section = element.appendChild(frame.cloneNode(true) as HTMLElement)
  const table = section.querySelector('table') as HTMLTableElement
  if (!hasHead) table.deleteTHead()
  return { element, section, body: table.tBodies[0] }
}

export function stretchRows(sheet: Sheet, page: Page) {
  const rows = [...page.body.rows].filter((row) => !isFooter(row))
  const sharePx = Math.max(0, sparePx(sheet, page)) / rows.length
  const tallestPx = MEASURES.tallestRowMm * MEASURES.pxPerMm
  const heights = rows.map((row) => row.getBoundingClientRect().height * zoomOfBoxes(sheet))
  for (const [index, height] of heights.entries()) {
    const stretchedPx = Math.max(height, Math.min(tallestPx, height + sharePx))
    rows[index].style.height = `${stretchedPx / sheet.scale}px`
  }
  if (isTooTall(sheet, page)) sheet.fail('舒展后超出一页可打印高度')
}

export function pushFooterDown(sheet: Sheet, page: Page, columnCount: number) {
  const footer = [...page.body.rows].find(isFooter)
  const spare = sparePx(sheet, page)
  if (!footer || spare <= 0) return
  const spacer = page.body.insertRow(footer.sectionRowIndex)
  spacer.className = 'print-footer-spacer'
  spacer.style.height = `${spare / sheet.scale}px`
  spacer.insertCell().colSpan = columnCount
}

export function numberPages({ endMm }: Sheet, pages: Page[]) {
  for (const [index, { element }] of pages.entries()) {
    const number = element.appendChild(document.createElement('div'))
    number.className = 'print-page-number'
    number.style.top = `${endMm + MEASURES.pageNumberGapMm}mm`
    number.textContent = `第 ${index + 1} 页 / 共 ${pages.length} 页`
  }
}

export function assertTextFits(sheet: Sheet, { element, section }: Page) {
  const { tolerancePx, pxPerMm } = MEASURES
  const zoom = zoomOfBoxes(sheet)
  const paper = element.getBoundingClientRect()
  const cutPx = paper.top + sheet.layout.contentHeightMm * pxPerMm
  const range = document.createRange()
  for (const cell of section.querySelectorAll('td, th')) {
    if (!cell.textContent.trim()) continue
    const box = cell.getBoundingClientRect()
    range.selectNodeContents(cell)
    for (const { left, right, top, bottom, width, height } of range.getClientRects()) {
      if (!width || !height) continue
      const offPaperPx = Math.max(
        paper.left - left * zoom,
        right * zoom - paper.right,
        paper.top - top * zoom,
        bottom * zoom - cutPx,
      )
      if (offPaperPx > tolerancePx) sheet.fail('文字超出纸张或裁剪区域')
      if (Math.max(box.left - left, right - box.right) * zoom > tolerancePx)
        sheet.fail('部分文字超出单元格宽度')
    }
  }
}

/** Before version 128 the browser measures what lies in a zoomed box as if it were not zoomed. */
export function zoomOfBoxes({ scale }: Sheet): number {
  return 'currentCSSZoom' in Element.prototype ? 1 : scale
}

export function sparePx({ heightPx }: Sheet, { section }: Page): number {
  return heightPx - section.getBoundingClientRect().height - MEASURES.keptFreePx
}

export function isTooTall({ heightPx }: Sheet, { section }: Page): boolean {
  return section.getBoundingClientRect().height > heightPx + MEASURES.tolerancePx
}

export function isFooter(row: Row): boolean {
  return row.dataset.printFooter === 'true'
}

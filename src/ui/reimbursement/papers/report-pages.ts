/** Breaks a report into pages by measuring it. What does not fit is refused, never cut. */

import { A4_MM, PAPER_HEIGHTS_MM } from '../../../shared/print/layout.ts'
import type { ReimbursementReportProfile } from '../../../shared/reimbursement/print-settings.ts'

const PAPER_LABELS = { a4: 'A4', small: '顶部 210×130 mm 裁剪' }
const TOLERANCE_PX = 1

/**
 * The boxes nest in this order, element outermost. The area gives the limits, the content is what
 * gets measured against them, and rows go into the body.
 */
interface Page {
  element: HTMLElement
  area: HTMLElement
  content: HTMLElement
  table: HTMLTableElement
  body: HTMLTableSectionElement
}

/** The pages are built inside `root`, whose variables and styles place and scale their content. */
export function layOutReportPages(
  root: HTMLElement,
  sheet: Element,
  profile: ReimbursementReportProfile,
): HTMLElement[] {
  // Written as a negated test so that NaN is refused too. On paper 210 mm wide, side margins of
  // 100 mm leave 10 mm and pass, while 105 mm leave nothing and are refused.
  if (!(profile.scalePercent > 0 && A4_MM.width - 2 * profile.marginSideMm > 0))
    throw new Error('报表缩放或页边距无效')
  const table = sheet.querySelector<HTMLTableElement>(':scope > table')
  if (!table) throw new Error('未找到报表明细')
  if (!table.tBodies.length) throw new Error('未找到报表数据行')

  // Pages can be measured only while attached, so they are built in a temporary box. It is removed
  // on failure too, and the pages returned are detached until the caller places them.
  const measuringBox = appendBox(root, 'report-measuring-box')
  try {
    const newPage = () => appendPage(measuringBox, sheet, table, profile)
    const pages = fillPages(rowGroupsOf(table), newPage, profile)
    // Labels come last because the page count is known only when every row has its place.
    return pages.map(({ element }, index) => labelled(element, index + 1, pages.length, profile))
  } finally {
    measuringBox.remove()
  }
}

export function appendBox(parent: Element, className: string): HTMLElement {
  return parent.appendChild(Object.assign(document.createElement('div'), { className }))
}

/**
 * Fills greedily: each group goes on the current page if it fits, otherwise on a new one, and
 * earlier pages are not revisited.
 */
function fillPages(groups: Element[][], newPage: () => Page, profile: ReimbursementReportProfile) {
  let page = newPage()
  const pages = [page]
  assertWithinWidth(page)
  for (const group of groups) {
    while (!addRows(page, group, profile)) {
      // A group refused by a page without rows would be refused by each further one, so this throw
      // is also what ends the loop.
      if (!page.body.rows.length)
        throw new Error('单行内容或末行与合计超出当前纸张有效高度，请选择整张 A4 或调整字号、缩放')
      page = newPage()
      pages.push(page)
    }
  }
  // Matters for a table without rows, where the loop has checked no height; otherwise the last
  // successful addRows has already proved it.
  if (!isWithinHeight(page, profile))
    throw new Error('报表标题或表头超出当前纸张有效高度，请调整设置')
  return pages
}

/** The total never stands alone on a page. */
function rowGroupsOf(table: HTMLTableElement): Element[][] {
  const rows = [...table.tBodies[0].rows]
  // The splice shortens `rows` before the next line spreads it. Rows 1, 2, 3 and a total thus give
  // the groups [1], [2] and [3, total]; a lone total forms a group by itself.
  const last = rows.at(-1)?.classList.contains('report-total-row') ? [rows.splice(-2)] : []
  return [...rows.map((row) => [row]), ...last]
}

/** False, and the page as it was, when it has no room for them. */
function addRows(page: Page, rows: Element[], profile: ReimbursementReportProfile): boolean {
  const copies = rows.map(fullCopy)
  page.body.append(...copies)
  // Excess width throws at once instead of answering false, since a new page is no wider.
  assertWithinWidth(page)
  if (isWithinHeight(page, profile)) return true
  for (const copy of copies) copy.remove()
  return false
}

function appendPage(
  parent: Element,
  sheet: Element,
  source: HTMLTableElement,
  { paper }: ReimbursementReportProfile,
): Page {
  const element = parent.appendChild(emptyCopy(sheet as HTMLElement))
  element.classList.replace('report-source', 'report-page')
  element.dataset.paper = paper
  const area = appendBox(element, 'report-area')
  const content = appendBox(area, 'report-content')

  const children = [...sheet.children]
  // What stands before the table is repeated on every page, as are the table's own parts except
  // its bodies and footer.
  const leading = children.slice(0, children.indexOf(source))
  content.append(...leading.map(fullCopy))
  const table = content.appendChild(emptyCopy(source))
  table.append(...[...source.querySelectorAll(':scope > :not(tbody, tfoot)')].map(fullCopy))
  const body = table.appendChild(emptyCopy(source.tBodies[0]))
  return { element, area, content, table, body }
}

function assertWithinWidth({ area, content, table }: Page) {
  const [limits, text, grid] = [area, content, table].map((box) => box.getBoundingClientRect())
  // The largest overshoot in pixels on the left, top or right, or inside the content itself; a
  // negative value means room to spare.
  const excess = Math.max(
    limits.left - text.left,
    limits.top - text.top,
    Math.max(text.right, grid.right) - limits.right,
    content.scrollWidth - content.clientWidth,
  )
  if (excess > TOLERANCE_PX)
    throw new Error('报表内容超出纸张宽度或上边界，请调整缩放、字体或偏移；不会截断文字和金额打印')
}

function isWithinHeight({ area, content }: Page, profile: ReimbursementReportProfile) {
  const { top, width } = area.getBoundingClientRect()
  const usableMm = PAPER_HEIGHTS_MM[profile.paper] - profile.marginTopBottomMm
  // The area's width stands for the A4 width, which turns millimetres into pixels at whatever
  // scale is shown. With 120 mm usable and an area 420 px wide, the limit is 120 × 420 / 210 = 240
  // px below its top.
  const limit = top + (usableMm * width) / A4_MM.width
  return content.getBoundingClientRect().bottom <= limit + TOLERANCE_PX
}

function labelled(
  page: HTMLElement,
  number: number,
  count: number,
  { paper, scalePercent }: ReimbursementReportProfile,
) {
  const label = [`第 ${number} / ${count} 页`, PAPER_LABELS[paper], `${scalePercent}%`]
  appendBox(page, 'report-page-label').textContent = label.join(' · ')
  page.role = 'group'
  page.ariaLabel = `第 ${number} 页，共 ${count} 页`
  return page
}

function emptyCopy<Kind extends Element>(element: Kind): Kind {
  // Called without an argument, cloneNode keeps the attributes but no children; the id is dropped
  // so that repeated pages do not share it.
  const copy = element.cloneNode() as Kind
  copy.removeAttribute('id')
  return copy
}

function fullCopy(element: Element): Element {
  return element.cloneNode(true) as Element
}

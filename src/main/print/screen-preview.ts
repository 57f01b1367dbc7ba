/*
 * Builds a script that splits each sheet of a document into page elements by measuring, in the
 * preview itself, how many rows fit the paper. Each page is a clone of its sheet, so head and
 * column widths repeat.
 */
import type { Paper } from '../../shared/print/kinds.ts'
import { FIXED_MARGINS_MM, PAPER_HEIGHTS_MM, PX_PER_MM } from '../../shared/print/layout.ts'

/** Shows a document of the fixed layout as the pages that the browser will print. */
export function screenPreviewPaginationScript(paper: Paper): string {
  const contentMm = PAPER_HEIGHTS_MM[paper] - FIXED_MARGINS_MM.top - FIXED_MARGINS_MM.bottom
  // The function travels as its source text, so it can use only its argument and what the page
  // itself offers.
  return `(${showAsPages})(${contentMm * PX_PER_MM + 0.5})`
}

/** Runs in the preview. */
function showAsPages(tallestPx: number) {
  const pages = document.createElement('div')
  pages.className = 'preview-pages'
  document.body.append(pages)

  for (const source of document.querySelectorAll('body > .sheet')) {
    const rows = [...source.querySelectorAll('tbody > tr')]
    // Emptied before any cloning, so that a new page starts without rows.
    source.querySelector('tbody')?.replaceChildren()
    const newPage = () => {
      const page = pages.appendChild(document.createElement('div'))
      page.className = 'preview-page'
      const sheet = page.appendChild(source.cloneNode(true) as HTMLElement)
      return { sheet, body: sheet.querySelector('tbody') as HTMLTableSectionElement }
    }
    let page = newPage()
    for (const row of rows) {
      page.body.append(row)
      // A row alone on its page stays there however tall it is; moving it on would leave an empty
      // page behind.
      if (page.body.rows.length > 1 && page.sheet.getBoundingClientRect().height > tallestPx) {
        page = newPage()
        page.body.append(row)
      }
    }
  }
  document.body.dataset.previewPages = String(pages.children.length)
}

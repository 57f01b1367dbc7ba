import { escapeHtml } from '../../shared/html.ts'
import type { Paper } from '../../shared/print/kinds.ts'
import { screenPreviewPaginationScript } from './screen-preview.ts'
import {
  baseSheetCss,
  CHOSEN_FONT_CSS,
  printProfilePageCss,
  REPORT_KIND_PRINT_CSS,
  screenPreviewCss,
} from './styles.ts'

export interface DocumentOptions {
  title: string
  paper: Paper
  /** `screen` is the fixed layout, shown as pages by a script of its own. */
  layout: 'profiled' | 'fixed' | 'screen'
}

const CONTENT_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; form-action 'none'; base-uri 'none'"

/** A document that needs nothing from outside, of sections from `renderPrintSheetHtml`. */
export function printDocumentHtml(sections: readonly string[], options: DocumentOptions): string {
  const { title, paper, layout } = options
  const layoutCss = {
    profiled: printProfilePageCss + REPORT_KIND_PRINT_CSS + CHOSEN_FONT_CSS,
    fixed: '',
    screen: screenPreviewCss(paper),
  }
  const lines = [
    '<!DOCTYPE html>',
    '<html lang="zh-CN"><head><meta charset="utf-8">',
    layout === 'profiled' &&
      `<meta http-equiv="Content-Security-Policy" content="${CONTENT_POLICY}">`,
    `<title>${escapeHtml(title)}</title>`,
    `<style>${baseSheetCss(paper)}${layoutCss[layout]}\n</style>`,
    '</head><body>',
    ...sections,
    layout === 'screen' && `<script>${screenPreviewPaginationScript(paper)}</script>`,
    '</body></html>',
  ]
  return lines.filter(Boolean).join('\n')
}

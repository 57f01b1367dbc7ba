/** The checker's controls behind the portal's pager, and its floating panel. */

import { isVisible, textOf } from '../common/elements.ts'
import { button, COLOURS, type Content, element } from './markup.ts'

const TOOLBAR = 'salary-voucher-check-toolbar'
const TOGGLE = 'salary-voucher-check-toggle'
const PANEL = 'salary-voucher-check-panel'
/**
 * The last-page button must stay last in this list, because findLastPageButton takes the final
 * entry as the place for the toolbar.
 */
const PAGE_BUTTONS = [
  '.pageBtn.firstBtn[title="第一张"]',
  '.pageBtn.preBtn[title="上一张"]',
  '.pageBtn.nextBtn[title="下一张"]',
  '.pageBtn.lastBtn[title="最后一张"]',
]
const PANEL_STYLE = `position: fixed; top: 18px; right: 18px; z-index: 2147483647; overflow: auto;
  box-sizing: border-box; width: 1200px; max-width: calc(100vw - 36px); max-height: 76vh;
  padding: 0 16px 16px; border: 1px solid #cbd3dc; border-radius: 4px; color: #364250;
  background: #fff; box-shadow: 0 6px 24px #1c273340; font: 13px/1.6 "Microsoft YaHei", sans-serif`
const HEAD_STYLE = `position: sticky; top: 0; display: flex; justify-content: space-between;
  padding: 12px 0 8px; background: #fff`

/**
 * Can be called again and again: an existing toolbar is kept, and it is moved only when it no
 * longer follows the last-page button. Without a usable pager it is hidden, not removed, so it can
 * return when the portal draws the pager again.
 */
export function injectControls(startCheck: () => unknown) {
  if (!document.body || !isVoucherInputPage()) return
  const toolbar =
    document.querySelector<HTMLElement>(`span#${TOOLBAR}`) ?? createToolbar(startCheck)
  const lastPageButton = findLastPageButton()
  toolbar.style.display = lastPageButton ? 'inline-flex' : 'none'
  if (lastPageButton && lastPageButton.nextElementSibling !== toolbar) lastPageButton.after(toolbar)
}

export function showPanel(...content: Content[]) {
  const panel = document.getElementById(PANEL) ?? createPanel()
  const title = element('b', 'font-size: 16px', '账务检查')
  const close = button('隐藏', () => setPanelHidden(true), 'salary-voucher-check-close')
  // The whole content is replaced and the head is built anew, so nothing of an earlier message or
  // result remains.
  panel.replaceChildren(element('div', HEAD_STYLE, title, close), ...content)
  setPanelHidden(false)
}

/**
 * A page at another address counts when all four words stand in the first 20,000 characters of its
 * text. One missing word is enough to reject it.
 */
function isVoucherInputPage() {
  if (location.href.includes('/gld-web/gl/html/voucher/VoucherInput.html')) return true
  const text = textOf(document.body).slice(0, 20_000)
  return ['凭证号', '附单据', '借方金额', '贷方金额'].every((word) => text.includes(word))
}

function findLastPageButton() {
  for (const pager of document.querySelectorAll('#toolbarLeft.toolbar-left.viewBtn')) {
    const buttons = PAGE_BUTTONS.map((selector) => pager.querySelector(selector))
    const last = buttons.at(-1)
    // All four buttons must be present, but only the pager and its last button must be visible.
    if (last && buttons.every(Boolean) && isVisible(pager) && isVisible(last)) return last
  }
  return undefined
}

function createToolbar(startCheck: () => unknown) {
  // An element with this id that is not a span fails the lookup in injectControls. It is removed
  // here so that the id stays unique.
  document.getElementById(TOOLBAR)?.remove()
  const check = button('账务检查', startCheck, 'salary-voucher-check-btn')
  check.title = '逐月检查已结束月份凭证和余额表'
  Object.assign(check.style, { color: COLOURS.error, borderColor: COLOURS.error, fontWeight: 700 })
  const toggle = button('显示检查结果', () => setPanelHidden(false), TOGGLE)
  // A toolbar made while the panel is hidden must offer the way back to it. With no panel yet,
  // there is nothing to show and the toggle stays hidden.
  toggle.style.display = document.getElementById(PANEL)?.style.display === 'none' ? '' : 'none'
  const toolbar = element('span', 'gap: 8px; margin-left: 8px', check, toggle)
  return document.body.appendChild(Object.assign(toolbar, { id: TOOLBAR }))
}

function createPanel() {
  return document.body.appendChild(Object.assign(element('div', PANEL_STYLE), { id: PANEL }))
}

/**
 * Keeps panel and toggle opposite, so just one of them shows. An empty value removes the inline
 * display, and an element that does not exist yet is skipped.
 */
function setPanelHidden(isHidden: boolean) {
  document.getElementById(PANEL)?.style.setProperty('display', isHidden ? 'none' : '')
  document.getElementById(TOGGLE)?.style.setProperty('display', isHidden ? '' : 'none')
}

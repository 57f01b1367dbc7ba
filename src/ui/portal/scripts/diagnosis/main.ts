/*
 * Walks from the script's own window down through its frames and turns each page into labelled
 * lines: its address, the keywords found in its text and a sample of short visible menu texts.
 * Errors are caught for each window, so a frame that can't be read costs one line and its
 * neighbours are still described.
 */
import { distinct } from '../../../../shared/lists.ts'
import { messageOf, withSingleBlanks } from '../../../../shared/text.ts'
import { isVisible, shownTextOf } from '../common/elements.ts'

const KEYWORDS = [
  '云衡单位核算',
  '单位核算',
  '会计核算',
  '凭证管理',
  '凭证录入',
  '预算执行',
  '直接支付外部数据',
  '支付管理',
  '集中支付',
  '工资',
  '导入',
]
const MENU_ELEMENTS =
  'a, button, li, span, [role=menuitem], [role=tab], [class*=menu], [class*=nav], [class*=tab]'
const LONGEST_MENU_TEXT = 14
const MOST_SAMPLES = 40
const MOST_FRAMES = 8
const DEEPEST = 3

/** Describes the portal's pages for the push log, so that a failure can be understood later. */
export default function portalDiag(_inputs: null): string[] {
  const lines = [`==== 门户结构诊断 ${new Date().toLocaleString('zh-CN')} ====`]
  try {
    return [...lines, ...describeWindow(window, 'top', 0)]
  } catch (error) {
    return [...lines, `诊断异常: ${messageOf(error)}`]
  }
}

function describeWindow(view: Window, label: string, depth: number): string[] {
  try {
    const lines = describePage(view.document).map((line) => `${label} ${line}`)
    // The first window has depth 0, so pages down to depth 3 are described; at that depth neither
    // the frame count nor the frames below are told.
    if (depth >= DEEPEST) return lines
    const frames = Array.from({ length: Math.min(view.length, MOST_FRAMES) }, (_, index) =>
      describeWindow(view[index], `${label}>frame[${index}]`, depth + 1),
    )
    // The count is the window's full one: with 12 frames it says 12, although only frames 0 to 7
    // are described.
    return [...lines, `${label} iframe 数: ${view.length}`, ...frames.flat()]
  } catch (error) {
    return [`${label} 读取失败: ${withSingleBlanks(messageOf(error))}`]
  }
}

function describePage(page: Document): string[] {
  const text = shownTextOf(page.body)
  const menuTexts = [...page.querySelectorAll<HTMLElement>(MENU_ELEMENTS)]
    .filter(isVisible)
    .map((element) => withSingleBlanks(shownTextOf(element)))
    .filter((said) => said && said.length <= LONGEST_MENU_TEXT)
  const samples = distinct(menuTexts).slice(0, MOST_SAMPLES)
  const shadowCount = [...page.querySelectorAll('*')].filter(({ shadowRoot }) => shadowRoot).length
  return [
    `url=${page.URL}`,
    `命中关键词: ${KEYWORDS.filter((word) => text.includes(word)).join('、') || '（无）'}`,
    `菜单样本(${samples.length}): ${samples.join(' | ') || '（无可见可点项）'}`,
    ...(shadowCount
      ? [`shadowRoot 元素数: ${shadowCount}（疑似 Web Component，常规查找看不到内部）`]
      : []),
  ]
}

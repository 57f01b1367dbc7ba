/** Opens 直接支付外部数据: in a frame of our own, else through the portal's menu. */

import { messageOf } from '../../../../shared/text.ts'
import { clickUntilReady } from '../common/elements.ts'
import { reachableDocuments } from '../common/frames.ts'
import { findPageWindow, isTextPresent, openFrame } from '../common/hidden-frames.ts'
import { MENU_IDS } from '../common/menus.ts'
import type { Reporter } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import type { PaymentTexts } from './texts.ts'

const MENU_ID = MENU_IDS.directPayExternalData

export interface PageOptions {
  /** Nothing is sent. */
  openOnly?: boolean
  forceReload?: boolean
  /** Our frame covers the window. */
  visibleFrame?: boolean
  /** Never in a frame of our own. */
  menuOnly?: boolean
}

/**
 * The path alone is not enough: the address must also carry the menu id or one of the two query
 * values, compared without regard to case. The id given here names a frame whose window must not
 * count as a find.
 */
export function findPaymentWindow(leftOutFrameId?: string) {
  return findPageWindow(
    (address) =>
      /pay-voucher-web\/record\/templateslist/i.test(address) &&
      (address.includes(MENU_ID) ||
        /[?&](viewCode=zfm621198001|myMenuId=2020120616061)\b/i.test(address)),
    leftOutFrameId,
  )
}

/** False when the page is still not there. */
export async function openPaymentPage(
  options: PageOptions,
  texts: PaymentTexts,
  { status }: Reporter,
) {
  const { openOnly, forceReload, visibleFrame, menuOnly } = options
  // A page that is already there is reused unless both options are set; forceReload alone does not
  // get past the early return.
  const reopens = openOnly && forceReload
  const say = (text: string) => status(texts.marked('🧭', text))
  // Makes a handler that shows the failure and swallows it, so that the caller's last isReady()
  // decides the result instead of an exception.
  const warn = (failure: string) => (error: unknown) =>
    status(texts.marked('🧭', failure + messageOf(error)), 'warn')

  if (menuOnly) {
    // Stricter than the check further down: the page must stand outside our own frame, with the
    // portal's menu texts visible too.
    const isReady = () =>
      !!findPaymentWindow(texts.frameId) &&
      isTextPresent('集中支付') &&
      texts.menuTexts.some(isTextPresent)
    // A frame left by an earlier run is taken away first, so that it can't be mistaken for the
    // page opened by the menu.
    for (const page of reachableDocuments()) page.getElementById(texts.frameId)?.remove()
    if (isReady() && !reopens) return true
    say('自动导航：预算执行 → 集中支付 → 直接支付外部数据 ...')
    await walkMenu(isReady, say).catch(warn('原系统菜单导航失败：'))
    return isReady()
  }

  const isReady = () => !!findPaymentWindow()
  if (isReady() && !reopens) return true
  status(texts.opening)
  await openFrame({
    id: texts.frameId,
    address: `/pay-voucher-web/record/templateslist.html?menuid=${MENU_ID}&viewCode=zfm621198001&myMenuId=2020120616061&_=${Date.now()}`,
    replaces: forceReload,
    isVisible: visibleFrame,
  })
  // The new frame gets two seconds to load before it is judged; only then does the slower way
  // through the menu begin.
  await sleep(2000)
  if (isReady()) return true
  status(texts.fallingBack, 'warn')
  await walkMenu(isReady, say).catch(warn('菜单导航也失败：'))
  return isReady()
}

/**
 * Goes down the menu one level at a time and stops as soon as the page is ready. It throws at the
 * level that could not be passed, so the message tells the user where it ended.
 */
async function walkMenu(isReady: () => boolean, say: (text: string) => void) {
  // A level is done when one of the next entries is visible. Without entries, only the page itself
  // ends the wait.
  const unfold = (text: string, ...entries: string[]) =>
    clickUntilReady(text, () => isReady() || entries.some(isTextPresent), 20_000)

  if (isReady()) return
  say('自动导航：进入预算执行模块 ...')
  // Missing this entry is no failure yet, as the level below may already be unfolded; the check
  // after it decides.
  if (isTextPresent('预算执行')) await unfold('预算执行', '集中支付')
  if (isReady()) return
  if (!isTextPresent('集中支付'))
    throw new Error('当前页面找不到“集中支付”菜单。请确认已登录一体化系统，并打开过预算执行入口。')

  say('自动导航：集中支付 → 支付管理 ...')
  if (!(await unfold('集中支付', '支付管理')))
    throw new Error('没有展开“集中支付 → 支付管理”。请确认当前账号有直接支付外部数据权限。')
  if (isReady()) return

  say('自动导航：支付管理 → 直接支付外部数据 ...')
  await unfold('支付管理', '直接支付外部数据', '直接支付录入')
  await sleep(300)
  // The last entry goes by two names. The second is tried only after the first has not led to the
  // page.
  if (
    !(await unfold('直接支付外部数据')) &&
    !(await clickUntilReady('直接支付录入', isReady, 15_000))
  )
    throw new Error('没有等到“直接支付外部数据”页面加载完成。请确认菜单权限和网络正常后重试。')
  await sleep(1500)
}

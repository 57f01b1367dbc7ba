/** The two ledger pages that an import needs around it. Both stay open, unseen. */

import { clickByText, clickUntilReady } from '../common/elements.ts'
import { reachableWindows } from '../common/frames.ts'
import { findPageWindow, isTextPresent, openFrame, showsTexts } from '../common/hidden-frames.ts'
import { MENU_IDS } from '../common/menus.ts'
import type { Reporter } from '../common/status.ts'
import { sleep, waitFor } from '../common/waiting.ts'

/**
 * A bare `name=value` pair without `?` or `&`, so that it fits at any place in a query.
 */
export const LEDGER_MENU = `menuid=${MENU_IDS.ledgerImport}`

const LEDGER_MODULE_TEXTS = ['云衡单位核算', '单位核算', '会计核算']

/**
 * Tries the cheapest way first: a page already open, then a hidden frame, then clicks through the
 * menu. After either way of opening, the page is given extra time and then checked once more.
 */
export async function openVoucherEntryPage({ status }: Reporter) {
  if (isOnVoucherPage()) return
  status('🧭 在页内直接打开凭证录入(iframe) ...')
  await openFrame({
    id: 'payroll-voucher-iframe',
    address: `/gld-web/gl/html/voucher/VoucherInput.html?${LEDGER_MENU}&moduleid=${MENU_IDS.ledgerImport}`,
  })
  await sleep(2000)
  if (isOnVoucherPage()) await sleep(800)
  else {
    status('🧭 iframe 未成功，改走菜单导航：云衡单位核算 → 凭证管理 → 凭证录入 ...', 'warn')
    await walkMenu()
    // `walkMenu` reports nothing about its success, so the page itself has to be looked for.
    if (!(await waitFor(isOnVoucherPage, { timeoutMs: 10_000 })))
      throw new Error(
        '未能打开“凭证录入”页面：菜单中未找到入口，页内直接打开(iframe)也未成功（一体化可能已升级为 新版门户，需按新菜单适配；详见日志“门户结构诊断”）',
      )
    await sleep(1500)
  }
  // Asked again because the page may have changed during the pauses above; an upload must not
  // start from another module.
  if (!isOnVoucherPage())
    throw new Error('当前未处于“凭证录入”页面，已停止上传，避免把文件发到错误模块。')
}

/**
 * Loads a fresh import page for each import; the time in the address keeps it from equalling an
 * earlier one.
 */
export async function openImportPage(): Promise<Window> {
  const frame = await openFrame({
    id: 'payroll-voucher-import-iframe',
    address: `/gld-web/gl/html/common/Import.html?modelType=29&mode=0&${LEDGER_MENU}&_payrollTs=${Date.now()}`,
    replaces: true,
  })
  // Requires the very window of this frame, so another import page that happens to be open is not
  // taken.
  const view = await waitFor(
    () => reachableWindows().find((view) => view === frame.contentWindow && isImportPage(view)),
    { timeoutMs: 15_000 },
  )
  if (!view) throw new Error('未能打开一体化凭证导入页 Import.html，已停止上传。')
  return view
}

/**
 * Either sign is enough: the address of a frame, or the texts on a page reached under another
 * address.
 */
function isOnVoucherPage(): boolean {
  return (
    !!findPageWindow((address) =>
      /gld-web\/gl\/html\/voucher\/VoucherInput\.html/i.test(address),
    ) || reachableWindows().some((view) => showsTexts(view, '凭证录入', '修改附件数'))
  )
}

function isImportPage(view: Window): boolean {
  const isAddress = /gld-web\/gl\/html\/common\/Import\.html.*modelType=29/i.test(
    view.location.href,
  )
  return isAddress || showsTexts(view, '导入模板')
}

async function walkMenu() {
  const hasMenu = () => isTextPresent('凭证管理')
  async function enterLedger() {
    // The names are alternatives. As soon as the voucher menu shows, the remaining ones are
    // skipped, since another click could lead away from it.
    for (const text of LEDGER_MODULE_TEXTS)
      if (!hasMenu() && clickByText(text)) await waitFor(hasMenu)
    return hasMenu()
  }

  // Gives up quietly; the caller notices that the page is missing and throws.
  if (!(await waitFor(enterLedger))) return
  // The voucher page also counts as success here, in case it opens without the second menu entry.
  await clickUntilReady('凭证管理', () => isOnVoucherPage() || isTextPresent('凭证录入'), 30_000)
  await sleep(300)
  await clickUntilReady('凭证录入', isOnVoucherPage, 30_000)
}

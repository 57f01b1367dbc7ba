/** 账务检查 on the portal's voucher page. It only reads. */

import {
  checkClosedPeriodsAccounting,
  type VoucherCheckerOptions,
} from '../../../../shared/portal/accounting/run.ts'
import { messageOf } from '../../../../shared/text.ts'
import { MENU_IDS } from '../common/menus.ts'
import { globalsOf, INSTALLED, installTool } from '../common/tool.ts'
import { type Memory, portalBooks } from './books.ts'
import { button, COLOURS, element } from './markup.ts'
import { patchNetwork } from './network.ts'
import { injectControls, showPanel } from './panel.ts'
import { renderAccountingResult } from './report.ts'

const SCRIPT_VERSION = '20260716-fixed-asset-ledger-verify-v14'
const MOST_CAPTURED_LISTS = 8

/**
 * Both inject names lead to the same function. The work is done by module functions that fetch the
 * checker again on each call.
 */
interface Checker {
  options: VoucherCheckerOptions
  state: Memory & { isRunning: boolean }
  injectButtons(): void
  injectButton(): void
  startCheck(): Promise<void>
}

export default function installSalaryVoucherChecker(options: VoucherCheckerOptions) {
  console.log('[voucher-check] script reached frame:', location.href)
  const checker = installTool<Checker>({
    recordGlobal: '__salaryVoucherChecker',
    timerGlobal: '__salaryVoucherCheckTimer',
    version: SCRIPT_VERSION,
    intervalMs: 1000,
    create: () => ({
      options,
      state: { capturedLists: [], balanceBook: { menuId: MENU_IDS.balanceBook }, isRunning: false },
      injectButtons: injectButton,
      injectButton,
      startCheck,
    }),
  })
  // Set here as well as in create, so a checker that installTool answers without creating it still
  // gets the options of this call.
  checker.options = options
  patchNetwork((rows) => {
    const { state } = currentChecker()
    // The newest list goes first and the ninth falls off. The checker is looked up on each list,
    // because this callback stays in place when a later version replaces the checker.
    state.capturedLists = [rows, ...state.capturedLists].slice(0, MOST_CAPTURED_LISTS)
  })
  return INSTALLED
}

/** Buttons and the network observation outlive the version that made them. */
function currentChecker() {
  return globalsOf(window).__salaryVoucherChecker as Checker
}

function injectButton() {
  injectControls(() => currentChecker().startCheck())
}

async function startCheck() {
  const { state, options } = currentChecker()
  if (state.isRunning) return
  // Set before the first await, so a second click during a run returns at once. The finally block
  // clears it after a failure too, or the button would stay dead until the page is reloaded.
  state.isRunning = true
  try {
    showPanel('正在读取已结束月份凭证列表...')
    // Progress goes through showPanel, so each message replaces the one before, and the result
    // replaces the last message.
    const run = { books: portalBooks(state), options, today: new Date(), tell: showPanel }
    showPanel(
      ...renderAccountingResult(await checkClosedPeriodsAccounting(run), options),
      button('重新检查', () => currentChecker().startCheck(), 'salary-voucher-check-refresh'),
    )
  } catch (error) {
    showPanel(element('div', `color: ${COLOURS.error}`, messageOf(error) || '检查失败'))
  } finally {
    state.isRunning = false
  }
}

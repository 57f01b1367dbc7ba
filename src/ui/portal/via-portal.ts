/** What other pages have the portal page do. It is brought to the front, and loaded if need be. */

import type { BudgetProjectCodesResult } from '../../shared/portal/budget-codes.ts'
import type { SalaryInitializationResult } from '../../shared/portal/salary-initialization.ts'
import type { TargetUnit } from '../../shared/portal/units.ts'
import { showToast } from '../kit/index.ts'
import { hasPermission } from '../state/index.ts'
import { switchToPortalTab } from './push-queue.ts'
import { waitFor } from './scripts/common/waiting.ts'

const NOT_LOADED = '一体化系统页面尚未加载，请稍后再试'

interface PortalPage {
  initializeSalaryData(): Promise<SalaryInitializationResult | undefined>
  resolveBudgetProjectCodesFromPortal(unit: TargetUnit): Promise<BudgetProjectCodesResult>
}

let portalPage: PortalPage | undefined

export function registerPortalPage(page?: PortalPage) {
  portalPage = page
}

/** For 自动填入 in the settings; never fails. */
export async function resolveBudgetCodesViaPortal(
  unit: TargetUnit,
): Promise<BudgetProjectCodesResult> {
  if (!(await showPortal())) return { ok: false, message: '已取消切换到一体化系统。' }
  const page = await waitForPortalPage()
  return page?.resolveBudgetProjectCodesFromPortal(unit) ?? { ok: false, message: NOT_LOADED }
}

/** Answers nothing once the user is told why. */
export async function initializeSalaryDataInPortal() {
  const page = (await showPortal()) ? await waitForPortalPage() : undefined
  if (!page) showToast('warning', NOT_LOADED)
  return page?.initializeSalaryData()
}

async function showPortal(): Promise<boolean> {
  return hasPermission('portal.access') && switchToPortalTab()
}

function waitForPortalPage() {
  return waitFor(() => portalPage, { timeoutMs: 10_000, everyMs: 50 })
}

import type { BudgetProjectCodesResult, TargetUnit } from '../../shared/portal/budget-codes.ts'
import { hasPermission } from '../state/index.ts'
import { switchToPortalTab } from './push-queue.ts'

/** For 自动填入 in the settings; never fails. */
export async function resolveBudgetCodesViaPortal(
  _unit: TargetUnit,
): Promise<BudgetProjectCodesResult> {
  if (!hasPermission('portal.access')) return { ok: false, message: '已取消切换到一体化系统。' }
  switchToPortalTab()
  return { ok: false, message: '一体化系统页面尚未加载，请稍后再试' }
}

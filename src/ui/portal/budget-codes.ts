import type { BudgetProjectCodesResult } from '../../shared/portal/budget-codes.ts'
import type { TargetUnit } from '../../shared/portal/units.ts'
import { errorMessage } from '../kit/index.ts'
import { buildScript } from './script-text.ts'
import type resolveBudgetProjectCodes from './scripts/budget-codes/main.ts'
import bundle from './scripts/budget-codes/main.ts?script'
import { withTimeout } from './scripts/common/waiting.ts'
import { probeViewReady, refreshUnitKey, waitForBusinessView } from './tabs.ts'

export async function resolveBudgetProjectCodesFromPortal(
  unit: TargetUnit,
): Promise<BudgetProjectCodesResult> {
  try {
    await refreshUnitKey()
    const view = await waitForBusinessView()
    if (!view) throw new Error('一体化业务页面尚未就绪，请先打开“一体化系统”页签')
    if (!(await probeViewReady(view, 10_000))) throw new Error('一体化业务页面还在加载，请稍后重试')
    const script = buildScript<typeof resolveBudgetProjectCodes>(bundle, {
      unitImportCode: unit.unitImportCode.trim(),
      unitFullName: unit.unitFullName.trim(),
    })
    const tooSlow = '读取预算项目编码超时，请确认 0101 账号已登录'
    return await withTimeout(view.run(script), 20_000, tooSlow)
  } catch (error) {
    return { ok: false, message: errorMessage(error, '读取预算项目编码失败') }
  }
}

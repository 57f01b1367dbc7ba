/*
 * Builds its script from the unit and a prefill, read in turn. Each has its own fallback, so the
 * tool is installed even when both fail.
 */
import { salaryApi } from '../../bridge.ts'
import { buildScript } from '../script-text.ts'
import type install from '../scripts/plan-input/main.ts'
import type { SalaryPlanInputOptions } from '../scripts/plan-input/main.ts'
import bundle from '../scripts/plan-input/main.ts?script'
import { type PortalTool, toolInput, unitInput } from './tool.ts'

/**
 * Needs `payroll.edit`, although the tool itself does not: other users get the script with
 * `prefill` undefined.
 */
const prefillInput = toolInput<SalaryPlanInputOptions['prefill']>(
  () => salaryApi.getPersonnelExpensePlanPrefill({ archive: false }),
  '人员经费核对表读取失败，使用空预填配置',
  () => undefined,
  'payroll.edit',
)

export default {
  position: 7,
  name: '人员经费录入',
  async build(read) {
    // Both are empty strings when the unit could not be read.
    const { unitFullName: name, unitImportCode: code } = await read(unitInput)
    return buildSalaryPlanInputScript({ prefill: await read(prefillInput), unit: { name, code } })
  },
} satisfies PortalTool

function buildSalaryPlanInputScript(options: SalaryPlanInputOptions) {
  return buildScript<typeof install>(bundle, options)
}

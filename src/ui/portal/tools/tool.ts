import type { Permission } from '../../../shared/app/permissions.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import { api, salaryApi } from '../../bridge.ts'
import { callInBackground } from '../../kit/index.ts'
import { hasPermission } from '../../state/index.ts'

/**
 * A script that is installed into every frame of the business tab. Each `….tool.ts` file of this
 * folder has one as its default export, and is found by its name alone.
 */
export interface PortalTool {
  /** Tools are installed from the lowest number up. */
  position: number
  /** For the warnings. */
  name: string
  /** Without it the tool could only fail, and is left out. */
  needs?: Permission
  /** The script's text. However many tools ask for an input, it is read once. */
  build(read: <Value>(input: ToolInput<Value>) => Promise<Value>): Promise<string>
  /** See `PortalPageScript`. */
  buildRefresh?: PortalTool['build']
}

/** Something that tools are given. It never fails: a tool is installed even without it. */
export type ToolInput<Value> = () => Promise<Value>

/** Who lacks the permission `needs` gets the fallback, and the core is not asked. */
export function toolInput<Value>(
  load: () => Promise<Value>,
  warning: string,
  fallback: (error: unknown) => Value,
  needs: Permission = 'core.read',
): ToolInput<Value> {
  return async () => {
    if (!hasPermission(needs)) return fallback(new Error(`当前用户缺少权限：${needs}`))
    return callInBackground(load).catch((error) => {
      console.warn(warning, error)
      return fallback(error)
    })
  }
}

const NO_UNIT = { unitFullName: '', unitImportCode: '', functionCode: '', retiredFunctionCode: '' }

export const unitInput = toolInput(
  async () => {
    const unit = await readUnit()
    return {
      unitFullName: unit.unitFullName.trim(),
      unitImportCode: unit.unitImportCode.trim(),
      functionCode: unit.functionCode.trim(),
      retiredFunctionCode: unit.retiredFunctionCode.trim(),
    }
  },
  '读取单位设置失败，人员经费录入暂不按单位过滤，凭证检查暂不校验系统功能分类',
  () => NO_UNIT,
)

/** Everybody may read name and code; without them 自动合并 would take other units' notices too. */
async function readUnit() {
  if (hasPermission('payroll.edit')) return salaryApi.getUnitSettings()
  const { data } = openEnvelope(await api.settings.getBatch(['unit_name', 'unit_code']))
  return { ...NO_UNIT, unitFullName: data.unit_name, unitImportCode: data.unit_code }
}

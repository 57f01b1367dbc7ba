import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { globalsOf, INSTALLED } from '../common/tool.ts'
import type { VoucherMergeTool } from './main.ts'
import { RECORD, VERSION } from './settings.ts'

/** Spares the frames that have the tool its half megabyte of composer. */
export default function refreshVoucherMerge(unit: TargetUnit) {
  const tool = globalsOf(window)[RECORD] as VoucherMergeTool | undefined
  if (tool?.version !== VERSION) throw new Error('凭证按钮尚未安装')
  tool.configure(unit)
  tool.injectButtons()
  return INSTALLED
}

import { buildScript } from '../script-text.ts'
import type install from '../scripts/voucher-merge/main.ts'
import type { VoucherMergeOptions } from '../scripts/voucher-merge/main.ts'
import bundle from '../scripts/voucher-merge/main.ts?script'
import type refresh from '../scripts/voucher-merge/refresh.ts'
import refreshBundle from '../scripts/voucher-merge/refresh.ts?script'
import { type PortalTool, unitInput } from './tool.ts'

export default {
  position: 1,
  name: '凭证按钮',
  build: async (read) => buildVoucherMergeScript({ autoStart: false, unit: await read(unitInput) }),
  buildRefresh: async (read) => buildScript<typeof refresh>(refreshBundle, await read(unitInput)),
} satisfies PortalTool

function buildVoucherMergeScript(options: VoucherMergeOptions) {
  return buildScript<typeof install>(bundle, options)
}

/*
 * Builds two scripts from the same unit: a large one to install and a small one to refresh it. As
 * both go through one `read`, they agree on the unit within a build.
 */
import { buildScript } from '../script-text.ts'
import type install from '../scripts/voucher-merge/main.ts'
import type { VoucherMergeOptions } from '../scripts/voucher-merge/main.ts'
import type refresh from '../scripts/voucher-merge/refresh.ts'
import refreshBundle from '../scripts/voucher-merge/refresh.ts?script'
import { type PortalTool, unitInput } from './tool.ts'

export default {
  position: 1,
  name: '凭证按钮',
  build: async (read) => buildVoucherMergeScript({ autoStart: false, unit: await read(unitInput) }),
  // This bundle is imported statically, so refreshing does not itself wait for the large import
  // below.
  buildRefresh: async (read) => buildScript<typeof refresh>(refreshBundle, await read(unitInput)),
} satisfies PortalTool

async function buildVoucherMergeScript(options: VoucherMergeOptions) {
  // It carries the PDF library, more than twice the size of the whole portal page.
  const { default: bundle } = await import('../scripts/voucher-merge/main.ts?script')
  return buildScript<typeof install>(bundle, options)
}

/*
 * Supplies the script for position 4 from its bundle and fixed options. It takes no `read`, so no
 * input is loaded for it and no permission beyond the default is asked.
 */
import { buildScript } from '../script-text.ts'
import type install from '../scripts/auto-entry/main.ts'
import type { AutoVoucherEntryOptions } from '../scripts/auto-entry/main.ts'
import bundle from '../scripts/auto-entry/main.ts?script'
import type { PortalTool } from './tool.ts'

export default {
  position: 4,
  name: '自动录入',
  build: async () => buildAutoVoucherEntryScript({ autoStart: false }),
} satisfies PortalTool

function buildAutoVoucherEntryScript(options: AutoVoucherEntryOptions) {
  return buildScript<typeof install>(bundle, options)
}

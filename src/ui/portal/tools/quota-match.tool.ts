/*
 * Builds its script around the local summary it shares with another tool. The tool needs
 * `payroll.view` but the summary `automation.execute`, so a user with only the first gets a
 * summary of the failure.
 */
import { buildScript } from '../script-text.ts'
import type install from '../scripts/quota-match/main.ts'
import type { SalaryQuotaMatchOptions } from '../scripts/quota-match/main.ts'
import bundle from '../scripts/quota-match/main.ts?script'
import { localSummaryInput } from './local-summary.ts'
import type { PortalTool } from './tool.ts'

export default {
  position: 5,
  name: '额度匹配',
  needs: 'payroll.view',
  build: async (read) =>
    buildSalaryQuotaMatchScript({ autoStart: false, localSummary: await read(localSummaryInput) }),
} satisfies PortalTool

function buildSalaryQuotaMatchScript(options: SalaryQuotaMatchOptions) {
  return buildScript<typeof install>(bundle, options)
}

/*
 * Builds its script from the unit and the shared local summary. Neither read can reject, so a
 * failed one leaves empty unit fields or a failure summary in the options instead of stopping the
 * build.
 */
import { buildScript } from '../script-text.ts'
import type installSalarySendReview from '../scripts/send-review/main.ts'
import bundle from '../scripts/send-review/main.ts?script'
import { localSummaryInput } from './local-summary.ts'
import { type PortalTool, unitInput } from './tool.ts'

export default {
  position: 6,
  name: '自动送审',
  needs: 'payroll.view',
  async build(read) {
    const { unitImportCode: code, unitFullName: name } = await read(unitInput)
    const localSummary = await read(localSummaryInput)
    return buildScript<typeof installSalarySendReview>(bundle, {
      localSummary,
      unit: { code, name },
    })
  },
} satisfies PortalTool

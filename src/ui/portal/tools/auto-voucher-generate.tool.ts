/*
 * Builds its script around the rule library alone. Where that cannot be read the script is still
 * built, with `ruleLibrary` undefined.
 */
import type { AutoVoucherGenerateRuleLibrary } from '../../../shared/portal/rules/generation-rules.ts'
import { salaryApi } from '../../bridge.ts'
import { buildScript } from '../script-text.ts'
import type install from '../scripts/auto-voucher-generate/main.ts'
import bundle from '../scripts/auto-voucher-generate/main.ts?script'
import { type PortalTool, toolInput } from './tool.ts'

/**
 * With no permission given, `core.read` applies; a user without it gets undefined too, but no
 * console warning.
 */
const rulesInput = toolInput<AutoVoucherGenerateRuleLibrary | undefined>(
  async () => (await salaryApi.getRuleLibrary()).autoVoucherGenerateRules,
  '读取报账自动生成凭证规则失败，暂不能自动生成凭证',
  () => undefined,
)

export default {
  position: 3,
  name: '自动生成凭证',
  build: async (read) =>
    buildScript<typeof install>(bundle, { ruleLibrary: await read(rulesInput) }),
} satisfies PortalTool

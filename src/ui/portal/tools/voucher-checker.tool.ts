/*
 * Builds its script from the unit's function codes, a rule library and the accounting data. The
 * three are read in turn and fall back separately, so losing one leaves the other two in place.
 */
import { defaultVoucherCheckRules } from '../../../shared/portal/rules/check-rules.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import type { AccountingCheckData } from '../../../shared/reimbursement/portal-records.ts'
import { api, salaryApi } from '../../bridge.ts'
import { buildScript } from '../script-text.ts'
import type install from '../scripts/voucher-checker/main.ts'
import bundle from '../scripts/voucher-checker/main.ts?script'
import { type PortalTool, toolInput, unitInput } from './tool.ts'

/**
 * The default rules are made when the fallback runs, so they get the date of that moment and not
 * of loading.
 */
const rulesInput = toolInput(
  () => salaryApi.getVoucherCheckRuleLibrary(),
  '读取凭证检查规则库失败，使用内置默认规则',
  () => defaultVoucherCheckRules(new Date()),
)

/**
 * Users without `reimbursement.view` get undefined and the core is not asked.
 */
const assetsInput = toolInput<AccountingCheckData | undefined>(
  async () => openEnvelope(await api.reimbursement.getAccountingCheckData()).data,
  '读取报账固定资产候选失败，凭证检查仍会检查一体化凭证、余额表和入账通知书',
  () => undefined,
  'reimbursement.view',
)

export default {
  position: 2,
  name: '凭证检查',
  async build(read) {
    const { functionCode, retiredFunctionCode } = await read(unitInput)
    return buildScript<typeof install>(bundle, {
      functionCode,
      retiredFunctionCode,
      ruleLibrary: await read(rulesInput),
      accountingCheckData: await read(assetsInput),
    })
  },
} satisfies PortalTool

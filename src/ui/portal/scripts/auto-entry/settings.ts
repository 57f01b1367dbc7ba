/*
 * Holds the settings and the status output shared by the waiting, page reading and batch code.
 * There is one config object per frame, changed in place by configure, so code that imported it
 * earlier sees new values at its next read.
 */
import { recordOf } from '../common/answers.ts'
import { topWindow } from '../common/frames.ts'
import { createReporter } from '../common/status.ts'
import { globalsOf } from '../common/tool.ts'

const MARKER = '[auto-voucher-entry]'

/** Of each list of fields the first that the page has counts. Times in milliseconds. */
export const config = {
  maxWaitTime: 30_000,
  saveWaitTime: 300_000,
  subjectField: 'dep_bgt_eco_code_name',
  subjectFields: [
    'dep_bgt_eco_code_name',
    'dep_bgt_eco_name',
    'dep_bgt_eco_code',
    'depBgtEcoCodeName',
  ],
  listAmountField: 'pay_rmn_amt',
  listAmountFields: ['pay_rmn_amt', 'pay_amt', 'pay_apply_amt', 'pay_app_amt', 'amount', 'amt'],
  availableAmountField: 'pay_available_amt',
  availableAmountFields: [
    'pay_available_amt',
    'available_amt',
    'canuse_amt',
    'useable_amt',
    'balance_amt',
    'remain_amt',
  ],
  govPurchaseText: '不是政府采购',
  govPurchaseFields: ['is_gov_pur_pay', 'gov_pur_code_name', 'gov_pur_pay', 'gov_pur'],
}

/**
 * The page's own configuration is applied last and so wins over the maxWaitTime passed in.
 * Undefined values are filtered out because Object.assign would copy them over the defaults.
 */
export function configure(maxWaitTime?: number) {
  if (Number.isFinite(maxWaitTime)) Object.assign(config, { maxWaitTime })
  const override = Object.entries(
    recordOf(globalsOf(window).__AUTO_VOUCHER_ENTRY_JSON_CONFIG) ?? {},
  )
  Object.assign(config, Object.fromEntries(override.filter(([, value]) => value !== undefined)))
}

/**
 * Status texts are shown in the top window's document, so they outlast the frames that the batch
 * moves through.
 */
export const { status, hideLater } = createReporter(MARKER, {
  id: 'auto-voucher-entry-status',
  page: topWindow().document,
})

/**
 * For the console alone; what the user should see goes through status.
 */
export function log(text: string) {
  console.log(`${MARKER} ${text}`)
}

/** 直接支付外部数据: whatever is saved here waits to be paid, as often as it was saved. */

import assert from 'node:assert/strict'
import { defineArea } from '../area.ts'
import { assertFields } from '../checks.ts'
import { paymentListPage } from '../payment-list-page.ts'

const menuid = '1a4a2a50831b467088f25dbbf13d5453'
const PAGE = '/pay-voucher-web/record/templateslist.html'
/**
 * Serves both the address in the menu and the query that the page's route expects, which keeps the
 * two alike.
 */
const PAGE_QUERY = { menuid, viewCode: 'zfm621198001', myMenuId: '2020120616061' }
export const PAYMENT_LIST = `${PAGE}?${new URLSearchParams(PAGE_QUERY)}`
/**
 * At least one digit must follow the name: pushInsurance17 passes, pushInsurance does not.
 */
const progress_key = /^push(Insurance|Reimbursement)\d+$/
/**
 * FILLED asks for at least one character, while TEXT accepts a text of any length, even none.
 */
const [FILLED, TEXT] = [/./, /^/]

export const payments = defineArea({
  menus: [
    {
      text: '直接支付外部数据',
      under: ['预算执行', '集中支付', '支付管理'],
      address: PAYMENT_LIST,
    },
  ],
  // Rows are only added, at the end. The payment entry area counts how many it has taken over, so
  // removing or reordering them would upset it.
  invent: () => ({ rows: [] as Record<string, string>[] }),
  routes: [
    {
      path: PAGE,
      query: { ...PAGE_QUERY, _: () => true },
      answer: paymentListPage,
    },
    {
      path: '/pay-voucher-server/grp/fes/pay/raw/savePayRawData',
      query: { menuid, progress_key },
      body: { type: 'json', fields: { data: /^\[/ } },
      answer({ body, school }, { rows }) {
        // The data field is JSON text inside the JSON body and has to be parsed a second time.
        const sent: Record<string, string>[] = JSON.parse(body.data)
        assert.ok(sent.length, 'no rows')
        for (const row of sent)
          assertFields(row, {
            agency_code: school.unit.unitImportCode,
            agency_code_name: school.unit.unitFullName,
            dep_bgt_eco_code: /^\d+$/,
            dep_bgt_eco_code_name: FILLED,
            use_des: TEXT,
            pay_sum_amt: /^\d+(\.\d\d?)?$/,
            payee_acct_name: FILLED,
            payee_acct_bank_name: FILLED,
            payee_acct_no: FILLED,
            operate_user: TEXT,
            audit_user: TEXT,
            hold1: TEXT,
            is_gov_pur_pay: /^[12]$/,
          })
        // Reached only when each row has passed its checks, so one bad row keeps the whole push
        // out. Nothing looks for duplicates: a push sent twice is stored twice.
        rows.push(...sent)
        return { status_code: '200' }
      },
    },
    {
      path: '/pay-voucher-server/progress/check',
      query: { progress_key, menuid, _: /^\d+$/ },
      // Saving finishes within its own request, so progress is always reported as complete,
      // whatever key is asked about.
      answer: () => ({ progress_value: '100%', progress_text: '处理完成' }),
    },
  ],
})

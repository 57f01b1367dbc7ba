/** The direct-payment bills that wait for a voucher, and their way into the ledger. */

import assert from 'node:assert/strict'
import { type Call, defineArea } from '../area.ts'
import { gridPage, linkButton, type Query } from '../datagrid.ts'
import { PAGE_HELPERS, type PageHelpers } from '../page-helpers.ts'
import { book, ledger, linesOfPayment, type Voucher } from './ledger.ts'

declare const helpers: PageHelpers

const menuid = 'a5c71d37157b4b2e9d68a701caf0e6e9'
export const BILLS_PAGE = `/gld-web/gl/html/transact/VoucherGenerated.html?menuid=${menuid}`

type Bill = ReturnType<typeof inventBills>[number]
type Draft = Pick<Voucher, 'summary' | 'accessory_num' | 'details'> & { bill_ids: string[] }

export function inventBills() {
  const bills: [payee: string, amount: number, gov: string, code: string, name: string][] = [
    ['澄阜文具店', 300.1, '50502', '30201', '办公费'],
    ['澄阜安宁保安服务公司', 4200, '50502', '30299', '其他商品和服务支出'],
    ['澄阜纸业商行', 199.9, '50502', '30201', '办公费'],
    ['澄阜印刷厂', 120, '50502', '30202', '印刷费'],
    ['澄阜印刷厂', -120, '50502', '30202', '印刷费'],
    ['代发工资户', 9000, '50501', '30101', '基本工资'],
  ]
  // Ids follow the order of the list, from D-1. The account number takes the index of the payee's
  // first bill, so D-4 and D-5, the payment of 120 and its refund, share 6200003.
  return bills.map(([payee, amount, gov, code, name], index) => ({
    bill_id: `D-${index + 1}`,
    bill_type_name: amount < 0 ? '支付退款' : '直接支付',
    payee_acct_name: payee,
    payee_acct_no: `620000${bills.findIndex(([other]) => other === payee)}`,
    pro_name: '公用经费',
    pay_amt: amount,
    gov_exp_eco_code: gov,
    exp_eco_code: code,
    exp_eco_name: name,
  }))
}

/**
 * A bill passes through the routes in order: it is listed, made into a draft, audited, then saved
 * and taken off `bills`. Audit and save are tied by the JSON text of the body in `audited`.
 */
export const waitingBills = defineArea({
  menus: [{ text: '凭证生成', address: BILLS_PAGE }],
  invent: () => ({
    bills: inventBills(),
    /** What the audit has to say of a voucher with this summary. */
    objections: {} as Record<string, unknown[]>,
    /** As JSON. Only these can be saved. */
    audited: new Set<string>(),
    /** What brings the page new rows, after it has filled its list for the first time. */
    isRenewedBy: 'reload' as 'reload' | 'query' | 'nothing',
  }),
  routes: [
    {
      path: '/gld-web/gl/html/transact/VoucherGenerated.html',
      query: { menuid },
      answer: (_call, { isRenewedBy }) => gridPage('凭证生成', PAGE, showBills, isRenewedBy),
    },
    {
      path: '/samples/waiting-bills',
      body: { type: 'json' },
      answer: (_call, { bills }) => bills,
    },
    {
      path: '/gld-account-server/generate/getGenerateVoucherList',
      query: { billTypeID: '3', menuid },
      body: { type: 'json' },
      answer(call, { bills }) {
        const sent = call.body as Bill[]
        const bill_ids = sent.map(({ bill_id }) => bill_id)
        const cents = centsOfWaiting(bill_ids, bills)
        // The codes of the first bill stand for the whole draft, while the amount is the sum: D-1
        // and D-3 give 30010 + 19990 = 50000 cents, so 500.
        const { exp_eco_code, exp_eco_name } = sent[0]
        const exp_func_code = call.school.unit.functionCode
        // Numbered after the reversal, so that `detail_id` follows the order in which the lines
        // are sent, as `draftsIn` demands later.
        const details = linesOfPayment(cents / 100, '500102', {
          exp_eco_code,
          exp_eco_name,
          exp_func_code,
        })
          .reverse()
          .map((line, index) => ({ ...line, detail_id: index + 1 }))
        const draft: Draft = { bill_ids, summary: '直接支付', accessory_num: 0, details }
        return { status_code: '0000', data: [draft] }
      },
    },
    {
      path: '/gld-account-server/voucherRuleAudit/middleAuditVoucher',
      query: { menuid },
      body: { type: 'json' },
      answer(call, { objections, audited }) {
        const data = draftsIn(call).flatMap(({ summary }) => objections[summary] ?? [])
        if (!data.length) audited.add(JSON.stringify(call.body))
        return { status_code: '200', data }
      },
    },
    {
      path: '/gld-account-server/generate/insertVoucherDTOList',
      query: { billTypeID: '3', menuid },
      body: { type: 'json' },
      answer(call, state) {
        // `delete` tests and spends the audit at once. The body must have the same JSON text as
        // the audited one, down to the order of keys, and a second save needs a new audit.
        assert.ok(state.audited.delete(JSON.stringify(call.body)), 'not audited, or saved already')
        const period = new Date().getMonth() + 1
        const data = draftsIn(call).map(({ bill_ids, ...draft }) => {
          // Called for its check alone: it fails if an earlier draft of this body has already
          // taken one of the bills.
          centsOfWaiting(bill_ids, state.bills)
          // Assigned on `state`, as a destructured `bills` would leave the old list in place for
          // the next request.
          state.bills = state.bills.filter(({ bill_id }) => !bill_ids.includes(bill_id))
          return book(call.of(ledger).vouchers, { ...draft, period })
        })
        return { status_code: '0000', data }
      },
    },
  ],
})

function centsOfWaiting(ids: string[], bills: Bill[]): number {
  const waiting = bills.filter(({ bill_id }) => ids.includes(bill_id))
  // An unknown id or one given twice makes the counts differ, as D-1 twice finds one bill, and an
  // empty list fails too.
  assert.ok(ids.length && waiting.length === ids.length, 'not every bill is waiting')
  return waiting.reduce((cents, bill) => cents + Math.round(bill.pay_amt * 100), 0)
}

/**
 * Looks only at the position, number and summary of each line and lets other fields pass. The
 * second line must have `tr_index` 1 and `detail_id` 2.
 */
function draftsIn({ body }: Call): Draft[] {
  for (const { summary, details } of body as Draft[])
    for (const [index, line] of details.entries())
      assert.partialDeepStrictEqual(line, { tr_index: index, detail_id: index + 1, summary })
  return body as Draft[]
}

const PAGE = `${PAGE_HELPERS}
  <div>${linkButton('查询', 'query')}${linkButton('生成', 'credGen')}${linkButton('全部')}</div>
  <table id="bills"></table>`

/** A test makes the list late by a promise in `window.isListReady`. */
function showBills(jQuery: Query, isRenewedBy: 'reload' | 'query' | 'nothing') {
  const titles = {
    bill_type_name: '单据类型',
    payee_acct_name: '收款人',
    pay_amt: '金额',
    gov_exp_eco_code: '政府经济分类',
    exp_eco_name: '部门经济分类',
  }
  const list = () => helpers.ask('/samples/waiting-bills')
  const hasOwnWay = isRenewedBy === 'reload'
  async function load() {
    await Reflect.get(window, 'isListReady')
    return list()
  }
  const grid = jQuery('#bills')
  grid.datagrid({
    frozenColumns: [{ field: 'ck' }],
    columns: Object.entries(titles).map(([field, title]) => ({ field, title })),
    load: hasOwnWay ? load : undefined,
  })
  // A grid without `load` ignores `reload`, so its rows are put in from outside.
  if (!hasOwnWay) grid.datagrid('loadData', list())
  helpers.element('query').onclick = () => {
    if (hasOwnWay) grid.datagrid('reload')
    if (isRenewedBy !== 'query') return
    // The list stands empty for half a second before the rows come, so a script has to wait for
    // the new rows and not just for the click.
    grid.datagrid('loadData', [])
    setTimeout(() => grid.datagrid('loadData', list()), 500)
  }
}

/** The general ledger: its vouchers, the page that shows them, and the notices of its payments. */

import assert from 'node:assert/strict'
import { DIGITS, defineArea } from '../area.ts'
import { gridPage, type Query } from '../datagrid.ts'

const menuid = '5d0c7f3e9a414b6c8e2f10a7b3c4d5e6'
export const VOUCHER_PAGE = `/gld-web/gl/html/voucher/VoucherInput.html?menuid=${menuid}`

/**
 * linesOfPayment looks names up here by account code, so a code used in a payment needs an entry
 * or its line has no name.
 */
export const SUBJECTS: Record<string, string> = {
  160102: '专用设备',
  4001: '财政拨款收入',
  400101: '一般公共预算财政拨款',
  5001: '业务活动费用',
  500101: '工资福利费用',
  500102: '商品和服务费用',
  6001: '财政拨款预算收入',
  7201: '事业支出',
  7201010101: '财政拨款支出',
  7201010201: '财政拨款支出',
}

/**
 * The period is the month as a number from 1 to 12, and no counts from 1 again in each period.
 * Only the id, which joins both, is unique across the year.
 */
export interface Voucher {
  id: string
  no: string
  period: number
  voucherTypeName: string
  summary: string
  accessory_num: number
  details: ReturnType<typeof linesOfPayment>
}

/**
 * is_confirm is the text '0' or '1', compared strictly with the state that the notice query sends.
 */
export interface Notice {
  pay_note_no: string
  pay_date: string
  pay_amt: number
  payee_acct_name: string
  use_des: string
  is_confirm: '0' | '1'
}

/** A payment from the budget, in the financial books and then in the budget books. */
export function linesOfPayment(amount: number, costSubject: string, budgetFields: object) {
  // A line carries its amount on one side and zero on the other.
  const line = (as_code: string, deb_money: number, cre_money: number) => ({
    as_code,
    as_name: SUBJECTS[as_code],
    deb_money,
    cre_money,
  })
  // Two balanced pairs: the first two lines are the financial books, the last two the budget
  // books. A payment of 800 debits the cost subject and credits 400101, then debits 7201010101 and
  // credits 6001. Only the budget expense line carries the extra budget fields.
  return [
    line(costSubject, amount, 0),
    line('400101', 0, amount),
    { ...line('7201010101', amount, 0), ...budgetFields },
    line('6001', 0, amount),
  ]
}

/** Gives the voucher its id and the next number of its month. */
export function book(vouchers: Voucher[], entry: Omit<Voucher, 'id' | 'no' | 'voucherTypeName'>) {
  // The number is the count of vouchers already in that period plus one, so it stays unique only
  // while vouchers are added and not removed. With two vouchers in period 1, the next is 3 and its
  // id V-1-3.
  const no = String(vouchers.filter(({ period }) => period === entry.period).length + 1)
  vouchers.push({ ...entry, id: `V-${entry.period}-${no}`, no, voucherTypeName: '记账' })
  // Returns the stored voucher itself, not a copy, so a change made by the caller shows in the
  // ledger.
  return vouchers[vouchers.length - 1]
}

export const ledger = defineArea<{ year: number; vouchers: Voucher[]; notices: Notice[] }>({
  menus: [{ text: '凭证录入', address: VOUCHER_PAGE }],
  // The order of the calls to pay decides both the numbers and the order in which the page leafs
  // through the vouchers.
  invent({ unit }) {
    const vouchers: Voucher[] = []
    function pay(period: number, summary: string, amount: number, subject: string, eco: string) {
      const budgetFields = { exp_func_code: unit.functionCode, exp_eco_code: eco }
      const details = linesOfPayment(amount, subject, budgetFields)
      book(vouchers, { period, summary, accessory_num: 2, details })
    }
    // Each month gets the allowance as number 1 and the office costs as number 2. Adding the month
    // makes the office amount differ: about 801.2 in January and 812.2 in December.
    for (let month = 1; month <= 12; month++) {
      pay(month, '发放班主任津贴', 3600.1, '500101', '30107')
      pay(month, '支付办公费', 800.2 + month, '500102', '30201')
    }
    // Booked after the loop, this is number 3 of January but the last of the 25 vouchers in the
    // array, so the page shows it after December.
    pay(1, '购置教学一体机', 10_000, '160102', '31002')
    return { year: new Date().getFullYear(), vouchers, notices: [] }
  },
  routes: [
    {
      path: '/gld-web/gl/html/voucher/VoucherInput.html',
      query: { menuid },
      // PAGE is a constant declared further down; it can be used here because it is read when a
      // request is answered, not while the area is defined.
      answer: (_call, { vouchers }) => gridPage('凭证录入', PAGE, leafThrough, vouchers),
    },
    {
      path: '/gld-account-server/gl/account/loadVoucherPageisQuery',
      query: { menuid },
      body: { type: 'form', fields: { period: DIGITS, isModelFlag: 'false' } },
      // Form fields arrive as text, hence the Number. The heads come without their details, which
      // getVoucherById supplies, and with the highest number first: January gives 3, 2, 1. The
      // reversal works on the new array from map and leaves the ledger's order alone.
      answer: ({ body }, { vouchers }) => ({
        status_code: '0000',
        data: vouchers
          .filter(({ period }) => period === Number(body.period))
          .map(({ details: _, ...head }) => head)
          .reverse(),
      }),
    },
    {
      path: '/gld-account-server/gl/account/getVoucherById',
      query: { menuid },
      body: { type: 'form', fields: { id: /./ } },
      answer({ body }, { vouchers }) {
        const data = vouchers.find(({ id }) => id === body.id)
        assert.ok(data, 'unknown voucher')
        return { status_code: '0000', data }
      },
    },
    {
      path: '/pay-voucher-server/gfmis/bgtex/payvoucher/vouchernote/loadPayVoucherNote',
      query: { menuid: 'de9660ff1c014ce99acc783482a128e3' },
      body: { type: 'json' },
      // The expected body is rebuilt from the state and page number that were sent, so those two
      // may vary while the rest must match exactly.
      answer({ body }, { notices }) {
        const [state, pageNumber] = [body.payQueries[0].qv, body.payPage.pageNumber]
        // Checked before the comparison, which would accept whatever state was sent, since it
        // copies it.
        assert.match(state, /^[01]$/)
        const direct = (qv: unknown) => ({ qk: 'pay_type_code', qv, qc: 1 })
        // The strict comparison tells '11' from 11. Unconfirmed notices must be asked for with
        // both the text and the number, confirmed ones with the text alone.
        assert.deepEqual(body, {
          sort: 'last_ver,pay_note_id',
          order: 'desc,desc',
          payQueries: [
            { qk: 'q_is_confirm', qv: state, qc: 1 },
            ...(state === '0' ? ['11', 11] : ['11']).map(direct),
          ],
          payPage: { pageNumber, pageSize: 200, isCount: true },
        })
        const found = notices.filter(({ is_confirm }) => is_confirm === state)
        // dataCount is the total over all pages, while rows holds one page. Pages count from zero:
        // of 450 matches, page 2 starts at 400 and holds 50, and page 3 is empty.
        return { dataCount: found.length, rows: found.slice(pageNumber * 200).slice(0, 200) }
      },
    },
  ],
})

/**
 * leafThrough finds the buttons by the second class of each and fills the elements head and lines,
 * so these names must stay in step with it.
 */
const PAGE = `
  <div id="toolbarLeft" class="toolbar-left viewBtn">
    <button class="pageBtn firstBtn" title="第一张">|&lt;</button>
    <button class="pageBtn preBtn" title="上一张">&lt;</button>
    <button class="pageBtn nextBtn" title="下一张">&gt;</button>
    <button class="pageBtn lastBtn" title="最后一张">&gt;|</button>
  </div>
  <p id="head"></p>
  <table id="lines"></table>`

function leafThrough(jQuery: Query, vouchers: Voucher[]) {
  // The index of the voucher on show. The buttons change it and load reads it.
  let position = 0
  const titles = { as_code: '科目', as_name: '名称', deb_money: '借方金额', cre_money: '贷方金额' }
  jQuery('#lines').datagrid({
    columns: Object.entries(titles).map(([field, title]) => ({ field, title })),
    // Writes the heading as well as returning the lines, so one reload moves both to the same
    // voucher.
    load() {
      const { period, no, accessory_num, summary, details } = vouchers[position]
      jQuery('#head')[0].textContent =
        `${period}月 凭证号 ${no} 附单据 ${accessory_num} 张 ${summary}`
      return details
    },
  })
  // Infinite steps reach either end through the same clamping as the single steps.
  const steps = { firstBtn: -Infinity, preBtn: -1, nextBtn: 1, lastBtn: Infinity }
  for (const [name, step] of Object.entries(steps))
    jQuery(`.${name}`)[0].onclick = () => {
      // Keeps the position between 0 and the last index. With 25 vouchers, the last button gives
      // min(Infinity, 24) = 24, and the previous button on the first voucher stays at 0.
      position = Math.max(0, Math.min(position + step, vouchers.length - 1))
      jQuery('#lines').datagrid('reload')
    }
}

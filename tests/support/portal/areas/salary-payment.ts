/** The page on which the salary items of a batch are matched with quotas and then paid. */

import assert from 'node:assert/strict'
import type { School } from '../../school.ts'
import { defineArea } from '../area.ts'
import { gridPage, linkButton, type Query } from '../datagrid.ts'
import { PAGE_HELPERS, type PageHelpers } from '../page-helpers.ts'
import { centsOf } from '../uploads.ts'
import { salaryImport } from './salary-import.ts'

/**
 * A declaration without a value: runPage uses it in the page, whose markup includes PAGE_HELPERS.
 */
declare const helpers: PageHelpers

export const SALARY_PAYMENT_PAGE = '/salary-pro-web/salaryGiveOut/salSalaryAuditSCZF.html'

/**
 * Amounts are whole cents. A match names its item and quota by their positions in these lists, so
 * the order must stay fixed.
 */
interface SalaryPayment {
  batch: string
  /** With what is still unmatched. */
  items: { name: string; type: string; cents: number }[]
  /**
   * What is left of each quota; a match lowers it together with its item.
   */
  quotas: { subject: string; project: string; cents: number }[]
  /** The pushed back pay and deductions, which go into the basic salary. */
  backpayCents: number
  isPaid: boolean
}

export const salaryPayment = defineArea<SalaryPayment>({
  menus: [{ text: '工资挂接指标', address: SALARY_PAYMENT_PAGE }],
  // Each quota starts with 2,000,000 yuan. Two of them share a subject and differ only in their
  // project.
  invent: (school) => ({
    batch: '[001]工资',
    items: salaryItemsOf(school),
    quotas: [
      ['30101 基本工资', '事业人员工资'],
      ['30107 绩效工资', '事业人员工资'],
      ['30302 退休费', '退休提租补贴'],
      ['30102 津贴补贴', '事业人员工资'],
      ['30102 津贴补贴', '事业人员提租补贴'],
      ['30305 生活补助', '遗属补助'],
    ].map(([subject, project]) => ({ subject, project, cents: 200_000_000 })),
    backpayCents: 0,
    isPaid: false,
  }),
  routes: [
    {
      path: SALARY_PAYMENT_PAGE,
      answer: (_call, { batch }) =>
        gridPage(
          '工资发放',
          `${PAGE_HELPERS}
          <p><span class="combo"><input type="text" value="${batch}"><input type="hidden" class="textbox-value" name="salbatch_id" value="1"></span></p>
          ${linkButton('额度匹配', 'details')}${linkButton('修改', 'edit')}${linkButton('保存', 'save')}${linkButton('生成支付', 'pay')}
          <table id="items"></table>可挂接指标<table id="quotas"></table>`,
          runPage,
        ),
    },
    {
      path: '/salary-payment/list',
      body: { type: 'json' },
      // Back pay uploaded meanwhile is taken in here, when the page reads its data, so a match
      // made before such a read does not yet count it.
      answer({ of }, state) {
        // The first five columns describe the person and the period; the amounts follow them.
        const pushedCents = centsOf(of(salaryImport).backpay.flatMap((row) => row.slice(5)))
        // Adds only what is new since the last read. If 10,000 cents were counted and 30,000 are
        // now pushed, 20,000 are added, and a second read adds nothing. Matches made in between
        // are kept.
        state.items[0].cents += pushedCents - state.backpayCents
        state.backpayCents = pushedCents
        return state
      },
    },
    {
      path: '/salary-payment/match',
      body: {
        type: 'json',
        fields: { item: Number.isInteger, quota: Number.isInteger, amount: /^\d+(\.\d\d?)?$/ },
      },
      answer({ body }, { items, quotas }) {
        // The amount is text in yuan with at most two decimals; rounding removes the
        // floating-point error, so 19.99 gives 1999.
        const cents = Math.round(body.amount * 100)
        const both = [items[body.item], quotas[body.quota]]
        // Both sides must cover the amount before either is lowered. A smaller amount is fine and
        // leaves the rest of the item for another quota.
        if (both.some((each) => each.cents < cents)) return { message: '挂接金额超出余额' }
        for (const each of both) each.cents -= cents
        return { message: '保存成功' }
      },
    },
    {
      path: '/salary-payment/pay',
      body: { type: 'json' },
      // An item with a single cent left stops the payment, so isPaid is set only once each item
      // stands at exactly zero.
      answer(_call, state) {
        assert.ok(
          state.items.every(({ cents }) => !cents),
          'items are unmatched',
        )
        state.isPaid = true
        return { message: '生成成功' }
      },
    },
  ],
})

/** The net pay of batch 001; what has no item of its own is basic salary. */
function salaryItemsOf({ rows }: School): SalaryPayment['items'] {
  // Adds the named columns over the given people and counts a missing column as zero.
  const sum = (people: typeof rows.在职工资, ...columns: string[]) =>
    centsOf(people.flatMap((row) => columns.map((column) => Number(row[column] ?? 0))))
  // Batch 002 is left out; people with another batch code, or none, are counted.
  const active = rows.在职工资.filter((row) => row.工资批次编码 !== '002')
  const housing = sum(active, '住房补贴')
  const allowance = sum(active, '教（工）龄补贴', '交通费')
  // Housing and allowances are taken out of the net pay, so the first three items add up to it
  // again: 5000 net with 300 housing and 200 allowance leaves 4500. Basic salary must stay first,
  // because pushed back pay is added to items[0].
  return [
    { name: '基本工资实发', type: '事业', cents: sum(active, '实发合计') - housing - allowance },
    { name: '津贴补贴实发', type: '事业', cents: allowance },
    { name: '住房补贴', type: '事业', cents: housing },
    { name: '住房补贴', type: '事业退休', cents: sum(rows.退休工资, '住房补贴') },
    {
      name: '退休费实发',
      type: '事业退休',
      cents: sum(rows.退休工资, '补发工资') + sum(rows.其他工资, '实发合计'),
    },
  ]
}

/**
 * The buttons and grids work through four shared variables. The order is: show the details, select
 * an item, allow editing, click an amount, save. Saving ends the edit, which sends the match and
 * resets the selection.
 */
function runPage(jQuery: Query) {
  const { ask, say, element } = helpers
  const [items, quotas] = [jQuery('#items'), jQuery('#quotas')]
  // Asks the server anew each time, so the amounts shown after a reload include earlier matches.
  const read = (): SalaryPayment => ask('/salary-payment/list')
  const yuan = (cents: number) => (cents / 100).toFixed(2)
  // Stays true once set, so later reloads keep showing the items.
  let hasDetails = false
  // Holds for one match only; the edit button must be pressed again for the next.
  let mayEdit = false
  let item: number | undefined
  let quota: number | undefined

  items.datagrid({
    columns: [
      { field: 'item_name', title: '工资项' },
      { field: 'saltype_name', title: '类别' },
      { field: 'unalready_matc_amonty', title: '未匹配金额' },
    ],
    singleSelect: true,
    load: () =>
      (hasDetails ? read().items : []).map(({ name, type, cents }) => ({
        item_name: name,
        saltype_name: type,
        unalready_matc_amonty: yuan(cents),
      })),
    // The quotas stay empty until an item is chosen, so choosing one has to reload them.
    onSelect(index) {
      item = index
      quotas.datagrid('reload')
    },
  })
  quotas.datagrid({
    columns: [
      { field: 'dep_bgt_eco_id', title: '部门经济分类' },
      { field: 'pro_name', title: '项目' },
      { field: 'real_canuse_amount', title: '可用金额' },
      { field: 'pay_money', title: '挂接金额', editor: 'numberbox' },
    ],
    singleSelect: true,
    // Compared with undefined because the first item has index 0, which a plain truth test would
    // take for no choice.
    load: () =>
      (item === undefined ? [] : read().quotas).map(({ subject, project, cents }) => ({
        dep_bgt_eco_id: subject,
        pro_name: project,
        real_canuse_amount: yuan(cents),
      })),
    onClickCell(index, field) {
      // Editing starts only in the amount column and only after the edit button was pressed.
      if (!mayEdit || field !== 'pay_money') return
      quota = index
      quotas.datagrid('beginEdit', index)
    },
    onEndEdit(index, _row, typed) {
      // The request needs the chosen item, so it must go out before the selection is cleared
      // below.
      say(ask('/salary-payment/match', { item, quota: index, amount: typed.pay_money }).message)
      mayEdit = false
      // Cleared before the reload and whatever the answer was: the quota grid comes back empty,
      // and a refused match starts again from the selection of an item.
      item = quota = undefined
      for (const grid of [items, quotas]) grid.datagrid('reload')
    },
  })
  element('details').onclick = () => {
    hasDetails = true
    items.datagrid('reload')
  }
  element('edit').onclick = () => {
    mayEdit = true
  }
  // Sends nothing itself: ending the edit calls onEndEdit, which makes the request. The quota is
  // read when the callback runs.
  element('save').onclick = () => say('要保存吗？', () => quotas.datagrid('endEdit', quota))
  // The outer message asks for confirmation; the inner one shows the server's answer.
  element('pay').onclick = () =>
    say('要生成支付吗？', () => say(ask('/salary-payment/pay').message))
}

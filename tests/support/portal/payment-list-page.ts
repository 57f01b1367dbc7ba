/** The list of imported direct payments, and the page on which they are matched with a quota. */

import { type GridRow, gridPage, linkButton, type Query } from './datagrid.ts'
import { PAGE_HELPERS, type PageHelpers } from './page-helpers.ts'

declare const helpers: PageHelpers

export function paymentListPage() {
  const buttons = linkButton('查询', 'query') + linkButton('生成', 'generate')
  return gridPage(
    '直接支付外部数据',
    `${PAGE_HELPERS}<div id="list">${buttons}<table id="grid"></table></div><div id="match"></div>`,
    runList,
    `${linkButton('返回', 'back')}${linkButton('保存', 'save')}<table id="quota-grid"></table><table id="import-grid"></table>
    <div class="combo-panel" id="choices" hidden><div class="combobox-item">不是政府采购</div></div>`,
  )
}

function runList(jQuery: Query, matchPage: string) {
  const { ask, say, element } = helpers
  const grid = jQuery('#grid')
  const subject = { field: 'dep_bgt_eco_code_name', title: '部门支出经济分类' }
  const read = (list: string, amountField: string): GridRow[] =>
    ask('/payment-entry/list')[list].map(
      (row: { id?: string; subject: string; cents: number }, place: number) => ({
        id: row.id ?? place,
        [subject.field]: row.subject,
        [amountField]: (row.cents / 100).toLocaleString('zh-CN', { minimumFractionDigits: 2 }),
      }),
    )

  function showList() {
    element('match').replaceChildren()
    element('list').hidden = false
    grid.datagrid('reload')
  }

  function showMatchPage() {
    const rows: GridRow[] = grid.datagrid('getSelections')
    let purchase = ''
    element('list').hidden = true
    element('match').innerHTML = matchPage
    jQuery('#quota-grid').datagrid({
      frozenColumns: [{ field: 'ck' }],
      columns: [subject, { field: 'pay_available_amt', title: '可用金额' }],
      singleSelect: true,
      load: () => read('quotas', 'pay_available_amt'),
    })
    jQuery('#import-grid').datagrid({
      columns: [
        { field: 'pay_rmn_amt', title: '金额' },
        { field: 'is_gov_pur_pay', title: '政府采购（双击选择）' },
      ],
      load: () => rows,
      onDblClickCell: (_index, field) =>
        element('choices').toggleAttribute('hidden', field !== 'is_gov_pur_pay'),
    })
    element('choices').onclick = () => {
      purchase = element('choices').textContent
      element('choices').hidden = true
    }
    element('back').onclick = showList
    element('save').onclick = () => {
      const [quota] = jQuery('#quota-grid').datagrid('getSelections')
      if (!quota || !purchase) return say('请选择指标和政府采购')
      say(
        ask('/payment-entry/save', { ids: rows.map(({ id }) => id), quota: quota.id, purchase })
          .message,
        showList,
      )
    }
  }

  grid.datagrid({
    frozenColumns: [{ field: 'ck' }],
    columns: [subject, { field: 'pay_rmn_amt', title: '金额' }],
    load: () => read('waiting', 'pay_rmn_amt'),
  })
  element('query').onclick = showList
  element('generate').onclick = showMatchPage
}

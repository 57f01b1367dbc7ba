/** 一般用款计划录入: the list of budget lines and its batch page. */

import { defineArea } from '../area.ts'
import { type GridRow, gridPage, linkButton, type Query } from '../datagrid.ts'
import { PAGE_HELPERS, type PageHelpers } from '../page-helpers.ts'

/**
 * A declaration without a value: the page functions use it, and both pages include PAGE_HELPERS in
 * their markup.
 */
declare const helpers: PageHelpers

export const PLAN_LIST = '/plan-web2/record/templateslist.html?menuid=12009'
/**
 * The batch page takes the first two as its frozen columns, so their order matters there too.
 */
const COLUMNS = [
  { field: 'dep_bgt_eco_code_name', title: '部门经济分类' },
  { field: 'pro_name', title: '项目' },
  { field: 'agency_code_name', title: '预算单位' },
  { field: 'cur_amt', title: '指标可用余额' },
]

interface Plans {
  /**
   * The id of a line equals its position in this array, and submitting relies on that when it
   * looks up lines[row.id].
   */
  lines: {
    id: number
    dep_bgt_eco_code_name: string
    pro_name: string
    agency_code_name: string
    cur_amt: number
  }[]
  /**
   * The amounts stay as the text that was typed and are turned into numbers only for the checks.
   */
  submitted: { id: number; plan_amt_dir: string; plan_amt_auth: string; use_des: string }[]
}

export const plans = defineArea<Plans>({
  menus: [{ text: '一般用款计划', address: PLAN_LIST }],
  // The third line shares its subject with the second and its project with the first, so only
  // subject and project together identify a line. The index given by map becomes the id.
  invent: ({ unit }) => ({
    lines: [
      ['30101 基本工资', '事业人员工资'],
      ['30102 津贴补贴', '事业人员提租补贴'],
      ['30102 津贴补贴', '事业人员工资'],
      ['30107 绩效工资', '事业人员工资'],
      ['30113 住房公积金', '事业人员工资'],
    ].map(([subject, project], id) => ({
      id,
      dep_bgt_eco_code_name: subject,
      pro_name: project,
      agency_code_name: `${unit.unitImportCode} ${unit.unitFullName}`,
      cur_amt: 10_000,
    })),
    submitted: [],
  }),
  routes: [
    {
      path: '/plan-web2/record/templateslist.html',
      query: { menuid: '12009' },
      answer: (_call, { lines }) =>
        gridPage(
          '用款计划',
          `${PAGE_HELPERS}<p>一般用款计划录入</p>${linkButton('批量录入', 'batch')}<table id="grid"></table>`,
          runList,
          { columns: COLUMNS, lines },
        ),
    },
    {
      path: '/plan-web2/record/batch.html',
      query: { ids: /^[\d,]*$/ },
      answer: ({ query }, { lines }) =>
        gridPage(
          '批量录入',
          `${PAGE_HELPERS}${linkButton('保存并送审', 'send')}<table id="batchInputGrid"></table>`,
          runBatch,
          {
            columns: COLUMNS,
            lines: lines.filter(({ id }) => query.ids.split(',').includes(String(id))),
          },
        ),
    },
    {
      path: '/plans/submit',
      body: { type: 'json', fields: { rows: Array.isArray } },
      answer({ body }, { lines, submitted }) {
        const rows: Plans['submitted'] = body.rows
        // Direct and authorised amounts draw on the same balance: 4000 and 6000 use up 10,000
        // exactly and pass, while one more is refused.
        const amountOf = (row: (typeof rows)[0]) =>
          Number(row.plan_amt_dir) + Number(row.plan_amt_auth)
        // The check covers the rows before the first balance is touched, so a refused submission
        // changes nothing.
        if (rows.some((row) => amountOf(row) > lines[row.id].cur_amt))
          return { message: '指标余额不足' }
        for (const row of rows) lines[row.id].cur_amt -= amountOf(row)
        submitted.push(...rows)
        return { message: '送审成功' }
      },
    },
  ],
})

type Values = { columns: typeof COLUMNS; lines: GridRow[] }

/**
 * The columns and lines come in as values passed through gridPage, not from the module.
 */
function runList(jQuery: Query, { columns, lines }: Values) {
  function inputInfoBatch() {
    const ids = jQuery('#grid')
      .datagrid('getSelections')
      .map(({ id }: GridRow) => id)
    // An array in a template is joined with commas, so ids 1 and 3 give "1,3", the form the batch
    // route expects. The relative address resolves to the same folder as the list page.
    location.assign(`batch.html?ids=${ids}`)
  }
  jQuery('#grid').datagrid({ frozenColumns: [{ field: 'ck' }], columns, load: () => lines })
  // Puts the function on the window as well, so it can be called by name from outside runList.
  Object.assign(window, { inputInfoBatch })
  helpers.element('batch').onclick = inputInfoBatch
}

function runBatch(jQuery: Query, { columns, lines }: Values) {
  const grid = jQuery('#batchInputGrid')
  // Keyed by the line's id, so editing a line again replaces its earlier entry instead of adding a
  // second.
  const entered = new Map<unknown, object>()
  grid.datagrid({
    frozenColumns: columns.slice(0, 2),
    columns: [
      { field: 'plan_amt_dir', title: '直接支付计划金额', editor: 'numberbox' },
      { field: 'plan_amt_auth', title: '授权支付计划金额', editor: 'numberbox' },
      { field: 'use_des', title: '摘要', editor: 'textbox' },
    ],
    load: () => lines,
    // A click opens the row for editing; its values reach the map only when the editing ends.
    onClickCell: (index) => grid.datagrid('beginEdit', index),
    // The typed values come without the line's id, which is added here because submitting needs
    // it.
    onEndEdit: (_index, { id }, typed) => entered.set(id, { id, ...typed }),
  })
  helpers.element('send').onclick = () => {
    for (const index of lines.keys()) grid.datagrid('endEdit', index)
    helpers.say(helpers.ask('/plans/submit', { rows: [...entered.values()] }).message)
  }
}

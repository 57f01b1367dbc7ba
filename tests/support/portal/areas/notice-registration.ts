/** The page on which payment notices are registered, with their vouchers as PDFs. */

import { PDFDocument } from '@cantoo/pdf-lib'
import { DIGITS, defineArea, page } from '../area.ts'
import { gridPage, linkButton, type Query } from '../datagrid.ts'
import { PAGE_HELPERS, type PageHelpers } from '../page-helpers.ts'

/**
 * A declaration without a value: runList uses this name in the page, whose markup includes
 * PAGE_HELPERS.
 */
declare const helpers: PageHelpers

const menuid = 'notice-registration'
/**
 * A second unit beside the school's own, so that filtering by unit has something to leave out.
 */
const OTHER_UNIT = { code: '990202', text: '990202 云岭镇第二中学' }
/**
 * The tab becomes the viewCode, for which the list route accepts only pending and registered.
 */
const listAddress = (tab: string) =>
  `/pay-voucher-web/record/templateslist.html?menuid=${menuid}&viewCode=${tab}`
export const NOTICE_PAGE = '/pay-voucher-web/record/tabs.html'

interface Notice {
  number: number
  agency: string
  isRegistered: boolean
}

export const noticeRegistration = defineArea<{ notices: Notice[] }>({
  menus: [{ text: '直接支付入账通知书', address: NOTICE_PAGE }],
  // Notices 1 to 3 belong to the school's unit and number 4 to the other one. None is registered
  // yet, so the registered tab starts empty.
  invent: ({ unit }) => ({
    notices: [1, 2, 3, 4].map((number) => ({
      number,
      agency: number < 4 ? unit.unitImportCode : OTHER_UNIT.code,
      isRegistered: false,
    })),
  }),
  routes: [
    {
      path: NOTICE_PAGE,
      // Both links target the frame named list, so changing tabs loads the list page afresh inside
      // it and leaves this page in place.
      answer: () =>
        page(
          '入账通知书',
          `<b>直接支付入账通知书</b>
          <nav style="display: flex; gap: 16px">
            <a href="${listAddress('pending')}" target="list"><span id="pending">待登记</span></a>
            <a href="${listAddress('registered')}" target="list"><span id="registered">已登记</span></a>
          </nav>
          <iframe name="list" src="${listAddress('pending')}" style="width: 100%; height: 80vh"></iframe>`,
        ),
    },
    {
      path: '/pay-voucher-web/record/templateslist.html',
      query: { menuid, viewCode: /^(pending|registered)$/ },
      // One page serves both tabs, with viewCode turned into the flag by which runList filters.
      // The size box starts on its first option, so only two notices show until 10000 is chosen.
      answer: ({ query, school: { unit } }) =>
        gridPage(
          '通知书列表',
          `${PAGE_HELPERS}
          <div class="panel layout-expand"><a class="layout-button-right" id="expand">单位 »</a></div><div id="tree"></div>
          <div id="north-btn">${linkButton('凭证', 'voucher')}${linkButton('登记', 'register')}</div>
          <table id="grid"></table>
          <select class="pagination-page-list" id="size"><option>2<option>10000</select>
          <div id="preview"></div><iframe src="/pdf-viewer" id="viewer" hidden></iframe>`,
          runList,
          {
            isRegistered: query.viewCode === 'registered',
            units: [
              { code: unit.unitImportCode, text: `${unit.unitImportCode} ${unit.unitFullName}` },
              OTHER_UNIT,
            ],
          },
        ),
    },
    {
      path: '/pay-voucher-server/gfmis/bgtex/payvoucher/element/loadAgencyTree',
      query: { ele_sort: 'Agency', menuid },
      isBarePost: true,
      // A root node for everything, with the school's unit and the other unit below it.
      answer: ({ school: { unit } }) => ({
        data: [
          {
            code: '0',
            text: '全部',
            children: [{ code: unit.unitImportCode, name: unit.unitFullName }, OTHER_UNIT],
          },
        ],
      }),
    },
    { path: '/notices/list', body: { type: 'json' }, answer: (_call, { notices }) => notices },
    {
      path: '/notices/register',
      body: { type: 'json', fields: { numbers: Array.isArray } },
      answer({ body }, { notices }) {
        // A notice once registered stays so, because ||= never turns true back into false. Numbers
        // that match no notice are ignored, and they must arrive as JSON numbers because includes
        // compares strictly.
        for (const notice of notices) notice.isRegistered ||= body.numbers.includes(notice.number)
        return { message: '登记成功' }
      },
    },
    {
      path: '/pdf-viewer',
      // Assigning without a keyword makes PDFViewerApplication a property of the frame's window,
      // where the list page looks it up. A const would not be found there.
      answer: () => page('预览', `<script>PDFViewerApplication = { url: '' }</script>`),
    },
    {
      path: '/notices/voucher.pdf',
      query: { number: DIGITS },
      // The number is not looked up among the notices: whichever one passes the query check gets a
      // one-page PDF bearing it, such as "voucher 3".
      async answer({ query }) {
        // The same bytes each time: no date in it.
        const pdf = await PDFDocument.create({ updateMetadata: false })
        pdf.addPage([400, 200]).drawText(`voucher ${query.number}`, { x: 40, y: 100 })
        return new Response(new Uint8Array(await pdf.save()), {
          headers: { 'content-type': 'application/pdf' },
        })
      },
    },
  ],
})

/**
 * The tab is fixed for the life of the page, while the unit and the size can change. Each change
 * is followed by a reload, in which load applies all three.
 */
function runList(
  jQuery: Query,
  { isRegistered, units }: { isRegistered: boolean; units: (typeof OTHER_UNIT)[] },
) {
  const { ask, say, element } = helpers
  const grid = jQuery('#grid')
  // Reads the selection at the moment of the call, so callers must use it before a reload changes
  // the rows.
  const selected = (): number[] =>
    grid.datagrid('getSelections').map(({ number }: Notice) => number)
  // The code of the unit last clicked in the tree. It outlasts reloads of the grid but not of the
  // page.
  let agency = ''

  grid.datagrid({
    frozenColumns: [{ field: 'ck' }],
    columns: [
      { field: 'number', title: '通知书号' },
      { field: 'agency', title: '预算单位' },
    ],
    // Fetches the whole list each time, so notices just registered move out of the pending tab.
    // The size is applied after the filters: with size 2 the pending tab shows 1 and 2, and once
    // these are registered, 3 and 4.
    load: () =>
      ask('/notices/list')
        .filter(
          (notice: Notice) =>
            notice.isRegistered === isRegistered && notice.agency.includes(agency),
        )
        .slice(0, Number((element('size') as HTMLSelectElement).value)),
  })
  element('size').onchange = () => grid.datagrid('reload')
  // The tree is built anew on each click, which clears its tick marks but leaves the chosen unit
  // in force.
  element('expand').onclick = () => {
    element('tree').innerHTML = units
      .map(
        ({ code, text }) =>
          `<div id="agencytree_easyui_tree_${code}"><span class="tree-checkbox">☐</span><span class="tree-title">${text}</span></div>`,
      )
      .join('')
    // The handlers can be attached only now that the markup above has created the nodes. A click
    // on the box or the title bubbles up to the node, but the mark goes on the element that was
    // actually clicked.
    for (const { code } of units)
      element(`agencytree_easyui_tree_${code}`).onclick = ({ target }) => {
        ;(target as Element).classList.add('tree-checkbox1')
        agency = code
        grid.datagrid('reload')
      }
  }
  element('voucher').onclick = () => {
    // Fixes the selection at the time of the click. Notices 1 and 3 become rows with index 1 and
    // 2, so the index is a position in the preview and not a notice number.
    const rows = selected().map((number, at) => ({ index: at + 1, number, type: 2205 }))
    element('preview').innerHTML =
      '<span class="top-btn" id="close">关闭</span><table id="vouchers"></table>'
    // Emptying the preview also removes this button and the vouchers table, so the next click on
    // the voucher button starts from new elements.
    element('close').onclick = () => {
      element('preview').replaceChildren()
      grid.datagrid('reload')
    }
    jQuery('#vouchers').datagrid({
      frozenColumns: [{ field: 'index', title: '序号' }],
      columns: [
        { field: 'number', title: '凭证编码' },
        { field: 'type', title: '凭证类型' },
      ],
      singleSelect: true,
      load: () => rows,
      // The grid's index counts from zero and picks from the same rows that load returned, unlike
      // the index column, which starts at 1.
      onClickCell(index) {
        // The viewer must stay the first frame of this page, as it is found by position.
        const viewer = Reflect.get(frames[0], 'PDFViewerApplication')
        viewer.url = `notices/voucher.pdf?number=${rows[index].number}`
      },
    })
  }
  // The numbers are read inside the callback and before the reload. The answer of ask is used at
  // once, without waiting for a promise.
  element('register').onclick = () =>
    say('确定登记吗？', () => {
      say(ask('/notices/register', { numbers: selected() }).message)
      grid.datagrid('reload')
    })
}

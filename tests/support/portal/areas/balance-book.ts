/** The subject balance table, worked out from the ledger's vouchers. */

import assert from 'node:assert/strict'
import { type Call, defineArea, page, type Route } from '../area.ts'
import { assertFields } from '../checks.ts'
import { ledger, SUBJECTS, type Voucher } from './ledger.ts'

/**
 * Shared by the routes of this area; `menuid` may be any 32 lowercase hex digits, as `openedMenus`
 * tells the menus apart.
 */
const query = { menuid: /^[0-9a-f]{32}$/, menu_parameter: '2' }
const noContrast = { contrastSetId: '', contrastModelSetId: '' }
/**
 * Offered by the book list and demanded back by the condition and both table requests.
 */
const cmbBook = 'B-101'
/**
 * Sent with the condition; `askedTable` expects it back flattened.
 */
const BOOK_TREE = [{ id: 'all', children: [{ id: 'financial' }, { id: 'budget' }] }]
const WARM_UP_PATHS = [
  '/gld-account-server/public/getSession',
  '/gld-account-server/public/getParaValue',
  '/gld-account-server/moduleSetting/getAgencyExpireTime',
  '/gld-account-server/accessControl/getSession',
  '/gld-account-server/public/isParallel',
  '/gld-data-server/BookData/getBookTypeIsPrinting',
  '/gld-account-server/public/getPeriodAllList',
  '/gld-account-server/gl/account/getParamListInfo',
  '/gld-data-server/BookData/getGroupElementList',
  '/gld-account-server/publicElement/getElementListForPage',
]
/**
 * Without `data` the key is undefined and drops out of the JSON, which leaves the status alone.
 */
const ok = (data?: unknown) => ({ status_code: '0000', data })

export const balanceBook = defineArea({
  /** The server knows a menu's books only once its page was asked for. */
  invent: () => ({ openedMenus: new Set<string>() }),
  routes: [
    {
      path: '/gld-web/gl/html/book/BookView.html',
      query,
      answer(call, { openedMenus }) {
        openedMenus.add(call.query.menuid)
        return page('账簿查询', '科目余额表')
      },
    },
    ...WARM_UP_PATHS.map((path) => warmUp(path)),
    warmUp('/gld-account-server/public/getParameter', {
      paramCode: 'ACC_BOOK_PERIOD',
      ...noContrast,
    }),
    {
      path: '/gld-data-server/BookData/getBookList',
      query,
      body: { type: 'json', fields: { menu_param: 2, flag: false } },
      answer(call, { openedMenus }) {
        // A menu whose page was not opened gets an empty list with a good status, not an error, so
        // a caller that skips the page finds no book.
        const books = [
          { id: 'B-100', code: '100', name: '总账' },
          { id: cmbBook, code: '101', name: '科目余额表' },
        ]
        return ok(openedMenus.has(call.query.menuid) ? books : [])
      },
    },
    {
      path: '/gld-data-server/BookView/getBookCondition',
      query,
      body: { type: 'json' },
      answer({ body, of }) {
        // The comparison below is strict and covers the whole body: a missing key, an extra one or
        // a number in place of a text refuses the request.
        const conditionObj = {
          ...monthFields(body.conditionObj.monthId),
          ...{ moneyType: '0', moneyUnit: '0', voucherType: '-1', voucherState: '-1' },
          ...{ summary: '', startDate: '', endDate: '', startBalance: '', endBalance: '' },
          ...{ subjecttype: 0, fmType: 0, show_adjust_period: false },
        }
        const rest = { cmbBook, conditionElement: {}, bookType: 2, ...noContrast }
        assert.deepEqual(body, { conditionObj, ...rest })
        // The year is the ledger's, and `askedTable` demands this year and session back in
        // `bookCondition`.
        const condition = { year: of(ledger).year, session: { acctSetId: 'S-1' } }
        return ok({ condition, bookTree: BOOK_TREE })
      },
    },
    {
      path: '/gld-data-server/BookView/loadPageCount',
      query,
      body: { type: 'json' },
      // Counts the total row too, at the 50 rows a page that `askedTable` insists on: 120 rows
      // make 3 pages.
      answer: (call) => ok(Math.ceil(askedTable(call).length / 50)),
    },
    {
      path: '/gld-data-server/BookView/loadNodeBookAllModel',
      query,
      body: { type: 'json' },
      answer: (call) => ok({ dataMapList: askedTable(call) }),
    },
  ],
})

/**
 * `parameters` adds to the shared query. `as const` keeps `'json'` a literal type; as a plain
 * string it would not fit `Route`.
 */
function warmUp(path: string, parameters = {}): Route<unknown> {
  const body = { type: 'json', isEmpty: true } as const
  return { path, query: { ...query, ...parameters }, body, answer: () => ok() }
}

/**
 * The month goes without a leading zero and as text: `3` passes, `03` and `13` fail. Start and end
 * are the same, so a request covers one month.
 */
function monthFields(month: string) {
  assert.match(month, /^([1-9]|1[0-2])$/)
  return { startMonth: month, endMonth: month, monthId: month }
}

/**
 * Checks the request in full, then builds the table anew from the ledger's present vouchers, so
 * both table routes refuse the same mistakes and count the same rows.
 */
function askedTable({ body, of }: Call) {
  const { year, vouchers } = of(ledger)
  const { bookCondition, checkNodeList, ...rest } = body
  const month = Number(bookCondition.monthId)
  // `Date.UTC` counts months from 0, and day 0 is the last day of the month before. For March
  // 2025, `day(2, 1)` is 2025-03-01 and `day(3, 0)` is 2025-03-31. UTC keeps `toJSON` from
  // shifting the day by the local time zone.
  const day = (...date: [number, number]) => new Date(Date.UTC(year, ...date)).toJSON().slice(0, 10)
  assertFields(rest, { cmbBook, pageSize: '50', ...noContrast })
  // The root with its children inside, then each child again: three entries in this order.
  assert.deepEqual(checkNodeList, [...BOOK_TREE, ...BOOK_TREE[0].children])
  assert.deepEqual(bookCondition, {
    ...monthFields(bookCondition.monthId),
    ...{ year, strYear: String(year), startDate: day(month - 1, 1), endDate: day(month, 0) },
    ...{ session: { acctSetId: 'S-1' }, setID: 'S-1', page: 1, pageRowNum: 35 },
    ...{ isSelectAll: true, month: true, isExport: false, isPrint: false },
  })
  // Sorting as text puts a parent code right before the longer codes that begin with it. The
  // closing total row has a name but no code or amounts.
  const rows = Object.keys(SUBJECTS).sort()
  return [...rows.map((code) => balanceRow(code, month, vouchers)), { name: '合计' }]
}

function balanceRow(code: string, month: number, vouchers: Voucher[]) {
  // Sums one side from the first period through `lastMonth`. The prefix match lets a parent
  // subject include its children. Each line is rounded to whole cents before adding, so no binary
  // fractions pile up.
  const centsUntil = (lastMonth: number, side: 'deb_money' | 'cre_money') =>
    vouchers
      .filter(({ period }) => period <= lastMonth)
      .flatMap(({ details }) => details.filter(({ as_code }) => as_code.startsWith(code)))
      .reduce((cents, line) => cents + Math.round(line[side] * 100), 0)
  const [debit, credit] = [centsUntil(month, 'deb_money'), centsUntil(month, 'cre_money')]
  // The month's own movement is the difference of two running sums. With 300 debited by February,
  // 100 more in March and 50 credited in March, the row starts at 300, moves 100 and 50, and ends
  // at 350 on the debit side.
  const [oldDebit, oldCredit] = [
    centsUntil(month - 1, 'deb_money'),
    centsUntil(month - 1, 'cre_money'),
  ]
  // Groups thousands and keeps two decimals: 123450 cents become `1,234.50`.
  const yuan = (cents: number) => (cents / 100).toLocaleString('en', { minimumFractionDigits: 2 })
  // Balances lose their sign here; only the end has a direction, and a balance of zero counts as
  // `借`.
  return {
    code,
    name: SUBJECTS[code],
    startMoneyStr: yuan(Math.abs(oldDebit - oldCredit)),
    debitMoneyStr: yuan(debit - oldDebit),
    creditMoneyStr: yuan(credit - oldCredit),
    sumDebitMoneyStr: yuan(debit),
    sumCreditMoneyStr: yuan(credit),
    endDirection: credit > debit ? '贷' : '借',
    endMoneyStr: yuan(Math.abs(debit - credit)),
  }
}

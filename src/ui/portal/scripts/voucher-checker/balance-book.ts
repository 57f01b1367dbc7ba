/** Asks for the subject balance table as the portal's own book page would. */

import { formatLocalDate } from '../../../../shared/dates.ts'
import { recordsIn } from '../../../../shared/json.ts'
import { membersOf } from '../../../../shared/portal/accounting/answers.ts'
import { normalizeBalanceRow } from '../../../../shared/portal/accounting/balance-checks.ts'
import type { PortalRow } from '../../../../shared/portal/fields.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { fieldOf } from '../common/answers.ts'
import { reachableDocuments } from '../common/frames.ts'
import { postJson, preheat } from '../common/requests.ts'
import { READ_LIMIT, read } from './reading.ts'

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
  '/gld-account-server/public/getParameter?paramCode=ACC_BOOK_PERIOD&contrastSetId=&contrastModelSetId=',
]
const NO_CONTRAST = { contrastSetId: '', contrastModelSetId: '' }

export interface BalanceBook {
  /**
   * May be replaced during a run, when an open page shows another menu id.
   */
  menuId: string
  /** Holds only for that menu id. */
  bookId?: unknown
}

/**
 * Settles the menu id and the book id first, because each later request carries them. The portal
 * then offers a condition and a book tree, which go back with the month filled in to load the
 * table. Rows without a code are dropped after normalizing.
 */
export async function fetchBalanceRowsForPeriod(month: number, book: BalanceBook) {
  const menuId = resolveBalanceMenuId() ?? book.menuId
  // The book is changed in place, so the caller's object carries the new menu id, and the book id
  // found for it, into the next month.
  if (menuId !== book.menuId) Object.assign(book, { menuId, bookId: undefined })
  // The warm-up and the book list are needed only while no id is known. A failed lookup leaves the
  // id unset, so the next month tries again.
  book.bookId ??= await fetchBalanceBookId(menuId)

  const offered = await ask('BookView/getBookCondition', menuId, conditionRequest(month, book))
  const query = {
    bookCondition: conditionOfMonth(membersOf(membersOf(offered).condition), month),
    cmbBook: book.bookId,
    pageSize: '50',
    ...NO_CONTRAST,
    checkNodeList: flatten(membersOf(offered).bookTree),
  }
  // Only the request matters here. Its answer is not used, and a failure does not stop the table
  // from being loaded.
  await ask('BookView/loadPageCount', menuId, query).catch(() => {})
  const table = await ask('BookView/loadNodeBookAllModel', menuId, query)
  const rows = recordsIn(membersOf(table).dataMapList)
  // An empty table counts as a failure, so a month without data cannot look like a month whose
  // balances were checked.
  if (!rows.length) throw new Error(`${month}月余额表没有返回数据`)
  return rows.map(normalizeBalanceRow).filter(({ code }) => code)
}

/** From the first open page that is the balance book or leads to it. */
function resolveBalanceMenuId(): string | undefined {
  for (const page of reachableDocuments()) {
    const links = [...page.querySelectorAll('iframe[src], frame[src], a[href], [data-url], [url]')]
    const addresses = [
      page.URL,
      ...links.flatMap((link) =>
        ['src', 'href', 'data-url', 'url'].map((name) => link.getAttribute(name) ?? ''),
      ),
      ...(page.documentElement?.outerHTML.match(/BookView\.html\?[^\s"'<>]*/g) ?? []),
    ]
    // The page's own address is tried first, then its links in document order, then addresses that
    // stand only in its markup or inline scripts.
    const menuId = addresses.map(balanceMenuIdIn).find(Boolean)
    if (menuId) return menuId
  }
  return undefined
}

/**
 * Addresses taken from the markup still have their ampersands escaped, so these are restored
 * before parsing. BookView.html?menu_parameter=2&amp;menuid=7 gives 7, while another
 * menu_parameter gives nothing. An address without BookView.html is parsed as an empty query and
 * gives nothing either.
 */
function balanceMenuIdIn(address: string) {
  const [, search] = address.replaceAll('&amp;', '&').match(/BookView\.html\?([^#]*)/) ?? []
  const query = new URLSearchParams(search)
  return query.get('menu_parameter') === '2' ? query.get('menuid') : undefined
}

async function fetchBalanceBookId(menuId: string) {
  await warmupBalanceBookPage(menuId)
  const books = recordsIn(await ask('BookData/getBookList', menuId, { menu_param: 2, flag: false }))
  // Either sign is enough, and the first book in the portal's order that shows one is taken.
  const book = books.find(
    (row) => withoutBlanks(row.name).includes('科目余额表') || fieldOf(row, 'code') === '101',
  )
  if (!book?.id) throw new Error('未找到科目余额表账簿')
  return book.id
}

async function warmupBalanceBookPage(menuId: string) {
  const page = '/gld-web/gl/html/book/BookView.html'
  await preheat(`${page}?menu_parameter=2&menuid=${encodeURIComponent(menuId)}`)
  // The requests go out one at a time and in this order. A failed one is passed over, and each has
  // ten seconds instead of the usual sixty, so a slow service holds up the first table less.
  for (const path of WARM_UP_PATHS)
    await read(postJson(inMenu(path, menuId), undefined, { timeoutMs: 10_000 })).catch(() => {})
}

/**
 * Unwraps the data member, so callers see the content of an answer and not its envelope.
 */
async function ask(name: string, menuId: string, body: object) {
  const path = inMenu(`/gld-data-server/${name}`, menuId)
  return membersOf(await read(postJson(path, body, READ_LIMIT))).data
}

/**
 * A path that already has a query, like the getParameter one above, is continued with an
 * ampersand. A second question mark would become part of the last parameter's value.
 */
function inMenu(path: string, menuId: string) {
  const joint = path.includes('?') ? '&' : '?'
  return `${path}${joint}menuid=${encodeURIComponent(menuId)}&menu_parameter=2`
}

function conditionRequest(month: number, { bookId }: BalanceBook) {
  return {
    cmbBook: bookId,
    conditionObj: {
      moneyType: '0',
      moneyUnit: '0',
      voucherType: '-1',
      summary: '',
      subjecttype: 0,
      startDate: '',
      endDate: '',
      ...monthFields(month),
      voucherState: '-1',
      fmType: 0,
      startBalance: '',
      endBalance: '',
      show_adjust_period: false,
    },
    conditionElement: {},
    bookType: 2,
    ...NO_CONTRAST,
  }
}

function conditionOfMonth(condition: PortalRow, month: number) {
  // A missing year reads as 0 and an unreadable one as NaN. Both are falsy and give way to the
  // current year.
  const year = Number(fieldOf(condition, 'year', 'strYear')) || new Date().getFullYear()
  return {
    ...condition,
    ...monthFields(month),
    startDate: formatLocalDate(new Date(year, month - 1, 1)),
    endDate: formatLocalDate(new Date(year, month, 0)),
    page: 1,
    pageRowNum: condition.pageRowNum || 35,
    isSelectAll: true,
    month: true,
    strYear: String(year),
    isExport: false,
    isPrint: false,
    setID: condition.setID || (membersOf(condition.session).acctSetId ?? condition.setID),
  }
}

function monthFields(month: number) {
  return { startMonth: String(month), endMonth: String(month), monthId: String(month) }
}

/**
 * Takes a single root as well as a list of them. Each parent comes before its children and still
 * holds them in its own children field.
 */
function flatten(tree: unknown): PortalRow[] {
  return recordsIn([tree].flat()).flatMap((node) => [node, ...flatten(node.children)])
}

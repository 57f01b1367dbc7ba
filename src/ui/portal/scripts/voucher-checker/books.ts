/** Reads the portal's books, one request after the other. */

import { membersOf, rowsOfAnswer } from '../../../../shared/portal/accounting/answers.ts'
import {
  type DirectPaymentNotice,
  normalizePortalNotice,
} from '../../../../shared/portal/accounting/notices.ts'
import type { Books } from '../../../../shared/portal/accounting/run.ts'
import {
  normalizeVoucher,
  voucherIdOf,
  voucherRowsOfMonth,
} from '../../../../shared/portal/accounting/vouchers.ts'
import type { PortalRow } from '../../../../shared/portal/fields.ts'
import { fieldOf } from '../common/answers.ts'
import { MENU_IDS } from '../common/menus.ts'
import { postForm, postJson } from '../common/requests.ts'
import { type BalanceBook, fetchBalanceRowsForPeriod } from './balance-book.ts'
import { READ_LIMIT, read } from './reading.ts'

const NOTICES_PATH = '/pay-voucher-server/gfmis/bgtex/payvoucher/vouchernote/loadPayVoucherNote'
const NOTICES_A_PAGE = 200
/**
 * With 200 notices a page this ends the reading of one kind at 10,000 notices, even if the portal
 * never sends a short page.
 */
const MOST_NOTICE_PAGES = 50

/** Lives as long as the frame's page. */
export interface Memory {
  /** The latest first. */
  capturedLists: PortalRow[][]
  /**
   * Filled in by the balance requests, so the menu id and book id found for one month serve the
   * next month and the next run.
   */
  balanceBook: BalanceBook
}

export function portalBooks(memory: Memory): Books {
  return {
    // The awaits stand inside one array, so the registered notices are asked for only after the
    // last page of the unregistered ones.
    notices: async () => [...(await fetchNotices(false)), ...(await fetchNotices(true))],
    voucherRows: (month) =>
      fetchVoucherRowsForPeriod(month).catch((error) => {
        // If the request fails, the lists overheard in this frame stand in for it. They may come
        // from several months, so they are filtered by month. When nothing is left, the first
        // error is the one reported.
        const captured = voucherRowsOfMonth(memory.capturedLists.flat(), month)
        if (!captured.length) throw error
        return captured
      }),
    voucher: fetchVoucherById,
    balanceRows: (month) => fetchBalanceRowsForPeriod(month, memory.balanceBook),
  }
}

async function fetchVoucherRowsForPeriod(month: number) {
  const fields = { period: String(month), isModelFlag: 'false' }
  const answer = await askLedger('loadVoucherPageisQuery', fields, '本月凭证列表')
  return voucherRowsOfMonth(rowsOfAnswer(answer), month)
}

async function fetchVoucherById(row: PortalRow) {
  return normalizeVoucher(
    await askLedger('getVoucherById', { id: voucherIdOf(row) }, '凭证明细'),
    row,
  )
}

/**
 * Takes the menu id from this frame's own address, with moduleid as second choice. The error is
 * thrown before any promise exists, but both callers are async, so it reaches them as a rejection
 * and the fallback to captured lists still works.
 */
function askLedger(name: string, fields: Record<string, string>, wanted: string) {
  const query = new URLSearchParams(location.search)
  const menuid = query.get('menuid') || query.get('moduleid')
  if (!menuid) throw new Error(`当前页面缺少 menuid，无法读取${wanted}`)
  const path = `/gld-account-server/gl/account/${name}?menuid=${encodeURIComponent(menuid)}`
  return read(postForm(path, fields, READ_LIMIT))
}

async function fetchNotices(isRegistered: boolean) {
  const notices: DirectPaymentNotice[] = []
  const payQueries = [
    { qk: 'q_is_confirm', qv: isRegistered ? '1' : '0', qc: 1 },
    { qk: 'pay_type_code', qv: '11', qc: 1 },
    ...(isRegistered ? [] : [{ qk: 'pay_type_code', qv: 11, qc: 1 }]),
  ]
  for (let pageNumber = 0; pageNumber < MOST_NOTICE_PAGES; pageNumber++) {
    const payPage = { pageNumber, pageSize: NOTICES_A_PAGE, isCount: true }
    const body = { sort: 'last_ver,pay_note_id', order: 'desc,desc', payQueries, payPage }
    const answer = await read(
      postJson(`${NOTICES_PATH}?menuid=${MENU_IDS.paymentNotices}`, body, READ_LIMIT),
    )
    const rows = rowsOfAnswer(answer)
    // Only an empty page is examined for a refusal. A page with rows is taken as it is, whatever
    // its status says.
    if (!rows.length) throwIfRefused(membersOf(answer))
    notices.push(...rows.map((row) => normalizePortalNotice(row, isRegistered)))
    const { dataCount } = membersOf(answer)
    // With a dataCount of 450 the pages bring 200, 200 and 50 notices, and the third ends the
    // loop. Without a numeric count, the first page of fewer than 200 rows ends it.
    const hasAll = typeof dataCount === 'number' && notices.length >= dataCount
    if (hasAll || rows.length < NOTICES_A_PAGE) break
  }
  return notices
}

/** A refusal must not pass for a year without refunds. */
function throwIfRefused(answer: PortalRow) {
  const code = fieldOf(answer, 'status_code')
  // A status code decides alone when there is one, so 200 passes even beside a false success. The
  // success flag counts only without a code, and an answer with neither passes.
  if (code ? !['0000', '200'].includes(code) : answer.success === false)
    throw new Error(fieldOf(answer, 'reason', 'message', 'msg') || code)
}

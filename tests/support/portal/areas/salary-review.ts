/** 送审: the pending rows of each batch, which go away when they are sent. */

import assert from 'node:assert/strict'
import { isDeepStrictEqual } from 'node:util'
import { DIGITS, defineArea, type Fields, page, type Route } from '../area.ts'
import { centsOf } from '../uploads.ts'
import { AGENCY_ID, salary } from './salary.ts'
import { codedBatchesRoute, salaryImport } from './salary-import.ts'

const menuid = '785009768fb34244b79199b732902f7c'
const AUDIT = '/sal-salary-pro-server/salaryAuditController'

export const REVIEW_PAGE = `/salary-pro-web/grp/salaryNanJ/html/audit/salary/salSalaryExamineStep1.html?menuid=${menuid}`

interface ReviewRow {
  id: number
  batchId: string
  idCard: string
  /** Without the back pay that has been uploaded. */
  netPay: number
  isSent?: boolean
}

/**
 * Makes a check out of a value, because `fits` compares a plain value with `===`, and two separate
 * lists with the same contents are never `===`.
 */
const exactly = (expected: unknown) => (sent: unknown) => isDeepStrictEqual(sent, expected)

function post(
  path: string,
  fields: Fields,
  work?: Route<ReviewRow[]>['answer'],
): Route<ReviewRow[]> {
  return {
    path,
    query: { menuid },
    body: { type: 'json', fields },
    // Without `work` the route still checks its fields but answers with `data` undefined.
    answer: (call, rows) => ({ status_code: '1001', data: work?.(call, rows) }),
  }
}

export const salaryReview = defineArea<ReviewRow[]>({
  menus: [{ text: '送审', under: ['工资发放', '业务流程'], address: REVIEW_PAGE }],
  // Ids run from 1 through the three lists in this order. Batch code '002' becomes '2' and any
  // other code '1'. The rows are new objects, so marking one as sent leaves the school's own rows
  // alone.
  invent: ({ rows }) =>
    [...rows.在职工资, ...rows.退休工资, ...rows.其他工资].map((row, index) => ({
      id: index + 1,
      batchId: row.工资批次编码 === '002' ? '2' : '1',
      idCard: String(row.证件号码),
      netPay: Number(row.实发合计),
    })),
  routes: [
    {
      path: REVIEW_PAGE.split('?')[0],
      query: { menuid },
      answer: ({ of }) =>
        page(
          '送审',
          `<input value="${of(salary).month}月份"> <input type="checkbox" id="sendAuditCheck">
          <button id="sendAuditBtn">送审</button> <button>刷新</button>`,
        ),
    },
    {
      path: '/sal-query-pro-server/salaryQueryController/getAllAgencyHN',
      query: { ele_code: 'Agency', judge: '1', menuid },
      answer: ({ of }) => ({ status_code: '1001', data: of(salary).agencies }),
    },
    codedBatchesRoute(menuid),
    post(
      `${AUDIT}/loadAuditData`,
      {
        agency_id: exactly([AGENCY_ID]),
        bill_id: exactly([null]),
        flow_status: '001|004',
        salbatch_id: DIGITS,
        month: DIGITS,
        sal_bz_type: 1,
      },
      ({ body, of }, rows) => {
        const pending = rows.filter(
          ({ batchId, isSent }) => batchId === body.salbatch_id && !isSent,
        )
        const pageData = pending.map(({ id, batchId, idCard, netPay }) => {
          // Back pay counts for batch '1' only; for another batch this list is empty and `sfgz` is
          // the net pay alone.
          const backpay = of(salaryImport).backpay.filter(
            (row) => batchId === '1' && row[0] === idCard,
          )
          // Adds the cells from index 5 on to the net pay in cents, which avoids binary fractions:
          // 5000.1 with cells 100.2 and 50 gives 515030, sent as 5150.3.
          return { id, sfgz: centsOf([netPay, ...backpay.flatMap((row) => row.slice(5))]) / 100 }
        })
        // Another month than the salary area's gets an empty list, not an error.
        return { pageData: Number(body.month) === of(salary).month ? pageData : [] }
      },
    ),
    post('/sal-salary-pro-server/salaryController/reCalculateSalaryNew', {
      agency_id: AGENCY_ID,
      salbatch_id: DIGITS,
      sal_bz_types: exactly(['1']),
    }),
    post(`${AUDIT}/checksendBatchSalaryHeN`, { id: Array.isArray }),
    post('/sal-config-pro-server/SalaryMonController/loadSalAuditor', {
      agency_id: exactly([AGENCY_ID]),
      bill_id: Array.isArray,
    }),
    post(`${AUDIT}/sendBatchSalaryHeN`, { id: Array.isArray }, ({ body }, rows) => {
      const sent = rows.filter(({ id, isSent }) => body.id.includes(id) && !isSent)
      // Runs before a row is marked, so a refused call changes nothing. An id that is unknown,
      // sent already or given twice makes the counts differ: [3, 3] finds one row for two ids.
      assert.equal(sent.length, body.id.length, 'a row is not pending')
      for (const row of sent) row.isSent = true
    }),
  ],
})

/** The portal's interfaces for sending a salary batch to review. */

import { recordsIn } from '../../../../shared/json.ts'
import { sumMoney } from '../../../../shared/money.ts'
import { fieldOf, type PortalAnswer, recordOf } from '../common/answers.ts'
import { readAmount } from '../common/drawn-rows.ts'
import { jsonPost } from '../common/requests.ts'
import { CODED_BATCHES_PATH } from '../common/salary-module.ts'
import { sendFrom } from '../common/sending.ts'
import { sleep } from '../common/waiting.ts'

const AUDIT = '/sal-salary-pro-server/salaryAuditController'
const ACCEPTED_CODES = ['1000', '1001', '0000']

export interface ReviewBatch {
  id: unknown
  code: string
  name: string
}

/**
 * The text is checked before the HTTP status, so a failed request that brings a page is reported
 * with the first 300 characters of that page. An empty body with a successful status becomes {},
 * which askChecked then rejects for want of an accepted code.
 */
export async function ask(path: string, body?: object): Promise<PortalAnswer> {
  const post = body && jsonPost(body)
  const { status, isHttpSuccess, text, answer } = await sendFrom(window, path, post)
  if (text && !answer) throw new Error(`接口返回不是 JSON：${path}\n${text.slice(0, 300)}`)
  if (!isHttpSuccess) throw new Error(`接口请求失败：${status} ${path}`)
  return answer ?? {}
}

/** Answers the `data` of an accepted answer. */
export async function askChecked(label: string, path: string, body?: object): Promise<unknown> {
  const answer = await ask(path, body)
  // The code must be one of the three listed, so an answer without status_code is a failure even
  // if it carries data.
  if (ACCEPTED_CODES.includes(fieldOf(answer, 'status_code'))) return answer.data
  throw new Error(`${label}失败：${fieldOf(answer, 'reason', 'detail', 'message') || '未知错误'}`)
}

/** Ids go back to the portal as they came, numbers as numbers. */
export function reviewInterfaces(menuid: string, agency_id: string, month: number) {
  const post = (label: string, path: string, body: object) =>
    askChecked(label, `${path}?menuid=${encodeURIComponent(menuid)}`, body)

  return {
    async readBatches(): Promise<ReviewBatch[]> {
      return recordsIn(await post('读取工资批次', CODED_BATCHES_PATH, { agency_id })).map((row) => {
        // The code is cut to its first three digits so that the caller can look for exactly '001'
        // and '002': '002数币' becomes '002'. Text without three digits is kept whole. The id is the
        // first truthy value among five names, and a batch with none is refused before sending.
        const code = fieldOf(row, 'code', 'CODE', 'TEXT', 'name', 'salbatch_name')
        return {
          id: row.id || row.ID || row.salbatch_id || row.value || row.code_id,
          code: /\d{3}/.exec(code)?.[0] ?? code,
          name: fieldOf(row, 'TEXT', 'text', 'name', 'salbatch_name', 'code'),
        }
      })
    },

    async readPending(batch: ReviewBatch) {
      const data = await post('读取待送审工资', `${AUDIT}/loadAuditData`, {
        agency_id: [agency_id],
        bill_id: [null],
        flow_status: '001|004',
        salbatch_id: batch.id,
        month: String(month),
        sal_bz_type: 1,
      })
      // Rows without an id are left out of both results, so the total covers exactly the rows
      // whose ids would be sent.
      const rows = recordsIn(recordOf(data)?.pageData).filter((row) => fieldOf(row, 'id'))
      // An amount that cannot be read counts as 0, which lowers the total that preflightReview
      // compares.
      const amounts = rows.map((row) => readAmount(fieldOf(row, 'sfgz', '实发合计')) ?? 0)
      return { ids: rows.map(({ id }) => id), total: sumMoney(amounts) }
    },

    // The four calls depend on their order: recalculate, check, load the auditors, then send. Each
    // must be accepted or it throws, and the later ones, including the sending itself, are not
    // made. Recalculation names the batch, while the others work on the row ids.
    async send(batch: ReviewBatch, ids: unknown[]) {
      await post('送审前重算', '/sal-salary-pro-server/salaryController/reCalculateSalaryNew', {
        agency_id,
        salbatch_id: batch.id,
        sal_bz_types: ['1'],
      })
      await sleep(300)
      await post('送审前校验', `${AUDIT}/checksendBatchSalaryHeN`, { id: ids })
      await sleep(300)
      await post('读取送审人员', '/sal-config-pro-server/SalaryMonController/loadSalAuditor', {
        agency_id: [agency_id],
        bill_id: ids,
      })
      await post('送审', `${AUDIT}/sendBatchSalaryHeN`, { id: ids })
      // The caller reads the pending rows straight after this to see whether they have gone, so
      // the portal gets half a second first.
      await sleep(500)
    },
  }
}

/**
 * Derived from the function, so the type follows the returned methods without a second
 * declaration.
 */
export type ReviewInterfaces = ReturnType<typeof reviewInterfaces>

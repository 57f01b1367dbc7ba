/** The ledger's three steps from bills to saved vouchers. None is ever sent a second time. */

import { ADDING_PATHS } from '../../../../shared/portal/addresses.ts'
import { firstText, type PortalRow } from '../../../../shared/portal/fields.ts'
import { isPageAnswer } from '../common/answers.ts'
import { MENU_IDS } from '../common/menus.ts'
import { JSON_TYPE } from '../common/requests.ts'
import { isClearRefusal, type Reply, sendFrom, UnknownOutcomeError } from '../common/sending.ts'
import { withTimeout } from '../common/waiting.ts'

const BILL_TYPE_ID = 3
/**
 * Three minutes. Passing it says nothing about what the portal did with the request.
 */
const LONGEST_CALL_MS = 180_000
const MAY_BE_SAVED = '不能确认是否已保存，请先在一体化核对。'

/**
 * Each path ends in ? or &, so that menuid can be appended directly.
 */
const INTERFACES = {
  生成凭证: `/gld-account-server/generate/getGenerateVoucherList?billTypeID=${BILL_TYPE_ID}&`,
  凭证审核: '/gld-account-server/voucherRuleAudit/middleAuditVoucher?',
  保存凭证: `${ADDING_PATHS.generatedVouchers}?billTypeID=${BILL_TYPE_ID}&`,
}

type Action = keyof typeof INTERFACES

/** Answers the list in `data`. The bills of an unknown outcome may have been saved. */
export async function callLedger(
  page: Document,
  action: Action,
  body: readonly PortalRow[],
): Promise<unknown[]> {
  // A closed or reloaded page has no window to send from. This stops before the request leaves, so
  // the outcome is not in doubt.
  if (!page.defaultView) throw new Error('“凭证生成”页已关闭或刷新，其余单据没有处理。')
  const menuid = new URL(page.URL).searchParams.get('menuid') || MENU_IDS.voucherGeneration
  const path = `${INTERFACES[action]}menuid=${encodeURIComponent(menuid)}`
  const sending = sendFrom(page.defaultView, path, {
    method: 'POST',
    headers: { 'content-type': JSON_TYPE, accept: 'application/json, text/plain, */*' },
    body: JSON.stringify(body),
  })
  // Only saving adds vouchers, so only there does a lost reply mean that something may have been
  // stored.
  const addsUp = action === '保存凭证'
  // Covers a failed request as well as a timeout. The type of error tells the caller that the
  // outcome is unknown, and the advice differs because the other two steps may be tried again.
  const reply = await withTimeout(sending, LONGEST_CALL_MS, '超时').catch((cause) => {
    const advice = addsUp ? MAY_BE_SAVED : '请稍后重试。'
    throw new UnknownOutcomeError(`${action}没有收到一体化的回应，${advice}`, { cause })
  })
  // An HTTP error after a save leaves it open whether the vouchers were stored; a 502, for
  // instance, may come after they were. A status that is a clear refusal goes on to answerOf and
  // becomes an ordinary error.
  if (addsUp && !reply.isHttpSuccess && !isClearRefusal(reply.status))
    throw new UnknownOutcomeError(`${action}得到的回应是 HTTP ${reply.status}，${MAY_BE_SAVED}`)
  const answer = answerOf(reply, path)
  assertPortalOk(answer, action)
  return Array.isArray(answer.data) ? answer.data : []
}

/**
 * The order matters: HTTP errors first, then a web page in place of data, which hints at a lost
 * login, then text that is not JSON. An empty reply becomes an empty object and in the end an
 * empty list.
 */
function answerOf({ isHttpSuccess, status, text, answer }: Reply, path: string): PortalRow {
  if (!isHttpSuccess) throw new Error(`${path} HTTP ${status}: ${text.slice(0, 200)}`)
  if (isPageAnswer(text)) throw new Error('一体化返回了页面内容，不是 JSON。请确认登录未失效。')
  if (!answer && text.trim())
    throw new UnknownOutcomeError(`一体化返回值不是合法 JSON：${text.slice(0, 200)}`)
  return answer ?? {}
}

function assertPortalOk(answer: PortalRow, action: Action) {
  const code = firstText(answer, 'status_code')
  const message = firstText(answer, 'reason', 'message', 'msg')
  // Both codes mean success. Any other fails with the code and, if there is one, the reason: 0001
  // with 余额不足 reads 失败：0001，余额不足.
  if (code && code !== '0000' && code !== '200')
    throw new Error(`${action}失败：${code}${message && `，${message}`}`)
  // The success flag counts only when there is no code; without a message the start of the answer
  // itself is shown.
  if (!code && answer.success === false)
    throw new Error(`${action}失败：${message || JSON.stringify(answer).slice(0, 300)}`)
}

/*
 * Uploads one file by trying a list of form field names until an answer settles the matter. Each
 * answer is sorted into success, refusal or neither: success is returned, a refusal throws with
 * the portal's reason, and an unsettled one may lead to the next name. For a file whose amounts
 * add up on the portal, going on also needs a clearly refusing HTTP status, or the upload ends
 * with an UnknownOutcomeError. When no name works, the final error lists the reasons gathered on
 * the way.
 */
import { messageOf } from '../../../../shared/text.ts'
import { fieldOf, isAccepted, isPageAnswer, type PortalAnswer } from '../common/answers.ts'
import {
  isClearRefusal,
  multipartPost,
  type Reply,
  sendFrom,
  UnknownOutcomeError,
} from '../common/sending.ts'
import type { Reporter } from '../common/status.ts'
import { isInDoubt } from '../common/telling.ts'

/** The portal's versions take the file under different names. */
const FIELD_NAMES = ['ImportFile', 'file', 'fbk', 'importFile', 'uploadFile', 'excelFile']
const ACCEPTED_CODES = ['1000', '1001', '0000', '200']
const HEADERS = {
  accept: 'application/json, text/javascript, */*; q=0.01',
  'x-requested-with': 'XMLHttpRequest',
}

/** A file that adds up is tried under another name only after a clear refusal. */
export async function uploadWithFallback(
  path: string,
  file: File,
  addsUp: boolean,
  { status }: Reporter,
) {
  const failures: string[] = []
  for (const name of FIELD_NAMES) {
    status(`尝试上传字段：${name}\n接口：${path}`)
    // A broken request may still have reached the server, so it ends the whole upload for both
    // kinds of file instead of moving on to the next name.
    const reply = await sendFrom(window, path, await multipartPost([[name, file]], HEADERS)).catch(
      (error) =>
        Promise.reject(
          new UnknownOutcomeError(`上传请求中断，服务端是否已收到无法确认：${messageOf(error)}`),
        ),
    )
    // The answer to a failed HTTP status is set aside here, so it cannot count as a verdict; its
    // status and text are reported by reasonOfMishap instead.
    const answer = reply.isHttpSuccess ? reply.answer : undefined
    const verdict = answer && verdictOn(answer)
    if (answer && verdict === 'success') return answer
    if (answer && (verdict === 'refusal' || (!addsUp && tellsWhy(answer))))
      throw new Error(reasonOfAnswer(answer))

    const reason = answer ? reasonOfAnswer(answer) : reasonOfMishap(name, reply)
    if (addsUp && !isClearRefusal(reply.status))
      throw new UnknownOutcomeError(
        `补发上传结果不明（${reason}），为防止重复累加已停止，请到一体化核实`,
      )
    failures.push(`${name} => ${reason}`)
  }
  throw new Error(['所有上传字段均失败：', ...failures].join('\n'))
}

/** Nothing when in doubt: also an answer without a code refuses nothing for certain. */
function verdictOn(answer: PortalAnswer) {
  // A success can be taken back too: isInDoubt is asked about either verdict, and undefined then
  // leaves the decision to the caller.
  const verdict = isAccepted(answer, ACCEPTED_CODES) ? 'success' : 'refusal'
  const isCertain = verdict === 'success' || fieldOf(answer, 'status_code')
  return isCertain && !isInDoubt(verdict, answer) ? verdict : undefined
}

function tellsWhy(answer: PortalAnswer): boolean {
  return Boolean(firstTextOf(answer, 'status_code', 'reason', 'message', 'data'))
}

/** The portal puts texts and whole records into the same fields. */
export function firstTextOf(answer: PortalAnswer, ...names: string[]): string {
  // Null, missing and blank fields are passed over, but other values count, even empty records.
  // With reason '' and data {}, the result is '{}', which tellsWhy takes as an explanation.
  const value = names.map((name) => answer[name] ?? '').find((value) => value !== '') ?? ''
  return typeof value === 'string' ? value : JSON.stringify(value)
}

function reasonOfAnswer(answer: PortalAnswer): string {
  // Falls back to the whole answer as JSON, so the error has something to show even when the four
  // fields are blank.
  return firstTextOf(answer, 'reason', 'message', 'detail', 'data') || JSON.stringify(answer)
}

function reasonOfMishap(name: string, { status, isHttpSuccess, text }: Reply): string {
  // This wording is used only when the HTTP status was a success; otherwise the status itself is
  // the reason. Blank reply text drops out of the joined line, and longer text is cut at 500
  // characters.
  const unreadable = isPageAnswer(text)
    ? '上传接口返回了页面内容，不是导入结果。请确认一体化登录未失效，并停在工资导入页面。'
    : '上传接口没有返回可确认的导入结果'
  const reason = isHttpSuccess ? unreadable : `上传接口 HTTP ${status}`
  return [`字段 ${name}`, `HTTP ${status}`, reason, text.trim().slice(0, 500)]
    .filter(Boolean)
    .join('；')
}

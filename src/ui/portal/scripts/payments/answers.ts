import { fieldOf, isPageAnswer, type PortalAnswer } from '../common/answers.ts'
import {
  deniesSuccess,
  isClearRefusal,
  type Reply,
  UnknownOutcomeError,
} from '../common/sending.ts'

/** 未成功, 没有完成, 无法完成, 未保存成功 … */
const NEGATED_WORD = /[未不没无]\p{Script=Han}{0,4}?(成功|完成|已保存|已接收)/gu

/** Fails unless the portal has accepted the rows. */
export function assertRowsAccepted({ status, isHttpSuccess, text, answer }: Reply) {
  if (!isHttpSuccess)
    throw new (isClearRefusal(status) ? Error : UnknownOutcomeError)(
      `savePayRawData HTTP ${status}`,
    )
  if (!answer)
    throw new UnknownOutcomeError(
      isPageAnswer(text)
        ? 'savePayRawData 返回了页面内容，不是推送结果。请确认一体化登录未失效，并停在“直接支付外部数据”页面。'
        : 'savePayRawData 没有返回可识别的推送结果。',
    )

  const code = fieldOf(answer, 'status_code')
  const message = fieldOf(answer, 'reason', 'message', 'msg')
  if (code && code !== '200' && code !== '0000')
    throw new Error(`savePayRawData 返回 ${code}: ${message}`)
  const looksSuccessful =
    answer.success === true || answer.ok === true || affirms(message, /成功|完成|已保存|已接收/)
  if (deniesSuccess(answer) || !(code || looksSuccessful))
    throw new UnknownOutcomeError(
      `savePayRawData 未返回明确成功结果，不能确认数据已保存：${JSON.stringify(answer).slice(0, 500)}`,
    )
}

export function isWorkComplete(progress: PortalAnswer): boolean {
  return (
    ['100%', '100'].includes(fieldOf(progress, 'progress_value')) ||
    progress.success === true ||
    affirms(fieldOf(progress, 'progress_text', 'message'), /成功|完成/)
  )
}

function affirms(text: string, words: RegExp): boolean {
  return words.test(text.replace(NEGATED_WORD, ''))
}

/*
 * Judges what the portal answers about payment rows: first the reply to sending them, then the
 * progress of the work on them. A plain `Error` stands for a refusal, `UnknownOutcomeError` for
 * rows that the portal may hold, so the two must not be swapped.
 */
import { fieldOf, isPageAnswer, type PortalAnswer } from '../common/answers.ts'
import { isClearRefusal, type Reply, UnknownOutcomeError } from '../common/sending.ts'
import { affirms, isInDoubt, speakAgainst } from '../common/telling.ts'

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
  // Words can outweigh a refusing code: with 成功 3 条 in the message, rows may have gone in and the
  // outcome is unknown.
  if (code && code !== '200' && code !== '0000')
    throw new (isInDoubt('refusal', answer) ? UnknownOutcomeError : Error)(
      `savePayRawData 返回 ${code}: ${message}`,
    )
  // Stands in for a missing code. 未成功 does not count, since `affirms` drops negated words first.
  const looksSuccessful =
    answer.success === true || answer.ok === true || affirms(message, /成功|完成|已保存|已接收/)
  if (isInDoubt('success', answer) || !(code || looksSuccessful))
    throw new UnknownOutcomeError(
      `savePayRawData 未返回明确成功结果，不能确认数据已保存：${JSON.stringify(answer).slice(0, 500)}`,
    )
}

/** Fails when the work has ended, but not well. */
export function isWorkComplete(progress: PortalAnswer): boolean {
  const words = ['progress_text', 'message'].map((name) => fieldOf(progress, name)).filter(Boolean)
  const percentage = fieldOf(progress, 'progress_value')
  const isAtEnd = ['100%', '100'].includes(percentage) || progress.success === true
  if (!isAtEnd && !affirms(words[0] ?? '', /成功|完成/)) return false
  if (speakAgainst('success', words.join('，'))) {
    // 成功 0 条 may also be said of the first row, at 5 %.
    if (!isAtEnd && percentage) return false
    // Reached at the end, or when no percentage shows that the work still goes on.
    throw new UnknownOutcomeError(`直接支付外部数据已处理，但不能确认全部成功：${words.join('，')}`)
  }
  // The flag may follow the last percent.
  return progress.success !== false
}

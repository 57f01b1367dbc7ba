/** What the portal's answer to a voucher upload says. */

import { withSingleBlanks } from '../../../../shared/text.ts'
import { fieldOf, isPageAnswer, type PortalAnswer } from '../common/answers.ts'
import { isClearRefusal, type Reply, shortened, UnknownOutcomeError } from '../common/sending.ts'
import { isInDoubt, readTelling, speakAgainst } from '../common/telling.ts'

/** Lines that the portal wants looked at have gone in all the same. */
const CHECK_HINTS = /校验失败条数\s*[:：]?\s*\d+/g

/** The portal has kept nothing, and may take the file with another template. */
export class TemplateRefusedError extends Error {}

/** Fails unless the whole file has gone in. */
export function readImportAnswer(reply: Reply, templateId: string) {
  const answer = acceptedAnswerOf(reply, templateId)
  const { counts, text, words } = readTelling(answer)
  const rawText = shortened(JSON.stringify(answer), 240)
  const isEmpty = (counts.get('共') ?? 1) <= 0
  if (!isEmpty && !isInDoubt('success', answer, words.replace(CHECK_HINTS, '')))
    return { answer, detailText: text, rawText }

  const keptNothing = isEmpty && !counts.get('成功') && !speakAgainst('refusal', words)
  throw new (keptNothing ? Error : UnknownOutcomeError)(
    `凭证导入未真正成功：${text || '一体化返回成功 0 条 / 存在失败行'}\n模板ID：${templateId}\n一体化返回：${rawText}`,
  )
}

function acceptedAnswerOf(
  { status, isHttpSuccess, text, answer }: Reply,
  templateId: string,
): PortalAnswer {
  const brief = shortened(withSingleBlanks(text), 260)
  if (!isHttpSuccess)
    throw new (isClearRefusal(status) ? Error : UnknownOutcomeError)(
      `gl_import_file_json HTTP ${status}`,
    )
  if (!answer)
    throw new UnknownOutcomeError(
      isPageAnswer(text)
        ? '凭证导入接口返回了页面内容，不是导入结果。请确认已停在“凭证录入”页面后重试。'
        : `凭证导入接口没有返回可识别的导入结果。一体化返回：${brief}`,
    )
  if (['', '200', '0000'].includes(fieldOf(answer, 'status_code'))) return answer

  const reason = fieldOf(answer, 'reason', 'message') || JSON.stringify(answer)
  const failure = `凭证导入失败：${reason}；模板ID=${templateId}；一体化返回：${brief}`
  if (isInDoubt('refusal', answer)) throw new UnknownOutcomeError(failure)
  throw new (reason.includes('模板') ? TemplateRefusedError : Error)(failure)
}

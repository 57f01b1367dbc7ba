/** What the portal's answer to a voucher upload says. */

import { withSingleBlanks } from '../../../../shared/text.ts'
import { fieldOf, isPageAnswer, type PortalAnswer, recordOf } from '../common/answers.ts'
import {
  deniesSuccess,
  isClearRefusal,
  type Reply,
  shortened,
  UnknownOutcomeError,
} from '../common/sending.ts'

/** Each count with its fields, then the words that lead it in a message; in the order they are told. */
const COUNTS = {
  共: [
    ['totalCount', 'total_count', 'total', 'count'],
    ['总数', '共'],
  ],
  成功: [
    ['successCount', 'success_count', 'succeedCount', 'succ_count', 'successNum', 'success'],
    ['成功数?', '新增数'],
  ],
  新增: [[], ['新增数']],
  失败: [
    ['failCount', 'fail_count', 'errorCount', 'error_count', 'failNum', 'fail'],
    ['导入失败数', '失败数', '(?:^|[,，;；\\s])失败(?:条数)?'],
  ],
  校验提示: [[], ['校验失败条数']],
} satisfies Record<string, [fields: string[], leads: string[]]>

/** The portal has kept nothing, and may take the file with another template. */
export class TemplateRefusedError extends Error {}

/** Fails unless the whole file has gone in. */
export function readImportAnswer(reply: Reply, templateId: string) {
  const answer = acceptedAnswerOf(reply, templateId)
  const detail = recordOf(answer.data) ?? recordOf(answer.result) ?? recordOf(answer.body) ?? answer
  const message =
    [answer, detail].map((row) => fieldOf(row, 'reason', 'message', 'msg')).find(Boolean) ?? ''
  const counts = new Map<string, number>()
  for (const [name, [fields, leads]] of Object.entries(COUNTS)) {
    const count = [
      ...fields.map((field) => fieldOf(detail, field)),
      ...leads.map((lead) => new RegExp(`${lead}\\s*[:：]?\\s*(\\d+)`).exec(message)?.[1]),
    ].find((text) => text && Number.isFinite(Number(text)))
    if (count) counts.set(name, Number(count))
  }

  const detailText = [...[...counts].map((count) => count.join(' ')), message]
    .filter(Boolean)
    .join('，')
  const rawText = shortened(JSON.stringify(answer), 240)
  const isEmpty = (counts.get('共') ?? 1) <= 0
  const isNoneTaken = counts.get('成功') === 0 && !counts.get('新增')
  if (!isEmpty && !isNoneTaken && !counts.get('失败') && !deniesSuccess(answer))
    return { answer, detailText, rawText }

  const keptNothing = isEmpty && !counts.get('成功') && !deniesSuccess(answer)
  throw new (keptNothing ? Error : UnknownOutcomeError)(
    `凭证导入未真正成功：${detailText || '一体化返回成功 0 条 / 存在失败行'}\n模板ID：${templateId}\n一体化返回：${rawText}`,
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
  throw new (reason.includes('模板') ? TemplateRefusedError : Error)(
    `凭证导入失败：${reason}；模板ID=${templateId}；一体化返回：${brief}`,
  )
}

/**
 * What an answer tells of the rows that were sent, beside its status code. The real portal's words
 * are not known, so they only ever put a verdict in doubt.
 */

import { distinct } from '../../../../shared/lists.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { fieldOf, type PortalAnswer, recordOf } from './answers.ts'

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

const TEXT_FIELDS = ['reason', 'message', 'msg', 'detail', 'data']

const TAKEN = '成功|新增|导入|保存|更新|写入|入库|接收|success'
const WRONG =
  '(?:[未没]有?能?|无法)(?:成功|导入|保存|入库|接收)|部分(?:导入|保存)?成功|失败|错误|异常|出错|有误|不足|fail(?:ed|ures?)?|errors?|exception'
/** Of an answer that tells of nothing that went in, whatever its code. */
const TURNED_AWAY = /不允许|不能为空|会话已失效/
/** Around a number: <font color='red'>0</font>, 【0】 */
const MARKS = /<\/?[a-z][^<>]*>|[【】]/gi
/** 失败个数：0, 异常人员 0 人, 成功数：3, 成功导入 4 人; but not 导入 2025 年 …, 导入金额 500 … */
const COUNT_BEHIND = new RegExp(
  `(?:(${WRONG})[^\\d,，;；。]{0,8}?|(?:成功)?(${TAKEN}|总数|共)[数据量条笔人行个张户记录码了为共:：（(]*)(\\d+)(?![\\d年月批])`,
  'gi',
)
/** 3 条成功, 1 笔导入失败 */
const COUNT_BEFORE = new RegExp(
  `(\\d+)[条笔人行个张户](?:记录|数据|导入|保存)*(${WRONG}|${TAKEN})`,
  'gi',
)
/** 没有错误, 如有异常请 …, 是否有误 */
const NOTHING_FOUND = new RegExp(
  `([无没未如若]|不存在|是否)[有发现出存在任何]{0,4}(${WRONG})`,
  'gi',
)
/** 失败原因：无, 错误信息：, "errorList":[] */
const NOTHING_LISTED = new RegExp(
  `(${WRONG})((原因|信息|明细|详情)[:：]?|[\\p{L}"]{0,8}[:：]?(无|\\[\\]|null|""))(?=[,，;；。}]|$)`,
  'giu',
)
/** 未成功, 没有完成, 无法完成, 未保存成功 … */
const NEGATED = /([未不没]|无(?!误))\p{Script=Han}{0,4}?(成功|完成|已保存|已接收)/gu
const WENT_IN = /成功|success|(导入|保存|处理|上传|接收)完成|已经?(导入|保存|处理|上传|接收|入库)/i
const TIMED_OUT = /超时|[无未]响应|time[ds]?-?out|connectionreset/i
/** Whoever is turned away at the door has left nothing. */
const LOGIN_ENDED = /(登录|会话)\p{Script=Han}{0,3}超时/gu

export interface Telling {
  counts: Map<keyof typeof COUNTS, number>
  /** For the user: the counts and the first message. */
  text: string
  /** All of it, to be judged. */
  words: string
}

export function readTelling(answer: PortalAnswer): Telling {
  const detail = recordOf(answer.data) ?? recordOf(answer.result) ?? recordOf(answer.body) ?? answer
  const [said = ''] = [answer, detail].flatMap(
    (row) => fieldOf(row, 'reason', 'message', 'msg') || [],
  )
  const message = withoutMarks(said)
  const counts: Telling['counts'] = new Map()
  for (const [name, [fields, leads]] of Object.entries(COUNTS)) {
    const count = [
      ...fields.map((field) => fieldOf(detail, field)),
      ...leads.map((lead) => new RegExp(`${lead}\\s*[:：]?\\s*(\\d+)`).exec(message)?.[1]),
    ].find((text) => text && Number.isFinite(Number(text)))
    if (count) counts.set(name as keyof typeof COUNTS, Number(count))
  }
  const told = [...counts].map((count) => count.join(' '))
  const texts = [answer, detail]
    .flatMap((row) => TEXT_FIELDS.map((field) => row[field]))
    .filter((value) => typeof value === 'string')
  return {
    counts,
    text: [...told, message].filter(Boolean).join('，'),
    words: distinct([...told, ...texts.map(withoutMarks)]).join('，'),
  }
}

/**
 * Whether the answer speaks against its own status code: against a success, that something went
 * wrong or nothing went in; against a refusal, that anything went in. A time-out does both.
 */
export function isInDoubt(
  verdict: 'success' | 'refusal',
  answer: PortalAnswer,
  words = readTelling(answer).words,
): boolean {
  const opposite = verdict === 'refusal'
  return [answer.success, answer.ok].includes(opposite) || speakAgainst(verdict, words)
}

export function speakAgainst(verdict: 'success' | 'refusal', words: string): boolean {
  const counted: { word: string; number: number }[] = []
  function count(word: string, number: string) {
    counted.push({ word, number: Number(number) })
    return '，'
  }
  const rest = withoutBlanks(withoutMarks(words).replaceAll('\n', '，'))
    .replace(NOTHING_FOUND, '')
    .replace(NOTHING_LISTED, '')
    .replace(COUNT_BEHIND, (_all, wrong, taken, number) => count(wrong ?? taken, number))
    .replace(COUNT_BEFORE, (_all, number, word) => count(word, number))
  const has = (kind: string) =>
    counted.some(({ word, number }) => number && new RegExp(`^(${kind})$`, 'i').test(word))

  if (TIMED_OUT.test(verdict === 'refusal' ? rest.replace(LOGIN_ENDED, '') : rest)) return true
  const isEmpty = counted.some(({ word, number }) => /总数|共/.test(word) && !number)
  if (verdict === 'refusal') return has(TAKEN) || (!isEmpty && affirms(rest, WENT_IN))
  if (TURNED_AWAY.test(rest) && !has(TAKEN) && !affirms(rest, WENT_IN)) return true
  const isNoneTaken = !has(TAKEN) && counted.some(({ word }) => /^(成功|导入|success)$/i.test(word))
  return isNoneTaken || has(WRONG) || new RegExp(WRONG, 'i').test(rest) || rest.search(NEGATED) >= 0
}

function withoutMarks(text: string): string {
  return text.replace(/<br *\/?>/gi, '\n').replace(MARKS, '')
}

export function affirms(text: string, words: RegExp): boolean {
  return words.test(text.replace(NEGATED, ''))
}

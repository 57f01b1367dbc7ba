/** The lists of a check rule as the clerk reads and types them. */

import { distinct } from '../../lists.ts'
import { withoutBlanks, withSingleBlanks } from '../../text.ts'
import type { BalanceField, RequiredSubject, TargetSubject } from './check-rules.ts'
import { listText, textList } from './lists.ts'

export interface TextForm<Value> {
  show(value: Value): string
  parse(text: string): Value
}

const FIELD_LABELS: Record<BalanceField, string> = {
  debit: '本期借方',
  credit: '本期贷方',
  sumDebit: '累计借方',
  sumCredit: '累计贷方',
}
const DIRECTION_LABELS = { debit: '借', credit: '贷', any: '任意' }
/**
 * Longer wordings come first because the leftmost alternative that matches wins; with the short
 * form first, 本期贷方发生 would leave 发生 behind in the name.
 */
const FIELD_WORDS = /本期[借贷]方发生|[借贷]方累计发生|(本期|累计)?[借贷]方|(sum)?(debit|credit)/gi
/**
 * The lookarounds demand a blank or the end of the line on both sides, so 借款 keeps its first
 * character.
 */
const DIRECTION_WORDS = /(?<!\S)(借|贷|任意|debit|credit|any)(?!\S)/gi

export const LIST_FORM: TextForm<string[]> = { show: listText, parse: textList }

export const FIELD_LIST_FORM: TextForm<BalanceField[]> = {
  show: (fields) => listText(fields.map((field) => FIELD_LABELS[field])),
  parse(text) {
    // A word that is not recognized becomes `debit` instead of being refused; the line below
    // covers a text without any items.
    const fields = distinct(textList(text).map(fieldMeantBy))
    return fields.length ? fields : ['debit']
  },
}

export const SUBJECT_LINES_FORM: TextForm<RequiredSubject[]> = {
  show: (subjects) => showLines(subjects, ({ direction }) => DIRECTION_LABELS[direction]),
  parse: (text) =>
    parseLines(text, DIRECTION_WORDS, (line) => ({ direction: directionMeantBy(line) })),
}

export const TARGET_LINES_FORM: TextForm<TargetSubject[]> = {
  show: (targets) => showLines(targets, ({ field }) => FIELD_LABELS[field]),
  parse: (text) => parseLines(text, FIELD_WORDS, (line) => ({ field: fieldMeantBy(line) })),
}

function showLines<Subject extends { code: string; name: string }>(
  subjects: Subject[],
  labelOf: (subject: Subject) => string,
) {
  // A subject may lack a name; squeezing the blanks then gives “72A 借” with a single one.
  return subjects
    .map((subject) => withSingleBlanks(`${subject.code} ${subject.name} ${labelOf(subject)}`))
    .join('\n')
}

/** The name is what remains of a line without its code and the `words`. */
function parseLines<Rest>(text: string, words: RegExp, readRest: (line: string) => Rest) {
  return text.split('\n').flatMap((line) => {
    // The first run of Latin letters or digits is taken as the code, so a direction typed in
    // English has to come after it.
    const [code] = line.match(/[0-9a-z]+/i) ?? []
    if (!code) return []
    // The code goes first, then the words: “4609 其他收入 贷方累计发生” leaves 其他收入. Both searches for
    // meaning get the untouched line instead.
    const name = withSingleBlanks(line.replace(code, '').replace(words, ' '))
    return { code: code.toUpperCase(), name, ...readRest(line) }
  })
}

function directionMeantBy(line: string): RequiredSubject['direction'] {
  // Compares whole words, as `DIRECTION_WORDS` does, so that a word read as the direction is also
  // the one removed from the name. Credit wins if both occur.
  const words = line.toLowerCase().split(/\s+/)
  if (words.includes('贷') || words.includes('credit')) return 'credit'
  return words.includes('借') || words.includes('debit') ? 'debit' : 'any'
}

function fieldMeantBy(text: string): BalanceField {
  const compact = withoutBlanks(text)
  // The cumulative forms must be tried first, since 累计贷方 and sumCredit also contain the plain
  // words tested last.
  if (/累计贷方|贷方累计|sumCredit/i.test(compact)) return 'sumCredit'
  if (/累计借方|借方累计|sumDebit/i.test(compact)) return 'sumDebit'
  return /贷方|credit/i.test(compact) ? 'credit' : 'debit'
}

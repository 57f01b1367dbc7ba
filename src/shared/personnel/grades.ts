/** Post and salary grades are typed in many ways: 专技10级, 专技十级, 专业技术十级. */

import { toTrimmedText, withoutBlanks } from '../text.ts'
import { plainForm } from './comparison.ts'

/**
 * The first sign that matches decides the kind, so the order matters for a text that bears two
 * signs.
 */
const POST_KINDS = [
  { kind: 'professional', sign: /专技|专业技术/, prefix: '专技' },
  { kind: 'technicalWorker', sign: /技工|技术工|工勤|普技/, prefix: '技术工' },
  { kind: 'management', sign: /管理|职员/, prefix: '管理' },
] as const

export interface PostGrade {
  kind: (typeof POST_KINDS)[number]['kind'] | 'unknown'
  level: number
}

const DIGIT_WORDS = [...'一二三四五六七八九']
/**
 * Level n stands at index n - 1, from 一 to 二十, and levelLabel relies on this order.
 */
const NUMERALS = [...DIGIT_WORDS, '十', ...DIGIT_WORDS.map((word) => `十${word}`), '二十']
/**
 * 十二 must be tried before 十 and 二, which it contains. toSorted copies, so NUMERALS keeps its
 * order.
 */
const LONGEST_NUMERALS_FIRST = NUMERALS.toSorted((a, b) => b.length - a.length)

function parsePostGrade(value: unknown): PostGrade | undefined {
  const text = withoutBlanks(value)
  const numeral = LONGEST_NUMERALS_FIRST.find((word) => text.includes(word))
  // Digits win over numerals, and a text with neither gives 0, which counts as no grade.
  const level = Number(/\d\d?/.exec(text)?.[0] ?? numeralValue(numeral))
  if (!level) return
  return { kind: POST_KINDS.find(({ sign }) => sign.test(text))?.kind ?? 'unknown', level }
}

/** A bare 8级 agrees with the eighth level of every kind. */
export function postGradesEquivalent(a: unknown, b: unknown): boolean {
  const [first, second] = [a, b].map(parsePostGrade)
  // Without a level on both sides, only the plain texts can agree.
  if (!first || !second) return plainForm(a) === plainForm(b)
  return (
    first.level === second.level &&
    (first.kind === second.kind || first.kind === 'unknown' || second.kind === 'unknown')
  )
}

export function formatPostGrade(value: unknown, fallback = ''): string {
  const grade = parsePostGrade(value)
  if (!grade) return toTrimmedText(value) || fallback
  const prefix = POST_KINDS.find(({ kind }) => kind === grade.kind)?.prefix ?? ''
  return prefix + levelLabel(grade.level)
}

function parseSalaryGrade(value: unknown): number | undefined {
  const digits = /\d+/.exec(toTrimmedText(value))?.[0]
  // A 0 becomes undefined, so that callers fall back on the text itself.
  return Number(digits ?? numeralValue(withoutBlanks(value))) || undefined
}

/**
 * Brings 25级 and 二十五 to the same key, 25; a text without a grade is compared in its plain form.
 */
function salaryGradeCompareKey(value: unknown): string {
  return String(parseSalaryGrade(value) ?? plainForm(value))
}

export function salaryGradesEquivalent(a: unknown, b: unknown): boolean {
  return salaryGradeCompareKey(a) === salaryGradeCompareKey(b)
}

export function formatSalaryGrade(value: unknown): string {
  return String(parseSalaryGrade(value) ?? toTrimmedText(value))
}

/** 12 is 十二级. */
export function levelLabel(level: number): string {
  // Beyond 二十 the digits stay: 25 gives 25级.
  return `${NUMERALS[level - 1] ?? level}级`
}

/** The first numeral of a text, up to 九十九; 0 when it has none. */
export function numeralValue(text = ''): number {
  const [numeral = ''] =
    /[一二三四五六七八九]?十[一二三四五六七八九]?|[一二三四五六七八九]/.exec(text) ?? []
  // 二十五 splits into 二 and 五 and gives 25; 十二 has an empty first part, whose 0 counts as one ten,
  // and gives 12; 五 has no second part and stays 5.
  const [tens, ones] = numeral.split('十').map((word) => DIGIT_WORDS.indexOf(word) + 1)
  return ones === undefined ? tens : (tens || 1) * 10 + ones
}

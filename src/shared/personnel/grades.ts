/** Post and salary grades are typed in many ways: 专技10级, 专技十级, 专业技术十级. */

import { toTrimmedText, withoutBlanks } from '../text.ts'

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
const NUMERALS = [...DIGIT_WORDS, '十', ...DIGIT_WORDS.map((word) => `十${word}`), '二十']
const LONGEST_NUMERALS_FIRST = NUMERALS.toSorted((a, b) => b.length - a.length)

export function parsePostGrade(value: unknown): PostGrade | undefined {
  const text = withoutBlanks(value)
  const level = levelIn(text, /\d\d?/)
  if (!level) return
  return { kind: POST_KINDS.find(({ sign }) => sign.test(text))?.kind ?? 'unknown', level }
}

export function postGradeCompareKey(value: unknown): string {
  const grade = parsePostGrade(value)
  if (!grade) return compact(value)
  return `${grade.kind === 'unknown' ? 'LEVEL' : grade.kind}:${grade.level}`
}

/** A bare 8级 agrees with the eighth level of every kind. */
export function postGradesEquivalent(a: unknown, b: unknown): boolean {
  const [first, second] = [a, b].map(parsePostGrade)
  if (!first || !second) return compact(a) === compact(b)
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

export function parseSalaryGrade(value: unknown): number | undefined {
  return levelIn(toTrimmedText(value), /\d+/) || undefined
}

export function salaryGradeCompareKey(value: unknown): string {
  return String(parseSalaryGrade(value) ?? compact(value))
}

export function salaryGradesEquivalent(a: unknown, b: unknown): boolean {
  return salaryGradeCompareKey(a) === salaryGradeCompareKey(b)
}

export function formatSalaryGrade(value: unknown): string {
  return String(parseSalaryGrade(value) ?? toTrimmedText(value))
}

/** 12 is 十二级. */
export function levelLabel(level: number): string {
  return `${NUMERALS[level - 1] ?? level}级`
}

/** 十二 is 12; 0 for any text but the numerals up to 二十. */
export function numeralValue(numeral: string): number {
  return NUMERALS.indexOf(numeral) + 1
}

function levelIn(text: string, digits: RegExp): number {
  const written = digits.exec(text)?.[0]
  if (written) return Number(written)
  const joined = withoutBlanks(text)
  return numeralValue(LONGEST_NUMERALS_FIRST.find((numeral) => joined.includes(numeral)) ?? '')
}

function compact(value: unknown): string {
  return withoutBlanks(value).toUpperCase()
}

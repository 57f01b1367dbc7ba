/*
 * Maps the many written forms of an education level to one name and a rank. Both exported
 * functions bring the text into the same form through formOf and look it up as a whole in a map
 * built once when the module loads.
 */
import { toTrimmedText } from '../text.ts'
import { plainForm } from './comparison.ts'

/**
 * Ranks may be shared: 硕士 and 研究生 both stand at 5, so equal ranks do not mean equal levels.
 */
const EDUCATION_LEVELS: readonly [level: string, rank: number, otherForms: string][] = [
  ['博士后', 7, ''],
  ['博士', 6, '博士研究生'],
  ['硕士', 5, '硕士研究生'],
  ['研究生', 5, '未获硕士学位的研究生 研究生班毕业'],
  [
    '大学本科',
    4,
    `双学士学位大学本科 学制为六年以上的大学本科 大学毕业 相当大学毕业 本科 本科毕业 大学本科毕业
    大本 国民教育大学本科 全日制大学本科 全日制本科`,
  ],
  ['大学肄业', 4, ''],
  [
    '大学专科',
    3,
    '大学专科和专科学校 专科毕业 相当专科毕业 专科 大专 大专毕业 全日制大专 全日制专科',
  ],
  ['专科肄业', 3, ''],
  [
    '中专',
    2,
    `中等专业学校和中等技术学校 中师 中师毕业 中专毕业 中技毕业 中技 相当中专或中技毕业
    中专或中技肄业 技工学校 技校毕业 技校肄业 技校`,
  ],
  ['高中', 1, '普通高中 高中毕业 普通高中毕业 职高毕业 职高 农业高中毕业 相当高中毕业 高中肄业'],
  ['初中', 1, '初中毕业 职业初中毕业 农业初中毕业 相当初中毕业 初中肄业'],
  ['小学', 1, '小学毕业 相当小学毕业 小学肄业'],
  ['文盲或半文盲', 0, '文盲 半文盲'],
  ['其他', 0, ''],
]

/**
 * Each level is also a form of itself; match yields null for an empty list, hence the fallback.
 */
const LEVELS_BY_FORM = new Map(
  EDUCATION_LEVELS.flatMap(([level, rank, otherForms]) =>
    [level, ...(otherForms.match(/\S+/g) ?? [])].map((form) => [form, { level, rank }] as const),
  ),
)

/** 本科毕业 and 全日制本科 are 大学本科; a form that nobody knows only loses its blanks. */
export function normalizeEducationLevel(value: unknown): string {
  const form = formOf(value)
  return LEVELS_BY_FORM.get(form)?.level ?? form
}

/** From 0, for none and unknown ones, to 7. */
export function educationLevelRank(value: unknown): number {
  return LEVELS_BY_FORM.get(formOf(value))?.rank ?? 0
}

function formOf(value: unknown): string {
  return plainForm(toTrimmedText(value).replace(/^最高/, ''))
}

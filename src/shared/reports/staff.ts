/** What the statistics read out of a row of 人事信息. */

import { normalizeIdCardKey } from '../identity.ts'
import { educationLevelRank } from '../personnel/education.ts'
import { numeralValue } from '../personnel/grades.ts'
import { toTrimmedText } from '../text.ts'

export type PersonnelRow = Record<string, unknown>

/**
 * The order sets the order of rows and columns in the reports, and `levels` is the highest level
 * number, counted from 1. `short` begins the column keys, so 专技 and 10 make 专技10.
 */
export const POST_CATEGORIES = [
  { name: '管理人员', short: '管理', levels: 10 },
  { name: '专业技术人员', short: '专技', levels: 13 },
  { name: '工勤技能人员', short: '工勤', levels: 5 },
] as const

export type PostCategory = (typeof POST_CATEGORIES)[number]['name'] | '其他'

/** A row with all that is derived from it, worked out once for every cell of a report. */
export interface StaffMember {
  row: PersonnelRow
  postCategory: PostCategory
  /**
   * Absent when neither grade nor title tells it; the person then counts in the category but in no
   * level row.
   */
  postLevel?: number
  seniorTitle: '正高' | '副高' | ''
  age?: number
  tenure?: number
  townshipYears?: number
}

/** 高级工 is a worker; 高级工程师, 高级工艺美术师 and 主管技师 bear titles. */
const WORKER_GRADE = /(普通|初级|中级|高级)工(?!程|艺)|(?<!主管|主任)技师/

/** The first that applies counts. */
const CATEGORY_RULES: readonly [field: string, sign: RegExp, category: PostCategory][] = [
  ['职级', /^管|管理岗位/, '管理人员'],
  ['职级', /^(专技|专业技术)|专业技术岗位/, '专业技术人员'],
  ['职级', /^(工勤|技术工)|工人|普通工|工勤技能/, '工勤技能人员'],
  ['职称', WORKER_GRADE, '工勤技能人员'],
  ['职称', /教师|中小学|正高|副高|高级|一级|二级|三级|中级|初级/, '专业技术人员'],
  ['岗位职务', /教师/, '专业技术人员'],
  ['岗位职务', /校长|书记|主任|负责人|会计|出纳/, '管理人员'],
]

/**
 * Tried from the top: 正高级教师 also contains 高级 and must meet 正高 first to get 4 instead of 7.
 */
const LEVELS_BY_TITLE: readonly [sign: RegExp, level: number][] = [
  [/正高/, 4],
  [/高级|副高/, 7],
  [/一级|中级/, 10],
  [/二级|初级/, 12],
  [/三级/, 13],
]

/** Fills what the rows leave empty from what else is known; the rows given stay as they are. */
export function describeStaff(
  rows: readonly PersonnelRow[],
  educationRows: readonly PersonnelRow[],
  year: number,
): StaffMember[] {
  // Makes a copy of each row, which lets the next step write into it. Spreading `false` or
  // `undefined` adds nothing, so a filled field is never replaced.
  const filled = rows.map((row) => ({
    ...row,
    ...(!textOf(row, '出生日期') && birthDateOf(row)),
    ...(!textOf(row, '工龄') && tenureOf(row, year)),
  }))
  fillHighestEducationFromDetail(filled, educationRows)
  // Derives from the filled rows, so an age can come from a birth date that was itself read from
  // the identity number.
  return filled.map((row) => ({
    row,
    ...classifyPostCategoryLevel(row),
    seniorTitle: classifySeniorTitle(row),
    age: yearsSince(textOf(row, '出生日期'), year),
    tenure: firstNumber(textOf(row, '工龄')),
    townshipYears: firstNumber(textOf(row, '乡镇工作年限')),
  }))
}

export function textOf(row: PersonnelRow, field: string): string {
  return toTrimmedText(row[field])
}

function classifyPostCategoryLevel(row: PersonnelRow) {
  // The grade is asked before the title and the title before the post: a person graded 管理8级 stays
  // in management even with a teacher's title. 汽车驾驶高级工 has to meet the worker rule before the one
  // for 高级.
  const postCategory =
    CATEGORY_RULES.find(([field, sign]) => sign.test(textOf(row, field)))?.[2] ?? '其他'
  return { postCategory, postLevel: postLevelOf(row, postCategory) }
}

function postLevelOf(row: PersonnelRow, category: PostCategory): number | undefined {
  const grade = textOf(row, '职级')
  // 十一 to 十三 need their own alternative; without it 十二级 would be read as 二级.
  const numeral = /(十[一二三]|[一二三四五六七八九十])级/.exec(grade)?.[1]
  if (numeral) return numeralValue(numeral)
  const digits = /(\d\d?)级/.exec(grade)?.[1]
  if (digits) return Number(digits)
  // Reached only if the grade names no level. 专业技术岗位 with the title 中学高级教师 gives 7; for the other
  // categories the level stays undefined.
  if (category === '专业技术人员')
    return LEVELS_BY_TITLE.find(([sign]) => sign.test(textOf(row, '职称')))?.[1]
}

function classifySeniorTitle(row: PersonnelRow): StaffMember['seniorTitle'] {
  const title = textOf(row, '职称')
  if (WORKER_GRADE.test(title)) return ''
  // 副教授 contains 教授, so the check for 副 sends it on to the next line, where it becomes 副高. 正高级教师
  // is settled here, before its 高级 could count.
  if (/正高|教授|研究员/.test(title) && !title.includes('副')) return '正高'
  return /副高|副教授|副研究员|高级/.test(title) && !title.includes('正高') ? '副高' : ''
}

function birthDateOf(row: PersonnelRow) {
  const idCard = normalizeIdCardKey(row.身份证号码)
  // Eighteen characters carry the full date at positions 6 to 13; fifteen digits carry a two-digit
  // year, so 640101 becomes 19640101. Other lengths give no date.
  const digits = /^\d{17}[\dX]$/.test(idCard)
    ? idCard.slice(6, 14)
    : /^\d{15}$/.test(idCard) && `19${idCard.slice(6, 12)}`
  return digits ? { 出生日期: digits.replace(/(....)(..)(..)/, '$1-$2-$3') } : undefined
}

function tenureOf(row: PersonnelRow, year: number) {
  const years = yearsSince(textOf(row, '参加工作时间'), year)
  // A starting year after the report year would give a negative tenure and is raised to 0.
  return years === undefined ? undefined : { 工龄: Math.max(0, years) }
}

function fillHighestEducationFromDetail(rows: PersonnelRow[], details: readonly PersonnelRow[]) {
  const highest = new Map<string, string>()
  for (const detail of details) {
    const key = normalizeIdCardKey(detail.教职工身份证号)
    const level = textOf(detail, '学历')
    // On equal rank the earlier detail stays. One whose 学历类别 contains 最高 takes over whatever its
    // rank, though a later, higher-ranked one can still replace it.
    const isHigher = educationLevelRank(level) > educationLevelRank(highest.get(key))
    // Without the check on `key`, details lacking an identity number would be passed on to people
    // who lack one too.
    if (key && level && (isHigher || textOf(detail, '学历类别').includes('最高')))
      highest.set(key, level)
  }
  // Writes into the rows it is given, so it must get the copies made by `describeStaff`. An entry
  // already present wins over the details.
  for (const row of rows)
    if (!textOf(row, '最高学历'))
      row.最高学历 = highest.get(normalizeIdCardKey(row.身份证号码)) ?? row.最高学历
}

function yearsSince(date: string, year: number): number | undefined {
  // Only the first four digits count, so 2015.8 and 2015-08-01 both give 2015. Text without digits
  // becomes 0 and fails the range check below.
  const then = Number(date.replace(/\D/g, '').slice(0, 4))
  // A difference of calendar years, without regard to month or day: born in 1995 means 30
  // throughout 2025.
  return then >= 1900 && then <= 2100 ? year - then : undefined
}

/**
 * Takes the first number in the text, so 12年 gives 12; text without digits gives `undefined`, not
 * 0.
 */
function firstNumber(text: string): number | undefined {
  const number = /\d+(\.\d+)?/.exec(text)?.[0]
  return number === undefined ? undefined : Number(number)
}

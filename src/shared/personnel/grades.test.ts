/*
 * Checks typed education levels and grades against the form in which they are shown and the rank
 * or agreement they get, including zeros, blanks and texts that cannot be read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { educationLevelRank, normalizeEducationLevel } from './education.ts'
import { formatPostGrade, formatSalaryGrade, postGradesEquivalent } from './grades.ts'

test('education levels in their many written forms', () => {
  const cases: [typed: string, level: string, rank: number][] = [
    ['全日制 本科', '大学本科', 4],
    ['最高本科', '大学本科', 4],
    ['中专或中技肄业', '中专', 2],
    ['博士后', '博士后', 7],
    ['大学本科 （在职）', '大学本科（在职）', 0],
    ['最高', '', 0],
  ]
  for (const [typed, level, rank] of cases)
    assert.deepEqual([normalizeEducationLevel(typed), educationLevelRank(typed)], [level, rank])
})

test('post and salary grades in their many written forms', () => {
  // The arrow function keeps map's index out of formatPostGrade's second parameter, fallback.
  // 管理25级 keeps its digits because the numerals end at 二十.
  assert.deepEqual(
    ['专技10级', '专业技术十二级', '工勤2级', '职员三级', '二十级', '管理25级', ' 0级'].map(
      (typed) => formatPostGrade(typed),
    ),
    ['专技十级', '专技十二级', '技术工二级', '管理三级', '二十级', '管理25级', '0级'],
  )
  assert.deepEqual(
    ['25级', '二十', '二十五级', '三十级', '十三', '0', null].map(formatSalaryGrade),
    ['25', '20', '25', '30', '13', '0', ''],
  )
  assert.ok(postGradesEquivalent('管理8级', '八级'))
  assert.ok(!postGradesEquivalent('管理8级', '专技8级'))
})

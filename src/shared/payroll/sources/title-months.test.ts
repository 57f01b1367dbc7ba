/*
 * Holds monthsNamedIn to the exact months it must read from a title, in their order, and
 * monthWordsIn to two weaker rules: titles of different months give different words, and a whole
 * date gives none.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { payrollPeriodKey } from '../../periods.ts'
import { monthsNamedIn, monthWordsIn } from './title-months.ts'

/**
 * A title standing alone must name no month, whether it has a whole date, a year without a month
 * or a month without a year.
 */
const titles: [title: string, ...months: string[]][] = [
  ['澄阜县实验小学2025年2月在职人员工资表', '2025-02'],
  ['２０２５ 年 02 月份工资', '2025-02'],
  ['2025年3月工资表（2025年1月起执行新标准）', '2025-03', '2025-01'],
  ['2025年1—3月工资补发表', '2025-01', '2025-02', '2025-03'],
  ['2025年2月工资（3月发放）', '2025-02', '2025-03'],
  ['2024年12月、2025年1月工资', '2024-12', '2025-01'],
  ['2025年一至三月工资补发表（2025年十一月发放）', '2025-01', '2025-02', '2025-03', '2025-11'],
  ['工资表（2025年2月28日制）'],
  ['工资表（2025年二月二十八日制）'],
  ['2025年度工资表'],
  ['3月工资表'],
]
for (const [title, ...months] of titles)
  test(`months of “${title}”`, () =>
    assert.deepEqual(monthsNamedIn(title).map(payrollPeriodKey), months))

const titlesOfMonths: [march: string, april: string][] = [
  ['3月份工资表', '4月份工资表'],
  ['二〇二五年三月份工资表', '二〇二五年四月份工资表'],
  ['2025.03工资表', '2025.04工资表'],
  ['202503工资表', '202504工资表'],
  ['2025年3月工资表', '2026年3月工资表'],
]
// Only the difference counts here, so the form of the words themselves stays free to change.
for (const [march, april] of titlesOfMonths)
  test(`“${march}” is not of the month of “${april}”`, () =>
    assert.notDeepEqual(monthWordsIn(march), monthWordsIn(april)))

test('a day names no month', () => {
  const days = ['2025年4月1日', '二〇二五年四月一日', '2025-04-01', '2025.4.1', '20250401']
  assert.deepEqual(days.flatMap(monthWordsIn), [])
})

/*
 * Runs the performance pay generator against a real database with invented people. Two months are
 * closed into the history, the workbook is generated, and both the returned counts and the rows
 * read back from the file are checked. Each person stands for one case, such as staying, a raise,
 * leaving or arriving.
 */
import assert from 'node:assert/strict'
import { basename } from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { inventIdCard, inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import type { Period } from '../../../shared/periods.ts'
import type { Row } from '../../app/database/index.ts'
import { readExternalWorkbook } from '../../workbooks/index.ts'
import { saveAutomaticMonthCloseHistory } from '../history/index.ts'
import { generatePerformancePayrollFromHistory } from './generate.ts'

const firstPeriod = { year: 2025, month: 2 }
const secondPeriod = { year: 2025, month: 12 }
const NAMES = [...'甲乙丙丁戊己']

test('two months give the year of those who stayed, rose, left and came', async () => {
  await using business = await openBusiness()
  const { db } = business
  const idCardOf = (name: string) => inventIdCard(1980, NAMES.indexOf(name))
  // Stores one month's 在职工资 and archives it. Everyone starts from the same pay, so a test case
  // states just what is different about a person.
  function close(period: Period, people: Record<string, Row>) {
    const school = inventSchool(3, period)
    const pay = { 岗位工资: 600, 薪级工资: 285, 岗位津贴: 50, 生活补贴: 25.5 }
    const [sample] = school.rows.在职工资
    school.rows.在职工资 = Object.entries(people).map(([姓名, own]) => ({
      ...sample,
      ...pay,
      姓名,
      证件号码: idCardOf(姓名),
      ...own,
    }))
    storeSchool(db, school)
    saveAutomaticMonthCloseHistory(db, period)
  }
  const generate = () => generatePerformancePayrollFromHistory({ firstPeriod, secondPeriod })

  // The later month is closed first, so that the first attempt runs into the missing 2025-02.
  close(secondPeriod, {
    甲: {},
    乙: { 岗位工资: 700, 部门内序号: 9 },
    丁: { 生活补贴: 25 },
    戊: { 工资批次编码: '1' },
  })
  await assert.rejects(generate(), {
    message: '本地历史工资信息表中没有 2025-02 数据，请先同步本地历史数据',
  })
  close(firstPeriod, {
    甲: { 部门内序号: 10 },
    乙: { 部门内序号: 2 },
    丙: { 部门内序号: 11 },
    己: {},
  })
  // 丙 and 己 are both gone in the second month. The status given here makes 丙 a 退休 in the remarks,
  // while 己 without one stays 缺失.
  db.run('UPDATE 人事信息 SET 身份证号码 = ?, 人员状态 = ? WHERE 序号 = 1', [
    idCardOf('丙'),
    '调出后退休',
  ])

  // 甲 and 乙 match and 乙 changed; 丁 is new, 丙 and 己 are gone. 乙 takes two rows, which makes six.
  const { filePath, warnings, ...counts } = await generate()
  assert.match(basename(filePath), /^澄阜县实验小学绩效工资_2025-02_2025-12_\d{8}_\d{6}_\d\.xlsx$/)
  assert.deepEqual(counts, {
    ok: true,
    rowCount: 6,
    matchedCount: 2,
    changedCount: 1,
    firstMissingCount: 1,
    secondMissingCount: 2,
    firstEligibleCount: 4,
    secondEligibleCount: 3,
    firstExcludedCount: 2,
    secondExcludedCount: 3,
  })
  const [sheet] = (await readExternalWorkbook(filePath)).sheets
  // The third column is cut out before comparing. For 甲, 600 + 285 = 885, 50 + 25.5 = 75.5, and
  // twelve months make 906; for 丁, 75 over four months makes 300. Numbers sort by value, 2 before
  // 10, with blanks last.
  assert.deepEqual(
    sheet.rows.slice(1).map((row) => row.toSpliced(2, 1).join()),
    [
      '2,乙,600,285,,50,25.5,,75.5,,,晋级/小档',
      '2,乙,700,285,,50,25.5,,75.5,,,晋级/小档',
      '10,甲,600,285,885,50,25.5,,75.5,12,906',
      '11,丙,600,285,,50,25.5,,75.5,,,退休',
      ',己,600,285,,50,25.5,,75.5,,,缺失',
      ',丁,,,,50,25,,75,4,300,新进/调入',
    ],
  )
})

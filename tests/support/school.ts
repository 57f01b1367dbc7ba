/** The one invented school of all tests, benchmarks and the demo. A size always gives the same. */

import { type Connection, insertRow, type Row } from '../../src/main/app/database/index.ts'
import { writeJsonSetting } from '../../src/main/app/settings/index.ts'
import { refreshPersonnelStatusesIn } from '../../src/main/worksheets/identity/index.ts'
import { DEFAULT_UNIT_SETTINGS, type UnitSettings } from '../../src/shared/app/settings.ts'
import type { Period } from '../../src/shared/periods.ts'

export interface SchoolPerson {
  name: string
  idCard: string
  table: '在职工资' | '退休工资' | '其他工资'
  /** The amounts of the salary row, totals included. */
  pay: Record<string, number>
}

export interface School {
  period: Period
  unit: UnitSettings
  people: SchoolPerson[]
  /** What each worksheet holds. */
  rows: Record<string, Row[]>
}

export const SCHOOL_UNIT: Readonly<UnitSettings> = {
  ...DEFAULT_UNIT_SETTINGS,
  unitFullName: '澄阜县实验小学',
  unitImportCode: '440101',
  budgetActiveCode: '440101210000000001',
  budgetRetiredCode: '440101210000000002',
  socialPayeeName: '澄阜县税务局',
  socialPayeeBank: '澄阜农商银行城关支行',
  socialPayeeAccount: '6200000000000101',
  housingPayeeName: '澄阜县住房公积金管理部',
  housingPayeeBank: '澄阜农商银行新区支行',
  housingPayeeAccount: '6200000000000202',
}

/**
 * The amounts must differ from one another, because `personnelRow` finds a person's post by 岗位工资
 * alone. The same holds for 薪级工资 in GRADES.
 */
const POSTS = [
  { 金额: 2000, 职称: '二级教师', 级别: '专技十二级' },
  { 金额: 2380, 职称: '一级教师', 级别: '专技十级' },
  { 金额: 2650, 职称: '一级教师', 级别: '专技八级' },
  { 金额: 3150, 职称: '高级教师', 级别: '专技七级' },
]
/**
 * Runs from 1500 at level 15 to 3385 at level 44.
 */
const GRADES = Array.from({ length: 30 }, (_, step) => ({
  薪级工资: 1500 + step * 65,
  薪级: String(step + 15),
}))
const TOWNSHIP_YEARS = [0, 10, 20, 30].map((years) => ({
  乡镇工作年限: years,
  金额: 400 + years * 5,
}))

/**
 * The lists have 23, 11 and 13 signs, which share no factor, so a full name comes back after 23 ×
 * 11 × 13 = 3289 people. Adding or removing a sign can shorten that cycle a lot.
 */
const SURNAMES = [...'王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗郑梁谢']
const FIRST_SIGNS = [...'文建志晓春秋海雪国明思']
const SECOND_SIGNS = [...'华芳军兰平燕峰梅涛琳远宁青']

/**
 * Three people are the sample month: one in service with 5710 gross and 1325 of insurance and
 * housing fund, one retired with 200 and one survivor with 800. Of the further ones every seventh
 * is retired and every fortieth a survivor; their amounts have cents.
 */
export function inventSchool(size = 3, period: Period = { year: 2025, month: 3 }): School {
  // A person depends on the index and not on the size, so a larger school starts with the same
  // people as a smaller one.
  const people = Array.from({ length: size }, (_, index) => inventPerson(index))
  const salaryRows = (table: SchoolPerson['table']) =>
    people.filter((person) => person.table === table).map((person) => salaryRow(person, period))
  const { unitFullName, unitImportCode, schoolLevel, functionCode } = SCHOOL_UNIT
  // The unit is cloned for each school, but the lookup rows are the module's own constants, so a
  // change to one of them would show in every school.
  return {
    period,
    unit: structuredClone(SCHOOL_UNIT),
    people,
    rows: {
      在职工资: salaryRows('在职工资'),
      退休工资: salaryRows('退休工资'),
      其他工资: salaryRows('其他工资'),
      人事信息: people.filter(({ table }) => table !== '其他工资').map(personnelRow),
      岗位工资对照: POSTS,
      薪级工资对照: GRADES,
      乡镇工作年限对照: TOWNSHIP_YEARS,
      学校对照表: [
        {
          单位名称: unitFullName,
          单位预算编码: unitImportCode,
          学段: schoolLevel,
          功能科目: functionCode,
        },
      ],
    },
  }
}

/** Puts the school into a database of the caller's own process, in place of what was there. */
export function storeSchool(db: Connection, school: School = inventSchool()): School {
  writeJsonSetting(db, 'unit', school.unit)
  // A table that `rows` doesn't name keeps what it holds; an empty list merely clears its table.
  for (const [table, rows] of Object.entries(school.rows)) {
    db.run(`DELETE FROM "${table}"`)
    for (const row of rows) insertRow(db, table, row)
  }
  refreshPersonnelStatusesIn(db)
  return school
}

/** A valid identity number that belongs to nobody: no district has the code 999999. */
export function inventIdCard(birthYear: number, index: number): string {
  // Days stop at 28, so each of them exists in every month.
  const [month, day] = [(index % 12) + 1, (index % 28) + 1].map((part) => padded(part, 2))
  const digits = `999999${birthYear}${month}${day}${padded((index % 998) + 1, 3)}`
  // The check digit of a Chinese identity number: each digit is added, the total doubled and
  // reduced modulo 11, and the remainder picks the last sign. For birth year 1990 and index 0 the
  // 17 digits leave 6, and position 6 of the string is a 6.
  const sum = [...digits].reduce((total, digit) => ((total + Number(digit)) * 2) % 11, 0)
  return digits + '10X98765432'[sum]
}

function inventPerson(index: number): SchoolPerson {
  const name = [SURNAMES, FIRST_SIGNS, SECOND_SIGNS]
    .map((signs) => signs[index % signs.length])
    .join('')
  // Tested before the retired, because an index can fit both: 162 leaves 2 when divided by 40 and
  // 1 when divided by 7, and becomes a survivor.
  const isSurvivor = index % 40 === 2
  if (!isSurvivor && index % 7 !== 1)
    return {
      name,
      idCard: inventIdCard(1990 - (index % 21), index),
      table: '在职工资',
      pay: activePay(index),
    }
  const 住房补贴 = isSurvivor ? 800 + ((index - 2) % 7) * 20 : 200 + ((index - 1) % 9) * 35
  return {
    name,
    idCard: inventIdCard(1960 - (index % 15), index),
    table: isSurvivor ? '其他工资' : '退休工资',
    pay: { 住房补贴, 应发工资小计: 住房补贴, 实发合计: 住房补贴 },
  }
}

function activePay(index: number): Record<string, number> {
  const earnings = {
    岗位工资: POSTS[index % POSTS.length].金额,
    薪级工资: GRADES[index % GRADES.length].薪级工资,
    岗位津贴: 600 + (index % 4) * 45,
    生活补贴: 900 + (index % 5) * 30,
    '教（工）龄补贴': 10,
    住房补贴: 300 + (index % 9) * 12.5,
    其他一: 400,
  }
  // Runs from 5000 to 7268 in steps of 63 and is not tied to the earnings above.
  const base = 5000 + (index % 37) * 63
  // A base of 5063 gives 25.315 for 失业保险, rounded to 25.32, and 607.56 for 公积金, rounded to 608.
  // The other three need no rounding, as whole percents of a whole number have at most two
  // decimals.
  const deductions = {
    养老保险缴费: (base * 8) / 100,
    职业年金缴费: (base * 4) / 100,
    医疗保险: (base * 2) / 100,
    失业保险: Math.round(base / 2) / 100,
    公积金: Math.round(base * 0.12),
  }
  // Amounts are added as whole cents, since sums of fractions can drift in floating point and then
  // miss the exact total. Index 0 has 571000 and 132500 cents, which leaves 4385 net.
  const [gross, deducted] = [earnings, deductions].map((amounts) =>
    Object.values(amounts).reduce((cents, amount) => cents + Math.round(amount * 100), 0),
  )
  const totals = {
    应发工资: gross / 100,
    代扣工资: deducted / 100,
    实发合计: (gross - deducted) / 100,
  }
  return { ...earnings, ...deductions, ...totals, 代扣合计: 0 }
}

function salaryRow({ name, idCard, table, pay }: SchoolPerson, { year, month }: Period): Row {
  // A survivor shares code 006 with the retired and is told apart by 备注一; for the others,
  // spreading `false` adds nothing.
  const isActive = table === '在职工资'
  return {
    单位编码: SCHOOL_UNIT.unitImportCode,
    单位名称: SCHOOL_UNIT.unitFullName,
    工资类别编码: isActive ? '002' : '006',
    工资类别名称: isActive ? '事业' : '事业退休',
    业务年度: year,
    月份: month,
    姓名: name,
    证件号码: idCard,
    工资批次编码: '001',
    工资批次名称: '工资',
    ...pay,
    ...(table === '其他工资' && { 备注一: '遗属补助' }),
  }
}

function personnelRow({ name, idCard, pay }: SchoolPerson, index: number): Row {
  // Positions 6 to 9 of the identity number hold the birth year. Someone born in 1959 would come
  // to 43 years of service, which are capped at 37.
  const birthYear = Number(idCard.slice(6, 10))
  // The retired have no 岗位工资, so no post matches and they get the second one; their 薪级 stays
  // undefined.
  const post = POSTS.find(({ 金额 }) => 金额 === pay.岗位工资) ?? POSTS[1]
  return {
    序号: index + 1,
    单位名称: SCHOOL_UNIT.unitFullName,
    姓名: name,
    性别: Number(idCard[16]) % 2 ? '男' : '女',
    身份证号码: idCard,
    民族: index % 17 === 5 ? '回族' : '汉族',
    政治面貌: index % 3 ? '群众' : '中共党员',
    出生日期: `${birthYear}-${idCard.slice(10, 12)}-${idCard.slice(12, 14)}`,
    最高学历: index % 5 === 4 ? '大专' : '本科',
    参加工作时间: `${birthYear + 23}-08`,
    工龄: Math.min(2025 - birthYear - 23, 37),
    职称: post.职称,
    职级: post.级别,
    薪级: GRADES.find(({ 薪级工资 }) => 薪级工资 === pay.薪级工资)?.薪级,
  }
}

function padded(number: number, length: number) {
  return String(number).padStart(length, '0')
}

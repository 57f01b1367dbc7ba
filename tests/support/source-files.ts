/** The three files of the school's month. They agree with its salary tables. */

import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { utils } from '@e965/xlsx'
import { roundMoney, sumMoney } from '../../src/shared/money.ts'
import {
  formatPeriodZh,
  type Period,
  payrollPeriodKey,
  previousPayrollPeriod,
} from '../../src/shared/periods.ts'
import type { TemporaryRowContent } from '../../src/shared/temp-payroll/row.ts'
import { inventSchool, type School, type SchoolPerson } from './school.ts'
import { type Cell, workbookBytes } from './workbooks.ts'

/** A column of the salary workbook holds an amount of the person or adds up other columns. */
type SalaryColumn = [letters: string, header: string, content?: { pay: string } | { sum: string }]

const ACTIVE_COLUMNS: SalaryColumn[] = [
  ['F', '岗位工资'],
  ['G', '薪级工资'],
  ['H', '基本补发'],
  ['I', '应发基础工资', { sum: 'F+G+H' }],
  ['J', '教龄津贴', { pay: '教（工）龄补贴' }],
  ['K', '岗位津贴'],
  ['L', '生活补贴'],
  ['M', '绩效补发'],
  ['N', '基础性绩效', { sum: 'K+L+M' }],
  ['O', '乡镇补贴', { pay: '其他一' }],
  ['P', '边远乡镇补贴'],
  ['Q', '住房补贴'],
  ['R', '交通补贴', { pay: '交通费' }],
  ['S', '应发工资合计', { sum: 'I+J+N+O+P+Q+R' }],
  ['T', '养老保险', { pay: '养老保险缴费' }],
  ['U', '职业年金', { pay: '职业年金缴费' }],
  ['V', '医保大病统筹', { pay: '医疗保险' }],
  ['W', '失业保险'],
  ['X', '住房公积金', { pay: '公积金' }],
  ['Y', '个税'],
  ['Z', '扣款补发'],
  ['AA', '补扣工资'],
  ['AB', '五险一金', { sum: 'T+U+V+W+X+Y+Z+AA' }],
  ['AC', '实发工资合计', { sum: 'S-AB' }],
]

/**
 * The letters leave gaps, since this sheet keeps the total in AC like the other one; the columns
 * between stay empty.
 */
const SURVIVOR_COLUMNS: SalaryColumn[] = [
  ['Q', '人数'],
  ['R', '遗属补助', { pay: '住房补贴' }],
  ['S', '补发数'],
  ['AC', '合计', { sum: 'R+S' }],
]

/**
 * Rows 1 to 3 hold the title, the unit and the headers. The formulas count from here, so another
 * line above the people needs a change here too.
 */
const FIRST_PERSON_ROW = 4

/** Each declared amount is a multiple of what the staff pay themselves. */
const DECLARED: [project: string, item: string, rate: string, pay: string, times: number][] = [
  ['机关事业单位基本养老保险费', '机关事业单位基本养老保险(个人缴纳)', '8%', '养老保险缴费', 1],
  ['机关事业单位基本养老保险费', '机关事业单位基本养老保险(单位缴纳)', '16%', '养老保险缴费', 2],
  ['职业年金', '职业年金(个人缴纳)', '4%', '职业年金缴费', 1],
  ['职业年金', '职业年金(单位缴纳)', '8%', '职业年金缴费', 2],
  ['基本医疗保险费', '职工基本医疗保险(个人缴纳)', '2%', '医疗保险', 1],
  ['基本医疗保险费', '职工基本医疗保险(单位缴纳)', '7%', '医疗保险', 3.5],
  ['失业保险费', '失业保险(个人缴纳)', '0.5%', '失业保险', 1],
  ['失业保险费', '失业保险(单位缴纳)', '0.5%', '失业保险', 1],
  ['生育保险费', '生育保险', '0.4%', '医疗保险', 0.2],
  ['工伤保险费', '工伤保险', '0.2%', '医疗保险', 0.1],
]

/**
 * Writes the three files and answers their paths as members of the month's input. `schoolHired` is
 * last month's ledger, whose tax is declared with that of the others.
 */
export function writeSourceFiles(
  folder: string,
  school: School = inventSchool(),
  schoolHired: readonly TemporaryRowContent[] = [],
) {
  mkdirSync(folder, { recursive: true })
  // Writes one workbook and answers its path. A file of the same name in the folder is replaced.
  const write = (name: string, sheets: Record<string, Cell[][]>) => {
    const file = path.join(folder, `${name}.xlsx`)
    writeFileSync(file, workbookBytes(sheets))
    return file
  }
  return {
    salaryWorkbookPath: write(`${formatPeriodZh(school.period)}工资表`, salarySheets(school)),
    socialSecurityWorkbookPath: write('社保费未申报汇总信息', { 汇总: declarationRows(school) }),
    taxWorkbookPath: write('个税计算表', { 税款计算: taxRows(school, sampleTax, schoolHired) }),
  }
}

/** With formulas and their results. The tax is still 0, unless a person's pay has 个税. */
export function salarySheets(school: School): Record<'公办在职' | '遗补', Cell[][]> {
  // Each survivor counts as one person in column Q, unless their own pay already has 人数, which is
  // spread later and wins.
  const survivors = school.people
    .filter(({ table }) => table === '其他工资')
    .map((person) => ({ ...person, pay: { 人数: 1, ...person.pay } }))
  return {
    公办在职: salarySheet(school, '在职人员工资表', activePeople(school), ACTIVE_COLUMNS),
    遗补: salarySheet(school, '遗属补助发放表', survivors, SURVIVOR_COLUMNS),
  }
}

/** The header row, then ten rows; those of the sample month add up to 2330. */
export function declarationRows(school: School): Cell[][] {
  const people = activePeople(school)
  // A person without the field counts as 0.
  const total = (field: string) => sumMoney(people.map(({ pay }) => pay[field] ?? 0))
  // These variables have Chinese names because the shorthand below turns them into column headers.
  const [费款所属期起, 费款所属期止] = firstAndLastDay(school.period)
  // The base is worked back from the staff's own pension share of 8%: contributions of 80 in total
  // give a base of 1000, and the unit's row, at twice the 80, declares 160, which is 16% of it.
  // Each row shows that same base, also where its amount comes from another pay field.
  return rowsWithHeader(
    DECLARED.map(([征收项目, 征收品目, 费率, field, times]) => ({
      单位编号: '99990001',
      征收项目,
      征收品目,
      缴费类型: '正常应缴',
      费款所属期起,
      费款所属期止,
      缴费人数: people.length,
      '缴费基数(元)': roundMoney(total('养老保险缴费') / 0.08),
      费率,
      '应缴费额(元)': roundMoney(total(field) * times),
      '应补（退）费额(元)': roundMoney(total(field) * times),
    })),
  )
}

/**
 * The header row, then the month before for everybody in service then: the first of the retired
 * has only just retired, and owes nothing.
 */
export function taxRows(
  school: School,
  taxOf = sampleTax,
  schoolHired: readonly TemporaryRowContent[] = [],
): Cell[][] {
  // Tax runs one month behind: the file for a school's period covers the days of the period before
  // it.
  const [税款所属期起, 税款所属期止] = firstAndLastDay(previousPayrollPeriod(school.period))
  // The order decides the numbers in 工号, which run through all three groups. `taxOf` gets the
  // position among the people in service only, so the retired person and the ledger's rows don't
  // shift anyone's tax.
  const taxed = [
    ...activePeople(school).map(({ name, idCard, pay }, index) => ({
      name,
      idCard,
      income: pay.应发工资,
      annuity: pay.职业年金缴费,
      tax: taxOf(index),
    })),
    ...school.people
      .filter(({ table }) => table === '退休工资')
      .slice(0, 1)
      .map(({ name, idCard }) => ({ name, idCard, income: 4800, annuity: 200, tax: 0 })),
    ...schoolHired.map(({ name, idCard, earnings, otherDeductions }) => ({
      name,
      idCard,
      income: sumMoney([earnings.basicSalary ?? 0, earnings.otherSalary ?? 0]),
      annuity: 0,
      tax: otherDeductions.personalTax,
    })),
  ]
  return rowsWithHeader(
    taxed.map(({ name, idCard, income, annuity, tax }, index) => ({
      工号: String(index + 1),
      姓名: name,
      证件类型: '居民身份证',
      证件号码: idCard,
      税款所属期起,
      税款所属期止,
      所得项目: '正常工资薪金',
      本期收入: income,
      '本期企业(职业)年金': annuity,
      '应补(退)税额': tax,
    })),
  )
}

/** Of the people in service in their order: 15 for the first, and never 0. */
export function sampleTax(index: number): number {
  // Index 1 gives 18.37 and index 22 gives 89.14; index 23 starts again at 15.
  return roundMoney(15 + (index % 23) * 3.37)
}

function salarySheet(
  { unit, period }: School,
  title: string,
  people: SchoolPerson[],
  columns: SalaryColumn[],
): Cell[][] {
  // Five front cells and 24 empty ones make 29, which is A to AC. Each column then overwrites the
  // cell at its letters, so a column beyond AC would need a longer filling.
  const line = (front: Cell[], cellOf: (column: SalaryColumn) => Cell) => {
    const cells = [...front, ...Array<Cell>(24).fill(null)]
    for (const column of columns) cells[utils.decode_col(column[0])] = cellOf(column)
    return cells
  }
  // Computed once, for the people's cells, the results stored with the formulas and the totals, so
  // that these agree.
  const amounts = people.map(({ pay }) => amountsByColumn(pay, columns))
  // Adds the row to each column name: for the first person `F+G+H` becomes `F4+G4+H4`, for the
  // second `F5+G5+H5`. The account number is a text, because 19 digits are more than a number can
  // hold exactly.
  const personLine = ({ name, idCard }: SchoolPerson, index: number) =>
    line(
      [index + 1, null, idCard, `6200000000${String(index + 1).padStart(9, '0')}`, name],
      ([letters, , content]) =>
        content && 'sum' in content
          ? formula(
              content.sum.replace(/[A-Z]+/g, (term) => term + (FIRST_PERSON_ROW + index)),
              amounts[index][letters],
            )
          : amounts[index][letters],
    )
  // Without people this is 3, above the first row. The total line then writes 0 instead of a sum
  // over a reversed range.
  const lastRow = FIRST_PERSON_ROW + people.length - 1
  return [
    [`${unit.unitFullName}${formatPeriodZh(period)}${title}`],
    [`单位：${unit.unitFullName}`],
    line(['序号', '单位', '身份证号', '银行账号', '姓名'], ([, header]) => header),
    ...people.map(personLine),
    line([people.length, null, null, null, '合计'], ([letters]) =>
      people.length
        ? formula(
            `SUM(${letters}${FIRST_PERSON_ROW}:${letters}${lastRow})`,
            sumMoney(amounts.map((row) => row[letters])),
          )
        : 0,
    ),
  ]
}

/**
 * Answers one person's amounts by column letters; pay that is missing counts as 0. For a sum, the
 * pattern takes each term with a minus in front of it, if any, and passes over the plus signs:
 * `S-AB` with 5000 in S and 800 in AB gives 4200.
 */
function amountsByColumn(pay: Record<string, number>, columns: SalaryColumn[]) {
  const amounts: Record<string, number> = {}
  for (const [letters, header, content = { pay: header }] of columns)
    amounts[letters] =
      'pay' in content
        ? (pay[content.pay] ?? 0)
        : sumMoney(
            [...content.sum.matchAll(/(-?)([A-Z]+)/g)].map(([, minus, term]) =>
              minus ? -amounts[term] : amounts[term],
            ),
          )
  return amounts
}

/**
 * A numeric cell that carries its result, so a reader that doesn't calculate still finds the
 * value.
 */
function formula(text: string, result: number): Cell {
  return { t: 'n', f: text, v: result }
}

/**
 * The people in service, in the school's order, on which row numbers and sample taxes depend.
 */
function activePeople({ people }: School) {
  return people.filter(({ table }) => table === '在职工资')
}

/**
 * The headers are the keys of the first record. So there must be at least one record, and all need
 * the same keys in the same order, or values land under the wrong header.
 */
function rowsWithHeader(records: Record<string, Cell>[]): Cell[][] {
  return [Object.keys(records[0]), ...records.map(Object.values)]
}

/**
 * Months count from 1 here but from 0 in `Date`, so this asks for day 0 of the following month,
 * which is the last day of this one: February 2024 gives 29.
 */
function firstAndLastDay(period: Period) {
  const month = payrollPeriodKey(period)
  return [`${month}-01`, `${month}-${new Date(period.year, period.month, 0).getDate()}`]
}

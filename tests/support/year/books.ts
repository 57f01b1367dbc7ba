/**
 * The year's own bookkeeping: who earns what, the files that tell the office so, and the figures
 * that must come of it. It calls no rule of the program; all its sums are whole cents.
 */

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Period } from '../../../src/shared/periods.ts'
import type { TemporaryRowContent } from '../../../src/shared/temp-payroll/row.ts'
import { centsOf } from '../portal/uploads.ts'
import type { School, SchoolPerson } from '../school.ts'
import { salarySheets } from '../source-files.ts'
import { type Cell, workbookBytes } from '../workbooks.ts'

/** A person's `pay` holds the month's tax as 个税, and back pay as 基本补发. */
export interface Month extends Omit<School, 'rows'> {
  /** The school-hired staff: this month's ledger is insured now, last month's is paid and taxed. */
  insured: TemporaryRowContent[]
  paid: TemporaryRowContent[]
  /** Invoices and journeys, as the payee's account and the amount. */
  reimbursed: [account: string, yuan: number][]
}

export type Cents = Record<string, number>
export type Payslips = Record<string, { gross: number; net: number }>

const BASIC = ['岗位工资', '薪级工资']
const ALLOWANCES = ['岗位津贴', '生活补贴']
export const EARNINGS = [...BASIC, ...ALLOWANCES, '教（工）龄补贴', '住房补贴', '其他一']
export const CONTRIBUTIONS = ['养老保险缴费', '职业年金缴费', '医疗保险', '失业保险', '公积金']

/** Of each kind: the regular staff's own share, the unit's as a multiple of it, the ledger's key. */
const INSURANCES: [kind: string, field: string, own: number, unit: number, ledger?: string][] = [
  ['机关事业单位基本养老保险', '养老保险缴费', 1, 2],
  ['企业职工基本养老保险', '', 1, 2, 'pension-enterprise'],
  ['职业年金', '职业年金缴费', 1, 2],
  ['职工基本医疗保险', '医疗保险', 1, 3.5, 'medical-basic'],
  ['职工大额医疗互助保险', '医疗保险', 0, 0, 'medical-large'],
  ['失业保险', '失业保险', 1, 1, 'unemployment'],
  ['生育保险', '医疗保险', 0, 0.2, 'maternity'],
  ['工伤保险', '医疗保险', 0, 0.1, 'injury'],
]
const BORNE_BY_THE_UNIT_ALONE = ['生育保险', '工伤保险']

/** What each of the regular staff earns and is paid, by name. */
export function payslipsOf({ people }: Month): Payslips {
  return Object.fromEntries(
    people.map((person) => {
      const gross = sumOf([person], ...EARNINGS, '基本补发')
      return [person.name, { gross, net: gross - sumOf([person], ...CONTRIBUTIONS, '个税') }]
    }),
  )
}

export function schoolHiredPayslipsOf({ paid }: Month): Payslips {
  return Object.fromEntries(
    paid.map(({ name, earnings, personalInsurance, otherDeductions }) => {
      const gross = centsOf(Object.values(earnings))
      const withheld = centsOf([...Object.values(personalInsurance), otherDeductions.personalTax])
      return [name, { gross, net: gross - withheld }]
    }),
  )
}

/** By voucher, side and account: 1 is the salary, 2 the school-hired salary, 3 the insurance. */
export function vouchersOf(month: Month): Cents {
  const { active, fund, tax, hiredTax, declared } = totalsOf(month)
  const [regular, hired] = [payslipsOf(month), schoolHiredPayslipsOf(month)].map((payslips) => ({
    gross: sum(Object.values(payslips).map(({ gross }) => gross)),
    net: sum(Object.values(payslips).map(({ net }) => net)),
  }))
  const wages = sumOf(active, ...EARNINGS, '基本补发')
  const withheld = sumOf(active, ...CONTRIBUTIONS) + tax
  const unitShare = declared('单位', 'regular') + fund
  const hiredDues = declared('个人', 'hired') + declared('单位', 'hired') + hiredTax
  const lines = {
    '1 借 500101': wages,
    '1 借 500103': regular.gross - wages,
    '1 贷 2307': withheld,
    '1 贷 400101': regular.net,
    '1 借 7201010101': regular.net,
    '1 贷 60010101': regular.net,

    '2 借 500101': hired.gross,
    '2 贷 2307': hired.gross - hired.net - hiredTax,
    '2 贷 210207': hiredTax,
    '2 贷 410102': hired.net,
    '2 借 7201010103': hired.net,
    '2 贷 61010202': hired.net,

    '3 借 2307': withheld + declared('个人', 'hired'),
    '3 借 500101': unitShare + declared('单位', 'hired'),
    '3 借 210207': hiredTax,
    '3 贷 400101': withheld + unitShare,
    '3 贷 410102': hiredDues,
    '3 借 7201010101': withheld + unitShare,
    '3 贷 60010101': withheld + unitShare,
    '3 借 7201010103': hiredDues,
    '3 贷 61010202': hiredDues,
  }
  return addUp(Object.entries(lines))
}

/** What the portal pays beside the salaries, by the payee's account. */
export function paymentsOf(month: Month): Cents {
  const { fund, tax, hiredTax } = totalsOf(month)
  const declared = sum(declarationOf(month).map(({ regular, hired }) => regular + hired))
  return addUp([
    [month.unit.socialPayeeAccount, declared + tax + hiredTax],
    [month.unit.housingPayeeAccount, 2 * fund],
    ...month.reimbursed.map(([account, yuan]): [string, number] => [account, centsOf([yuan])]),
  ])
}

/** The allowances count at ten sevenths; the housing fund also counts a thirteenth salary. */
export function contributionsOnNewBases(person: SchoolPerson): Record<string, number> {
  const yuan = (...fields: string[]) => sumOf([person], ...fields) / 100
  const base = yuan(...BASIC, '教（工）龄补贴') + (yuan(...ALLOWANCES) * 10) / 7
  const percent = (rate: number) => Math.round(base * rate + 1e-6) / 100
  return {
    养老保险缴费: percent(8),
    职业年金缴费: percent(4),
    医疗保险: centsOf([percent(2), 5]) / 100,
    失业保险: percent(0.5),
    公积金: Math.round((base + yuan('住房补贴') + yuan(...BASIC) / 12) * 0.12),
  }
}

/** The declaration and the tax file, as the authorities hand them out. */
export function writeDeclarations(folder: string, month: Month) {
  const { year, month: number } = month.period
  const declaration = declarationOf(month).map(({ kind, side, headcount, regular, hired }) => ({
    单位编号: '99990001',
    征收项目: `${kind}费`,
    征收品目: `${kind}(${side}缴纳)`,
    缴费类型: '正常应缴',
    ...daysOf('费款所属期', month.period),
    缴费人数: headcount,
    '应缴费额(元)': (regular + hired) / 100,
    '应补（退）费额(元)': (regular + hired) / 100,
  }))
  const taxpayers = [
    ...activeOf(month).map((person) => ({ ...person, tax: person.pay.个税 })),
    ...month.paid.map((row) => ({ ...row, tax: row.otherDeductions.personalTax })),
  ]
  const taxes = taxpayers.map(({ name, idCard, tax }, index) => ({
    工号: String(index + 1),
    姓名: name,
    证件类型: '居民身份证',
    证件号码: idCard,
    ...daysOf('税款所属期', { year, month: number - 1 }),
    所得项目: '正常工资薪金',
    本期收入: 6000,
    '应补(退)税额': tax,
  }))
  return {
    socialSecurityWorkbookPath: write(folder, '社保费未申报汇总信息', { 汇总: grid(declaration) }),
    taxWorkbookPath: write(folder, '个税计算表', { 税款计算: grid(taxes) }),
  }
}

/** The unit's own workbook, which does not know the tax yet. */
export function writeSalaryWorkbook(folder: string, month: Month): string {
  const people = month.people.map((person) => ({ ...person, pay: { ...person.pay, 个税: 0 } }))
  const name = `${month.period.year}年${month.period.month}月工资表`
  return write(folder, name, salarySheets({ ...month, people, rows: {} }))
}

export function activeOf({ people }: Month): SchoolPerson[] {
  return people.filter(({ table }) => table === '在职工资')
}

/** Leaves out what comes to nothing. */
export function addUp(amounts: readonly [key: string, cents: number][]): Cents {
  const totals: Cents = {}
  for (const [key, cents] of amounts) if (cents) totals[key] = (totals[key] ?? 0) + cents
  return totals
}

function totalsOf(month: Month) {
  const active = activeOf(month)
  const declaration = declarationOf(month)
  return {
    active,
    fund: sumOf(active, '公积金'),
    tax: sumOf(active, '个税'),
    hiredTax: centsOf(month.paid.map(({ otherDeductions }) => otherDeductions.personalTax)),
    declared: (side: string, staff: 'regular' | 'hired') =>
      sum(declaration.filter((line) => line.side === side).map((line) => line[staff])),
  }
}

function declarationOf(month: Month) {
  const active = activeOf(month)
  return INSURANCES.flatMap(([kind, field, own, unit, ledger]) => {
    const sharesOf = (side: 'personalInsurance' | 'employerInsurance') =>
      month.insured.map((row) => new Map(Object.entries(row[side])).get(ledger ?? ''))
    const [personal, employer] = [sharesOf('personalInsurance'), sharesOf('employerInsurance')]
    const headcount = (field ? active.length : 0) + employer.filter(Boolean).length
    const line = (side: string, times: number, shares: unknown[]) => {
      const regular = Math.round(sumOf(active, field) * times)
      return { kind, side, headcount, regular, hired: centsOf(shares) }
    }
    const lines = [line('个人', own, personal), line('单位', unit, employer)]
    return lines.slice(BORNE_BY_THE_UNIT_ALONE.includes(kind) ? 1 : 0)
  })
}

function sumOf(people: readonly SchoolPerson[], ...fields: string[]) {
  return centsOf(people.flatMap(({ pay }) => fields.map((field) => pay[field])))
}

function sum(cents: readonly number[]) {
  return cents.reduce((total, amount) => total + amount, 0)
}

/** Month 0 is the December before. */
function daysOf(header: string, { year, month }: Period) {
  const day = (time: number) => new Date(time).toISOString().slice(0, 10)
  return {
    [`${header}起`]: day(Date.UTC(year, month - 1, 1)),
    [`${header}止`]: day(Date.UTC(year, month, 0)),
  }
}

function grid(records: Record<string, Cell>[]): Cell[][] {
  return [Object.keys(records[0]), ...records.map(Object.values)]
}

function write(folder: string, name: string, sheets: Record<string, Cell[][]>) {
  const file = join(folder, `${name}.xlsx`)
  writeFileSync(file, workbookBytes(sheets))
  return file
}

/*
 * Turns the month's figures into the lines of the salary voucher and the insurance voucher, each
 * with financial and budget entries. The entry functions return lines without voucher number or
 * page count; buildVoucherSheet adds these, dates the lines and converts them to rows. Small debit
 * and credit helpers shape the lines, and the tables of subjects and parties supply their codes.
 * describeVouchers goes the other way and names the vouchers found in finished rows.
 */
import type { UnitSettings } from '../../app/settings.ts'
import { formatLocalDate, lastDayOfMonth } from '../../dates.ts'
import { distinct } from '../../lists.ts'
import { sumMoney } from '../../money.ts'
import { formatMonthKeyZh } from '../../periods.ts'
import { INSURANCE_ATTACHMENT_PAGES } from './attachment-pages.ts'
import { type CodeAndName, ECONOMIC_CLASSES as ECON } from './economic-classes.ts'
import { type InsuranceCategory, sumSocialItemCategory } from './insurance-items.ts'
import type { ReportRow, ReportSheet } from './report.ts'
import {
  activeAmount,
  assertUnitMayBookSchoolHire,
  regularShareOf,
  schoolHireTotalOf,
  type VoucherSheetInput,
} from './voucher-figures.ts'
import { VOUCHER_IMPORT_COLUMNS, type VoucherLine, voucherLineToRow } from './voucher-line.ts'

/**
 * The two omitted fields belong to the voucher as a whole and are added in buildVoucherSheet.
 */
type Entry = Omit<VoucherLine, 'voucherNo' | 'attachmentCount'>
type Party = Pick<Entry, 'partyCode' | 'partyName'>
/**
 * The template type stands for six keys: code and name of the budget, the function and the fund.
 */
type Budget = Pick<Entry, `${'budget' | 'function' | 'fund'}${'Code' | 'Name'}`>
type Expense = [summary: string, amount: number, econ: CodeAndName]

/**
 * The lines of a voucher share its number and its count of attached pages.
 */
const SALARY_VOUCHER = { voucherNo: '1', attachmentCount: 14 }
const INSURANCE_VOUCHER = { voucherNo: '3', attachmentCount: INSURANCE_ATTACHMENT_PAGES }

/**
 * describeVouchers also searches finished rows for the code of grant, so that code marks the total
 * line of a voucher besides being booked.
 */
const SUBJECTS = {
  wages: ['500101', '工资福利费用'],
  subsidies: ['500103', '对个人和家庭的补助费用'],
  grant: ['400101', '一般公共预算财政拨款'],
  payables: ['2307', '其他应付款'],
  budgetExpense: ['7201010101', '财政拨款支出'],
  budgetIncome: ['60010101', '财政拨款预算收入'],
  taxPayable: ['210207', '应交个人所得税'],
  otherIncome: ['410102', '其他事业收入'],
  otherBudgetExpense: ['7201010103', '其他资金支出'],
  otherBudgetIncome: ['61010202', '非专项资金收入'],
} as const satisfies Record<string, CodeAndName>

/**
 * The codes in quotes must stay text: as a number, 001031 would lose its leading zeros.
 */
const PARTIES = {
  pension: { partyCode: '999', partyName: '新养老保险' },
  annuity: { partyCode: '998', partyName: '新职业年金' },
  insurance: { partyCode: '997', partyName: '新四险' },
  housingFund: { partyCode: '996', partyName: '扣住房公积金' },
  // The only code that travels as a number.
  tax: { partyCode: 994, partyName: '扣个人所得税' },
  schoolHire: { partyCode: '001031', partyName: '校聘养老医疗工伤失业险' },
} satisfies Record<string, Party>

/**
 * The second item is the name under which the total stands in the active figures. Tax is missing
 * because its amount has a field of its own, activeTax.
 */
const WITHHELD: [summary: string, total: string, party: Party][] = [
  ['代扣养老保险', '养老保险', PARTIES.pension],
  ['代扣职业年金', '职业年金', PARTIES.annuity],
  ['代扣医疗保险', '医保大病统筹', PARTIES.insurance],
  ['代扣失业保险', '失业保险', PARTIES.insurance],
  ['代扣住房公积金', '住房公积金', PARTIES.housingFund],
]

/**
 * The part completes two texts: 养老 gives the summary 代扣保险补缴（养老） and the name of the total, 保险补缴养老.
 */
const ARREARS: [part: string, party: Party][] = [
  ['养老', PARTIES.pension],
  ['年金', PARTIES.annuity],
  ['医疗', PARTIES.insurance],
  ['失业', PARTIES.insurance],
]

/**
 * Spread into a line, this makes the export fill the difference columns with 0 and 无差异.
 */
const WITH_DIFFERENCE = { hasDifference: true }

/** The sheet 凭证. Its vouchers are dated the last day of the month in which they are made. */
export function buildVoucherSheet(
  figures: VoucherSheetInput,
  { includeSalaryVoucher = true, includeInsuranceVoucher = true } = {},
): ReportSheet {
  const salary = includeSalaryVoucher
    ? [...salaryFinancialEntries(figures), ...salaryBudgetEntries(figures)]
    : []
  // Without social security figures there is no insurance voucher, even when it is asked for.
  const insurance =
    includeInsuranceVoucher && figures.socialSecurity
      ? [...insuranceEntries(figures), ...schoolHireEntries(figures)]
      : []
  const lines = [
    ...salary.map((entry) => ({ ...entry, ...SALARY_VOUCHER })),
    ...insurance.map((entry) => ({ ...entry, ...INSURANCE_VOUCHER })),
  ]
  // The date follows the generation day: sheets made on 10 February 2025 are dated the 28th.
  const date = formatLocalDate(lastDayOfMonth(figures.today))
  return {
    name: '凭证',
    columns: [...VOUCHER_IMPORT_COLUMNS],
    rows: lines.map((line) => voucherLineToRow(line, date)),
  }
}

/** By the words of its largest line, which are also what a clerk calls the voucher. */
export function describeVouchers(rows: readonly ReportRow[]): string {
  // Finished rows have no field names, so the cells are found by their position in the column
  // list.
  const [date, subject, summary] = ['凭证日期', '会计科目编码', '摘要'].map((column) =>
    VOUCHER_IMPORT_COLUMNS.indexOf(column),
  )
  // Each of the two vouchers has a single line on the grant subject, its credit total. The
  // school-hired entries use other subjects and so add no name of their own.
  const totals = rows.filter((row) => row[subject] === SUBJECTS.grant[0])
  // The first seven characters of the date are the year and month, so rows from several months are
  // described separately.
  const byMonth = Map.groupBy(totals, (row) => String(row[date]).slice(0, 7))
  return Array.from(byMonth, ([month, ofMonth]) => {
    const names = distinct(ofMonth.map((row) => `“${row[summary]}”`))
    return `${formatMonthKeyZh(month)}的${names.join('和')}`
  }).join('；')
}

function salaryFinancialEntries(figures: VoucherSheetInput): Entry[] {
  const { basicActual, teachingAge, housing, performance, salaryVoucherInsurance } = figures
  // Adds back what is withheld, because basicActual is net of it. With 2,700 net and 300 withheld
  // the debit is 3,000, matched by credits of 2,700 for the grant and 300 for the payables.
  const wages = sumMoney([basicActual, teachingAge, housing, performance, salaryVoucherInsurance])
  const withheld = (summary: string, total: string, party: Party) =>
    credit(SUBJECTS.payables, summary, activeAmount(figures, total), party)
  // Arrears lines of zero are filtered out, while the regular withheld lines stay even at zero.
  return [
    debit(SUBJECTS.wages, '本月工资', wages, WITH_DIFFERENCE),
    debit(SUBJECTS.wages, '农村补贴', figures.ruralTotal, WITH_DIFFERENCE),
    debit(SUBJECTS.wages, '交通补贴', figures.traffic, WITH_DIFFERENCE),
    debit(SUBJECTS.subsidies, '遗补', figures.survivorTotal, WITH_DIFFERENCE),
    debit(SUBJECTS.subsidies, '退休房补', figures.retiredHousing, WITH_DIFFERENCE),
    credit(SUBJECTS.grant, '本月工资', figures.actualPay, WITH_DIFFERENCE),
    ...WITHHELD.map((line) => withheld(...line)),
    credit(SUBJECTS.payables, '代扣个人所得税', figures.activeTax, PARTIES.tax),
    ...ARREARS.map(([part, party]) =>
      withheld(`代扣保险补缴（${part}）`, `保险补缴${part}`, party),
    ).filter((entry) => entry.credit),
  ]
}

/**
 * The budget side records what is paid out, so the basic salary stays net and the withheld amounts
 * do not appear.
 */
function salaryBudgetEntries(figures: VoucherSheetInput): Entry[] {
  const { unit, retiredHousing } = figures
  const expenses: Expense[] = [
    ['基本工资', figures.basicActual, ECON.basicSalary],
    ['教龄津贴', figures.teachingAge, ECON.allowance],
    ['农村补贴', figures.ruralTotal, ECON.ruralAllowance],
    ['住房补贴', figures.housing, ECON.allowance],
    ['绩效工资', figures.performance, ECON.performance],
    ['交通补贴', figures.traffic, ECON.allowance],
    ['遗补', figures.survivorTotal, ECON.survivor],
  ]
  // The retired people's housing is left out of this total, since it is booked under other budget
  // codes with an income line of its own. Thus expense and income agree within each budget.
  const total = sumMoney(expenses.map(([, amount]) => amount))
  return [
    ...expenses.map((expense) => budgetExpense(expense, activeBudget(unit))),
    budgetIncome('本月工资', total, activeBudget(unit)),
    budgetExpense(['退休房补', retiredHousing, ECON.retirement], retiredBudget(unit)),
    budgetIncome('退休房补', retiredHousing, retiredBudget(unit)),
  ]
}

/** A share with a party was withheld from the salary; one without is the unit's own cost. */
function insuranceEntries(figures: VoucherSheetInput): Entry[] {
  // The school-hired staff's share is taken off first, because schoolHireEntries books it
  // separately.
  const regular = regularShareOf(figures)
  const declared = (...categories: InsuranceCategory[]) =>
    sumMoney(categories.map((category) => sumSocialItemCategory(regular, category)))
  // The optional party decides the financial subject. With one, the debit clears the payable that
  // the salary voucher credited; without one, it goes to wages as a cost. Personal shares are
  // classed as basic salary in the budget, as they are part of the pay.
  const shares: [...Expense, party?: Party][] = [
    ['养老保险（个人）', declared('养老保险个人'), ECON.basicSalary, PARTIES.pension],
    ['养老保险（单位）', declared('养老保险单位'), ECON.pension],
    ['职业年金（个人）', declared('职业年金个人'), ECON.basicSalary, PARTIES.annuity],
    ['职业年金（单位）', declared('职业年金单位'), ECON.annuity],
    ['医保（个人）', declared('医保个人'), ECON.basicSalary, PARTIES.insurance],
    ['医保（单位）', declared('医保单位'), ECON.medical],
    ['生育保险', declared('生育保险'), ECON.medical],
    ['工伤失业（个人）', declared('失业保险个人'), ECON.basicSalary, PARTIES.insurance],
    ['工伤失业(单位)', declared('工伤保险', '失业保险单位'), ECON.otherInsurance],
    ['住房公积金（个人）', regular.housingFund, ECON.basicSalary, PARTIES.housingFund],
    ['住房公积金（单位）', regular.housingFund, ECON.housingFund],
    ['个人所得税', regular.tax, ECON.basicSalary, PARTIES.tax],
  ]
  const budget = activeBudget(figures.unit)
  // The shares are used twice, once for the financial debits and once for the budget expenses. The
  // total is not summed from them but derived from insuranceVoucherTotal, so a share added or
  // dropped here alone would leave the voucher unbalanced.
  return [
    ...shares.map(([summary, amount, , party]) =>
      debit(party ? SUBJECTS.payables : SUBJECTS.wages, summary, amount, party ?? WITH_DIFFERENCE),
    ),
    credit(SUBJECTS.grant, '五险一金、个税等', regular.total, WITH_DIFFERENCE),
    ...shares.map(([summary, amount, econ]) => budgetExpense([summary, amount, econ], budget)),
    budgetIncome('五险一金、个税等', regular.total, budget),
  ]
}

function schoolHireEntries(figures: VoucherSheetInput): Entry[] {
  const { unit, socialSecurity } = figures
  const split = socialSecurity?.schoolHire
  const total = schoolHireTotalOf(split)
  // A missing split or a total of zero yields no entries, and the check of the unit is not
  // reached.
  if (!split || !total) return []
  // Throws for a unit that is not designated, which stops the whole sheet rather than leaving
  // these lines out.
  assertUnitMayBookSchoolHire(unit, split)

  const summary = '缴校聘本期保险、个税'
  const budget = { ...schoolHireBudget(unit), ...WITH_DIFFERENCE }
  const [econCode, econName] = ECON.schoolHire
  // The three debits are the parts of the total: 200 personal, 500 employer and 30 tax are matched
  // by a credit of 730. The budget pair then books the same 730 once more.
  return [
    debit(SUBJECTS.payables, '冲校聘个人保险代扣', split.personal, PARTIES.schoolHire),
    debit(SUBJECTS.wages, '缴校聘单位保险', split.employer),
    debit(SUBJECTS.taxPayable, '缴校聘个税', split.tax),
    credit(SUBJECTS.otherIncome, summary, total),
    debit(SUBJECTS.otherBudgetExpense, summary, total, { ...budget, econCode, econName }),
    credit(SUBJECTS.otherBudgetIncome, summary, total, budget),
  ]
}

function activeBudget(unit: UnitSettings): Budget {
  return {
    budgetCode: unit.budgetActiveCode,
    budgetName: '人员支出',
    functionCode: unit.functionCode,
    functionName: unit.schoolLevel,
    fundCode: '111',
    fundName: '一般公共预算资金',
  }
}

/**
 * The overrides must follow the spread. The budget name and the fund stay those of the active
 * staff.
 */
function retiredBudget(unit: UnitSettings): Budget {
  return {
    ...activeBudget(unit),
    budgetCode: unit.budgetRetiredCode,
    functionCode: unit.retiredFunctionCode,
    functionName: unit.retiredFunctionName,
  }
}

/**
 * Differs from the other budgets in its fund and function, which are fixed here; the project code
 * alone comes from the settings.
 */
export function schoolHireBudget(unit: UnitSettings): Budget {
  return {
    budgetCode: unit.schoolHireBudgetProjectCode,
    budgetName: '其他对个人和家庭补助',
    functionCode: '2050204',
    functionName: '高中教育',
    fundCode: '2',
    fundName: '财政专户管理资金',
  }
}

function budgetExpense([summary, amount, [econCode, econName]]: Expense, budget: Budget) {
  const details = { ...budget, ...WITH_DIFFERENCE, econCode, econName }
  return debit(SUBJECTS.budgetExpense, summary, amount, details)
}

/**
 * Unlike an expense, income carries no economic class, so those columns stay empty.
 */
function budgetIncome(summary: string, amount: number, budget: Budget) {
  return credit(SUBJECTS.budgetIncome, summary, amount, { ...budget, ...WITH_DIFFERENCE })
}

/**
 * The details are spread last, so a field named there would replace one set before it.
 */
function debit(
  [subjectCode, subjectName]: CodeAndName,
  summary: string,
  amount: number,
  details?: Partial<Entry>,
): Entry {
  return { subjectCode, subjectName, summary, debit: amount, ...details }
}

function credit(
  [subjectCode, subjectName]: CodeAndName,
  summary: string,
  amount: number,
  details?: Partial<Entry>,
): Entry {
  return { subjectCode, subjectName, summary, credit: amount, ...details }
}

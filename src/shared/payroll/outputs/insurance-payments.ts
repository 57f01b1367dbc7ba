/*
 * Turns the month's declared insurance, housing fund and tax into payment rows for the portal, and
 * explains payee problems in those rows. Each non-zero item becomes a row with an economic class,
 * a summary and a payee, and rows of like kind are then merged. The summary text carries meaning
 * after that: the merging, the descriptions and the later payee comparison all read the staff
 * group and the kind of payment back out of it. Its wording and the column positions must
 * therefore change together with the code that reads them.
 */
import { type UnitSettings, withPlainAccounts } from '../../app/settings.ts'
import { isSameName } from '../../identity.ts'
import { distinct } from '../../lists.ts'
import { withoutBlanks } from '../../text.ts'
import { type CodeAndName, ECONOMIC_CLASSES as ECON } from './economic-classes.ts'
import {
  type InsuranceCategory,
  normalizeInsuranceItemName,
  sumSocialItemCategory,
} from './insurance-items.ts'
import { type ReportRow, type ReportSheet, tableSheet } from './report.ts'
import { regularShareOf, type VoucherSheetInput } from './voucher-figures.ts'

type PaymentItem = [name: string, amount: number]
type Payee = [name: string, bank: string, account: string]

/**
 * The order of the keys is the order of the columns. The position constants below count from 0 in
 * it, so a column put in before 摘要 would shift them all.
 */
const COLUMN_WIDTHS = {
  '*单位代码': 12,
  '*单位名称': 18,
  '*部门经济科目代码': 14,
  '*部门经济科目名称': 18,
  摘要: 28,
  '*金额': 12,
  '*收款账户名称': 22,
  '*收款账户开户行': 22,
  '*收款账户账号': 22,
  经办人: 10,
  审核人: 10,
  支付业务类型: 14,
  确认不是政府采购项目支付: 22,
}
const SUMMARY_COLUMN = 4
const AMOUNT_COLUMN = 5
const PAYEE_COLUMNS = [6, 7, 8]
/**
 * Removes the bearer's side, so that 养老保险（个人） and 养老保险单位 both become 养老保险.
 */
const SIDES = /（个人）|（单位）|个人$|单位$/g

const DECLARED_ITEMS: InsuranceCategory[] = [
  '养老保险个人',
  '养老保险单位',
  '职业年金个人',
  '职业年金单位',
  '医保个人',
  '医保单位',
  '生育保险',
  '失业保险个人',
  '失业保险单位',
  '工伤保险',
]

/** The first that fits. A person's own share comes out of the basic salary. */
const CLASSES_BY_CATEGORY: [RegExp, CodeAndName][] = [
  [/个人/, ECON.basicSalary],
  [/公积金/, ECON.housingFund],
  [/职业年金/, ECON.annuity],
  [/养老/, ECON.pension],
  [/医疗|医保|大额|生育/, ECON.medical],
  [/失业|工伤/, ECON.otherInsurance],
]

/** The sheet 保险导入: the payments of insurance, housing fund and tax that the portal is to make. */
export function buildInsurancePaymentSheet(figures: VoucherSheetInput): ReportSheet {
  const { today } = figures
  const unit = withPlainAccounts(figures.unit)
  const prefix = `${stripCountyPrefixFromUnitName(unit.unitFullName)}${today.getMonth() + 1}月份`
  const rows = listInsurancePaymentItems(figures).map(([item, amount]) => [
    unit.unitImportCode.trim(),
    unit.unitFullName,
    ...economicCodeForPaymentItem(item),
    prefix + item,
    amount,
    ...payeeForPaymentItem(item, unit),
    ...['', '', '', '是'],
  ])
  return tableSheet('保险导入', COLUMN_WIDTHS, mergeInsurancePaymentRows(rows, prefix))
}

/**
 * What a clerk looks for in the portal's list: 实验小学3月份在职养老保险、住房公积金. Each kind stands there
 * once, whoever bears it.
 */
export function describePayments(rows: readonly ReportRow[]): string {
  const summaries = rows.map((row) => String(row[SUMMARY_COLUMN]).replace(SIDES, ''))
  // Groups by the text up to 在职 or 校聘, which is then written once before its kinds. A summary
  // without that pattern falls into the group with an empty prefix and is shown whole.
  const byStaff = Map.groupBy(
    summaries,
    (summary) => summary.match(/^.*?月份(在职|校聘)/)?.[0] ?? '',
  )
  return Array.from(byStaff, ([staff, ofStaff]) => {
    const kinds = ofStaff.flatMap((summary) => summary.slice(staff.length).split('、'))
    return staff + distinct(kinds).join('、')
  }).join('；')
}

/** The portal requires all three, and gets the payments only after the vouchers. */
export function describeMissingPayees(rows: readonly ReportRow[] = []): string[] {
  const incomplete = rows.filter((row) => PAYEE_COLUMNS.some((column) => !row[column]))
  if (!incomplete.length) return []
  return [
    `以下付款没有完整的收款账户：${describePayments(incomplete)}。请在「系统设置 → 单位信息」里填全缴存账户并保存，重新点“工资报账”后再推送`,
  ]
}

/** Tells of payments that are about to go up whether the unit has another payee for them by now. */
export function explainOtherPayees(
  rows: readonly ReportRow[] = [],
  unit: UnitSettings,
  isMonthClosed: boolean,
): string | undefined {
  // The payee is worked out afresh from the merged summary. This works because housing fund and
  // tax are not merged with other kinds, so their words are still there to choose the account by.
  const others = rows.filter((row) =>
    payeeForPaymentItem(String(row[SUMMARY_COLUMN]), unit).some(
      (detail, at) => !isSameName(detail, row[PAYEE_COLUMNS[at]]),
    ),
  )
  if (!others.length) return undefined
  // Not every close can be cancelled, and the payments wait in the portal until somebody pays them.
  const wayOn = isMonthClosed
    ? '请在推送后、付款前，到一体化改正收款账户'
    : '请先重新点“工资报账”，再推送新的报表'
  return `以下付款在报表里的收款账户，与「系统设置 → 单位信息」里的不同：${describePayments(others)}。继续推送，会付到报表里的账户。单位信息有误的，请改正后再推送；这次就要按单位信息付款的，${wayOn}。`
}

function stripCountyPrefixFromUnitName(unitFullName: string): string {
  return unitFullName.trim().replace(/^澄阜县/, '')
}

/**
 * School-hired staff are decided first, or their own shares would match 个人 and be booked to the
 * basic salary. For the others the order of the rules decides: 住房公积金个人 meets 个人 before 公积金, while
 * 住房公积金单位 goes on to the housing fund. An item that fits no rule gets an empty code and its own
 * name.
 */
function economicCodeForPaymentItem(item: string): CodeAndName {
  if (item.startsWith('校聘')) return ECON.schoolHire
  const category = withoutBlanks(normalizeInsuranceItemName(item))
  return CLASSES_BY_CATEGORY.find(([words]) => words.test(category))?.[1] ?? ['', item]
}

function payeeForPaymentItem(item: string, unit: UnitSettings): Payee {
  if (item.includes('公积金'))
    return [unit.housingPayeeName, unit.housingPayeeBank, unit.housingPayeeAccount]
  if (unit.taxPayeeSameAsSocial || !/个税|个人所得税/.test(item))
    return [unit.socialPayeeName, unit.socialPayeeBank, unit.socialPayeeAccount]
  // Each detail falls back by itself, so a unit that has filled in only the tax account number
  // still gets the name and bank of the social insurance payee.
  return [
    unit.taxPayeeName || unit.socialPayeeName,
    unit.taxPayeeBank || unit.socialPayeeBank,
    unit.taxPayeeAccount || unit.socialPayeeAccount,
  ]
}

/** Makes one payment of the rows of like items that have the same class and payee. */
export function mergeInsurancePaymentRows(rows: readonly ReportRow[], prefix: string): ReportRow[] {
  const payments = rows.map((row) => readPayment(row, prefix))
  // The sign is part of the key, so a refund is not netted against a payment. The rest of the row
  // is compared without summary and amount, which keeps different classes and payees apart. For
  // one payee, 养老保险个人 800 and 职业年金个人 400 become 养老保险、职业年金（个人） with 1200.
  const groups = Map.groupBy(payments, ({ cohort, side, family, cents, row }) =>
    JSON.stringify([cohort, side, family, Math.sign(cents), row.toSpliced(SUMMARY_COLUMN, 2)]),
  )
  return [...groups.values()].map((group) => {
    const { cohort, side, family, row } = group[0]
    const labels = distinct(group.map(({ label }) => label)).join('、')
    const what =
      cohort === '校聘' && family === '医疗等' ? `医保等四险${side}` : `${labels}（${side}）`
    const cents = group.reduce((sum, payment) => sum + payment.cents, 0)
    return row.with(SUMMARY_COLUMN, prefix + cohort + what).with(AMOUNT_COLUMN, cents / 100)
  })
}

function listInsurancePaymentItems(figures: VoucherSheetInput): PaymentItem[] {
  const regular = regularShareOf(figures)
  const { byItem = {}, tax = 0 } = figures.socialSecurity?.schoolHire ?? {}
  // The housing fund stands here twice with one amount, for the employee's and the unit's equal
  // shares. Items of school-hired staff keep their declared names behind the prefix 校聘, by which
  // later steps tell them apart.
  const items: PaymentItem[] = [
    ...DECLARED_ITEMS.map((item): PaymentItem => [item, sumSocialItemCategory(regular, item)]),
    ['住房公积金个人', regular.housingFund],
    ['住房公积金单位', regular.housingFund],
    ['个人所得税', regular.tax],
    ...Object.entries(byItem).map(([item, amount]): PaymentItem => [`校聘${item}`, amount]),
    ['校聘个人所得税', tax],
  ]
  return items.filter(([, amount]) => amount !== 0)
}

function readPayment(row: ReportRow, prefix: string) {
  const summary = String(row[SUMMARY_COLUMN])
  const exactCents = Number(row[AMOUNT_COLUMN]) * 100
  const cents = Math.round(exactCents)
  // Binary fractions need the tolerance: 0.29 * 100 gives 28.999999999999996 and passes as 29,
  // while 12.345 is half a cent off and fails. The negated comparison also rejects NaN, which a
  // plain "greater than" would let through.
  if (!summary.startsWith(prefix) || !(Math.abs(exactCents - cents) <= 0.0001))
    throw new Error('保险支付摘要或金额无效，不能汇总')
  const item = summary.slice(prefix.length)
  return {
    row,
    cents,
    cohort: item.startsWith('校聘') ? '校聘' : '在职',
    side: item.includes('个人') ? '个人' : '单位',
    family: familyOf(item),
    label: item.replace(/^校聘/, '').replace(SIDES, ''),
  }
}

/**
 * Housing fund, tax and unknown items are families of their own, so they merge only with rows of
 * the same item.
 */
function familyOf(item: string) {
  if (/公积金|所得税|个税/.test(item)) return item
  if (/养老|年金/.test(item)) return '养老年金'
  return /医疗|医保|工伤|失业|生育/.test(item) ? '医疗等' : item
}

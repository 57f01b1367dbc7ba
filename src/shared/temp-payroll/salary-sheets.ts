/** What goes into the month's reimbursement: the salary sheet and its vouchers. */

import { amountInWords } from '../amount-in-words.ts'
import type { UnitSettings } from '../app/settings.ts'
import { formatMoneyZh, roundCents, sumMoney } from '../money.ts'
import type { ReportSheet } from '../payroll/outputs/report.ts'
import { SCHOOL_HIRE_VOUCHER_NUMBER } from '../payroll/outputs/school-hire-sheets.ts'
import {
  VOUCHER_IMPORT_COLUMNS,
  type VoucherLine,
  voucherLineToRow,
} from '../payroll/outputs/voucher-line.ts'
import { schoolHireBudget } from '../payroll/outputs/voucher-sheet.ts'
import { isMonthKey, lastDayOf, periodOfKey, sixDigitMonth } from '../periods.ts'
import { amountOf, TEMPORARY_AMOUNT_FIELDS } from './fields.ts'
import { columnsFrom, type TemporaryReportSheet } from './report-sheet.ts'
import { computeSchoolHireReportTotals } from './report-totals.ts'
import type { TemporaryPayrollOutputSnapshot as Snapshot } from './snapshot.ts'

/**
 * Taken from the totals function, so a figure added there reaches both sheets and the voucher
 * without a second declaration.
 */
type Figures = ReturnType<typeof computeSchoolHireReportTotals>

/**
 * The reimbursement sheet and each voucher line state this same count, so the two documents agree.
 */
const ATTACHED_PAGES = 2

/** The other amounts get a column only in a month in which somebody has one. */
const ALWAYS_SHOWN = [
  'basicSalary',
  'otherSalary',
  'pension-enterprise',
  'medical-basic',
  'unemployment',
  'housing',
  'personalTax',
]

/**
 * The totals are computed once and handed to both sheets, so head count and sums cannot differ
 * between them.
 */
export function buildSchoolHireSalarySheets(snapshot: Snapshot): TemporaryReportSheet[] {
  const figures = computeSchoolHireReportTotals(snapshot)
  return [salarySheet(snapshot, figures), voucherSheet(snapshot, figures)]
}

/** The one line that joins the regular run's 报销凭证. */
export function buildSchoolHireReimbursementSheet(
  snapshot: Snapshot,
  reportPeriod: string,
  unitImportCode: string,
): ReportSheet {
  // The claim is for the gross amount; the deductions appear as the part not reimbursed and the
  // net as the amount really paid.
  const { rows, grossTotal, personalDeductionTotal, netTotal } =
    computeSchoolHireReportTotals(snapshot)
  // Two periods meet here: the document's date comes from the reporting month, while the purpose
  // text names the payroll month of the snapshot. Wages for March reported in April are dated
  // April and still read as March wages.
  const { year, month } = periodOfKey(reportPeriod)
  const cells = {
    项目: '校聘工资',
    报账单位: snapshot.unitName,
    报销金额: grossTotal,
    未报销金额: personalDeductionTotal,
    实际付款金额: netTotal,
    支付令: unitImportCode,
    同城转账: '',
    支付方式: '转账支票',
    用途: `发放${sixDigitMonth(snapshot.period)}校聘工资${rows.length}人\n应发${grossTotal.toFixed(2)}；个人代扣${personalDeductionTotal.toFixed(2)}；实发${netTotal.toFixed(2)}`,
    大写金额: amountInWords(grossTotal),
    年: year,
    月: month,
    日: lastDayOf(reportPeriod),
    未报销大写: amountInWords(personalDeductionTotal),
    附件页数: ATTACHED_PAGES,
  }
  // Headers and values come from one object, so the order in which its keys are written is the
  // column order of the sheet.
  return { name: '报销凭证', columns: Object.keys(cells), rows: [Object.values(cells)] }
}

/** The portal's voucher import; it has headers and no title. */
export function buildSchoolHireAccountingVoucher(
  snapshot: Snapshot,
  reportPeriod: string,
  unit: UnitSettings,
): TemporaryReportSheet {
  // The subject and party codes in accountingLines are fixed, so they are used for the one unit
  // named in the settings. A blank setting stops the run as well, even if the snapshot's unit name
  // is blank too.
  if (!unit.schoolHireUnitName || snapshot.unitName !== unit.schoolHireUnitName)
    throw new Error('当前单位没有经确认的校聘凭证编码，已停止生成')
  if (!isMonthKey(reportPeriod)) throw new Error('校聘凭证报账月份无效')
  const figures = computeSchoolHireReportTotals(snapshot)
  // accountingLines has credit lines for housing, the five insurances and personal tax, but none
  // for other deductions. Such an amount would leave the debit larger than the credits, so it is
  // refused here with a reason that the balance test below could not give.
  if (figures.deductionsBesideTax)
    throw new Error('其他个人扣款尚无经确认的挂账科目，已停止生成校聘凭证')
  assertNobodyOwes(figures)

  const families = accountingLines(snapshot, figures, unit)
  // Debits minus credits, where a line without one side counts it as 0. Rounding to cents keeps
  // floating-point remainders from passing for an imbalance.
  const balanceOf = (lines: VoucherLine[]) =>
    roundCents(lines.reduce((sum, { debit = 0, credit = 0 }) => sum + debit - credit, 0))
  // Each family is tested alone, since an excess in one could otherwise hide a shortage in the
  // other. A result other than 0 is truthy and stops the voucher.
  if (families.some(balanceOf)) throw new Error('校聘凭证借贷不平，已停止生成')
  // A last day has two digits in every month, so joining it to the month key needs no padding:
  // 2025-04 gives 2025-04-30.
  const date = `${reportPeriod}-${lastDayOf(reportPeriod)}`
  // Lines without an amount, such as housing in a month when nobody pays it, are dropped. They add
  // nothing to either side, so the balance tested above still holds.
  const lines = families.flat().filter(({ debit, credit }) => debit || credit)
  // The headers are the first row, ahead of the lines. The money columns below are counted from 0,
  // so 5 and 6 are the sixth and seventh.
  const rows = [[...VOUCHER_IMPORT_COLUMNS], ...lines.map((line) => voucherLineToRow(line, date))]
  return { name: '凭证', rows, moneyColumns: [5, 6], groups: [], notes: [] }
}

/** In the sum a negative net pay would be taken off what the others get. */
function assertNobodyOwes({ rows }: Figures) {
  // A net pay of exactly 0 passes. All rows below it are collected before the error is thrown, so
  // one message names everybody to be corrected.
  const owing = rows.filter(({ totals }) => totals.netPay < 0)
  if (!owing.length) return
  const people = owing.map(({ name, totals }) => `${name} ${formatMoneyZh(totals.netPay)}`)
  throw new Error(
    `校聘工资实发不能为负数：${people.join('、')}。请在校聘工资中补上应发工资，或改正个人代扣，再重新生成`,
  )
}

/** The financial lines and the budget lines; each family balances by itself. */
function accountingLines(
  { period }: Snapshot,
  figures: Figures,
  unit: UnitSettings,
): VoucherLine[][] {
  // The gross debit must equal the four credits of the first family: 5000 gross against 300
  // housing, 500 insurance, 20 tax and 4180 net. The second family has the net, 4180, on both
  // sides, so the withheld amounts stay out of the budget lines.
  const { grossTotal, netTotal, housing, fiveInsurances, totals } = figures
  const budget = schoolHireBudget(unit)
  // The details are spread last, so a summary given there replaces the default one. The
  // withholding lines rely on this to say what was withheld.
  const line = (subjectCode: string, subjectName: string, details: Partial<VoucherLine>) => ({
    voucherNo: SCHOOL_HIRE_VOUCHER_NUMBER,
    attachmentCount: ATTACHED_PAGES,
    summary: `发放${sixDigitMonth(period)}校聘工资`,
    subjectCode,
    subjectName,
    ...details,
  })
  const owed = (credit: number, summary: string, partyCode: string, partyName: string) =>
    line('2307', '其他应付款', { credit, summary, partyCode, partyName })
  return [
    [
      line('500101', '工资福利费用', { debit: grossTotal }),
      owed(housing, '扣校聘个人公积金', '001030', '校聘公积金'),
      owed(fiveInsurances, '扣校聘个人五险', '001031', '校聘养老医疗工伤失业险'),
      line('210207', '应交个人所得税', { credit: totals.personalTax, summary: '扣校聘个税' }),
      line('410102', '其他事业收入', { credit: netTotal }),
    ],
    [
      line('7201010103', '其他资金支出', {
        debit: netTotal,
        ...budget,
        econCode: '30199',
        econName: '其他工资福利支出',
      }),
      line('61010202', '非专项资金收入', { credit: netTotal, ...budget }),
    ],
  ]
}

/**
 * Six descriptive cells open each row, so the money columns start at index 6, counted from 0. The
 * chosen fields and the three closing totals follow: with seven fields shown, the money fills ten
 * columns, 6 to 15. A cell added at the front must move that start and the blanks of the total
 * row.
 */
function salarySheet({ unitName, period }: Snapshot, figures: Figures): TemporaryReportSheet {
  const { rows, grossTotal, personalDeductionTotal, netTotal } = figures
  const month = sixDigitMonth(period)
  // The employer's insurance is excluded before the list of fixed columns is consulted, so a key
  // on that list cannot bring it in. For the other fields neither null nor 0 opens a column; one
  // row with a different amount does.
  const fields = TEMPORARY_AMOUNT_FIELDS.filter(
    (field) =>
      field.group !== 'employerInsurance' &&
      (ALWAYS_SHOWN.includes(field.key) || rows.some((row) => amountOf(row, field))),
  )
  // Headers, cells and sums all walk the same field list, which keeps each sum under its own
  // column. An amount not stated counts as 0 here and is shown as 0 in the row.
  const sums = fields.map((field) => sumMoney(rows.map((row) => amountOf(row, field) ?? 0)))
  return {
    name: '校聘工资表',
    rows: [
      [`${unitName} ${month} 校聘工资表`],
      [
        '序号',
        '姓名',
        '业务年度',
        '月份',
        '银行账号',
        '岗位',
        ...fields.map(({ label }) => label),
        '应发工资',
        '个人代扣',
        '实发工资',
      ],
      ...rows.map((row, index) => [
        ...[index + 1, row.name, periodOfKey(period).year, month, row.bankAccount, row.jobTitle],
        ...fields.map((field) => amountOf(row, field) ?? 0),
        ...[row.reportGrossPay, row.reportPersonalDeduction, row.totals.netPay],
      ]),
      ['合计', '', '', '', '', '', ...sums, grossTotal, personalDeductionTotal, netTotal],
    ],
    moneyColumns: columnsFrom(6, fields.length + 3),
    groups: [],
    notes: [
      '应发工资－个人代扣＝实发工资。已扣个人五险和公积金的工资先加回已扣金额还原应发，再统一列示个人代扣，不重复减少实发。',
    ],
  }
}

/**
 * The deduction lines break down the total that follows them and are not added to it again. The
 * amount in words is the net pay here, whereas the reimbursement sheet writes out the gross. The
 * head count has its own column, so the first line leaves the amount blank.
 */
function voucherSheet({ unitName, period }: Snapshot, figures: Figures): TemporaryReportSheet {
  return {
    name: '校聘工资报销凭证',
    rows: [
      [`${unitName} 校聘工资报销凭证`],
      ['摘要', '人数', '金额（元）'],
      [`发放 ${sixDigitMonth(period)} 校聘工资`, figures.rows.length, ''],
      ['应发工资合计', '', figures.grossTotal],
      ['个人五险代扣', '', figures.fiveInsurances],
      ['个人公积金代扣', '', figures.housing],
      ['个人所得税代扣', '', figures.totals.personalTax],
      ['其他个人扣款', '', figures.deductionsBesideTax],
      ['个人代扣合计', '', figures.personalDeductionTotal],
      ['实发工资合计', '', figures.netTotal],
      ['实际支付金额大写', '', amountInWords(figures.netTotal)],
      ['经办人：', '审核人：', '审批人：'],
    ],
    moneyColumns: [2],
    groups: [],
    notes: [
      '应发工资－个人代扣＝实发工资；各项个人代扣为代扣合计的明细，不重复相加。',
      '个人五险、公积金加回应发后统一列示代扣，不重复减少实发。保险缴纳按实际缴款业务另行办理。',
    ],
  }
}

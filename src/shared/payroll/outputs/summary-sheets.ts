/** The four sheets that are printed and filed with the month's vouchers. */

import { sumMoney } from '../../money.ts'
import { formatPeriodZh, periodOfDate } from '../../periods.ts'
import type { RetiredHousingListRow } from '../tables/salary-aggregates.ts'
import { type InsuranceCategory, sumSocialItemCategory } from './insurance-items.ts'
import type { MonthFigures } from './month-figures.ts'
import { formatVoucherAmount } from './reimbursement-vouchers.ts'
import { columnLetters, type ReportRow, type ReportSheet } from './report.ts'
import { activeAmount } from './voucher-figures.ts'

/**
 * These headers match the three cells that debit and credit return: item, debit amount, credit
 * amount.
 */
const ACCOUNT_HEADERS = ['项目', '借方金额', '贷方金额']
const UNIT_LINE = `（自动生成表）${' '.repeat(28)}单位：元`

/** 自动生成: the payments, the financial accounts and the budget accounts side by side. */
export function buildAccountingSummarySheet(figures: MonthFigures): ReportSheet {
  // basicActual is already net of what is withheld, while the other amounts are gross. So the
  // insurance has to be added back wherever a gross figure is needed.
  const { basicActual, teachingAge, housing, performance, traffic, ruralTotal } = figures
  const { survivorTotal, retiredHousing } = figures
  const wages = sumMoney([basicActual, teachingAge, housing, performance])
  const others = sumMoney([traffic, ruralTotal, survivorTotal, retiredHousing])
  const paid = sumMoney([wages, others])
  // The gross total: with 8,000 paid and 1,000 withheld, booked is 9,000. It is printed on both
  // sides of 合计 without adding up the lines above, so a line added there must also be reflected
  // here.
  const booked = sumMoney([paid, figures.salaryVoucherInsurance])

  // These eight payments fill rows 5 to 12 and put the total on row 13, which the merge A13:C13
  // expects. Another payment would move the total away from that merge.
  const payments = [
    ['基本工资', basicActual],
    ['教龄津贴、交通补贴', sumMoney([teachingAge, traffic])],
    ['基础性绩效', performance],
    ['乡镇补贴（含边远）', ruralTotal],
    ['住房补贴', housing],
    ['遗属补助', survivorTotal],
    ['退休人员房补', retiredHousing],
    ['合同教师', 0],
  ].map(([item, amount], index) => [index + 1, item, '其他应解汇款', amount])
  // The first line adds the withheld amounts back to the net wages, and the credits then split the
  // same gross between the withheld items and the pay. Fourteen lines and the total fill rows 5 to
  // 19.
  const financial = [
    debit('付基本工资、津补贴、绩效等', sumMoney([wages, figures.salaryVoucherInsurance])),
    debit('付交通补贴', traffic),
    debit('付农村工作补贴(含边远)', ruralTotal),
    debit('付遗属补助发放', survivorTotal),
    debit('付退休人员房补', retiredHousing),
    debit('付合同教师工资', 0),
    credit('代扣养老保险', activeAmount(figures, '养老保险')),
    credit('代扣职业年金', activeAmount(figures, '职业年金')),
    credit('代扣医疗保险', activeAmount(figures, '医保大病统筹')),
    credit('代扣失业保险', activeAmount(figures, '失业保险')),
    credit('代扣住房公积金', activeAmount(figures, '住房公积金')),
    credit('代扣个人所得税', figures.activeTax),
    credit('代扣保险补缴', activeAmount(figures, '保险补缴')),
    credit('付工资', paid),
    ['合计', booked, booked],
  ]
  // Here nothing withheld is booked, so both sides come to what is paid out. The four empty rows
  // make this list as long as the financial one, so that both totals stand on row 19.
  const budget = [
    debit('付基本工资', basicActual),
    debit('付教龄津贴', teachingAge),
    debit('付农村补贴（含边远）', ruralTotal),
    debit('付住房补贴', housing),
    debit('付绩效工资', performance),
    debit('付交通补贴', traffic),
    debit('付遗属补助', survivorTotal),
    debit('付退休人员房补', retiredHousing),
    debit('付合同教师', 0),
    credit('付工资', paid),
    ...[[], [], [], []],
    ['合计', paid, paid],
  ]

  // The title is printed twice, in A1 and in F1, because the payments and the accounts are two
  // tables on one page.
  const title = titleOf(figures, '工资发放汇总表')
  const left = [
    [title],
    ['', '', `${' '.repeat(7)}（自动生成表）${' '.repeat(16)}单位：元`],
    [],
    ['序号', '项目', '账户', '金额'],
    ...payments,
    ['合计：', '', '', paid],
  ]
  // The block widths 5 and 4 each include an empty last column, E and I, as a narrow gap between
  // the tables. Widths, heights and merges are fixed to 12 columns and 19 rows, so they must
  // change together with the lists.
  return printedSheet('自动生成', {
    rows: sideBySide(
      [5, left],
      [4, [[title], [UNIT_LINE], ['财务会计'], ACCOUNT_HEADERS, ...financial]],
      [3, [[], [], ['预算会计'], ACCOUNT_HEADERS, ...budget]],
    ),
    columnWidths: [5.16, 16.5, 19.5, 27.75, 1.25, 25.5, 8.5, 11.5, 1.5, 26.5, 9, 9],
    rowHeights: [27, null, null, 21, ...Array(15).fill(13.15)],
    merges: ['A1:D1', 'F1:L1', 'C2:D2', 'F2:L2', 'F3:H3', 'J3:L3', 'I3:I19', 'A13:C13'],
  })
}

export function buildPayrollSummarySheet(figures: MonthFigures): ReportSheet {
  const { monthPayable, withheld } = figures
  const active = (name: string) => activeAmount(figures, name)
  // The keys become the header row and the values the row below it, so their shared order keeps
  // them aligned. The 13 entries fill columns A to M.
  const spent = {
    '在职\n人数': figures.activeCount,
    '基本\n工资': active('应发基础工资'),
    '教龄\n津贴': figures.teachingAge,
    '农村\n补贴': figures.ruralTotal,
    '住房\n补贴': figures.housing,
    '基础性\n绩效工资': figures.performance,
    '交通\n补贴': figures.traffic,
    '遗补\n人数': figures.survivorCount,
    '遗补\n金额': figures.survivorTotal,
    '退休\n房补': figures.retiredHousing,
    '民办合同\n人数': 0,
    '民办合同\n金额': 0,
    '其中在职\n补发数': sumMoney([active('基本补发'), active('绩效补发')]),
  }
  // Order matters here: the first five entries are spread over A to J, and the last three take K,
  // L and M. That makes 13 columns again, like the row of spending above.
  const deducted = {
    '养老\n保险': active('养老保险'),
    '职业\n年金': active('职业年金'),
    '医保\n大病统筹': active('医保大病统筹'),
    '失业\n保险': active('失业保险'),
    '住房\n公积金': active('住房公积金'),
    个税: figures.regularTax,
    '保险\n补缴': active('保险补缴'),
    小计: withheld,
  }
  // The first five deductions take two columns each.
  const spread = (cells: ReportRow) => cells.flatMap((cell, at) => (at < 5 ? [cell, ''] : cell))
  // The closing sentence takes its net pay from the two other amounts: 9,000 payable less 1,000
  // withheld gives 8,000.
  const [gross, kept, net] = [monthPayable, withheld, monthPayable - withheld].map(
    formatVoucherAmount,
  )
  // The merges name rows by number: 8 and 9 hold the spread deductions, 10 the closing sentence. A
  // row inserted above them needs the merges and the row heights moved too.
  return printedSheet('工资汇总', {
    rows: [
      [titleOf(figures, '工资汇总表')],
      [...Array(12).fill(''), '单位：人、元'],
      ['财政补助支出'],
      Object.keys(spent),
      Object.values(spent),
      [],
      ['代扣款'],
      spread(Object.keys(deducted)),
      spread(Object.values(deducted)),
      [`本月应发：${gross}，  代扣未发：${kept}，  实发：${net}。`],
    ],
    columnWidths: [7, 11, 9, 9, 9, 11, 9, 7, 10, 10, 9, 10, 11],
    rowHeights: [29.65, 17.25, 22, 36, 24, 8, 22, 34, 24, 23],
    merges: [
      ...['A1:M1', 'A3:M3', 'A7:M7', 'A10:M10'],
      ...['A8:B8', 'C8:D8', 'E8:F8', 'G8:H8', 'I8:J8'],
      ...['A9:B9', 'C9:D9', 'E9:F9', 'G9:H9', 'I9:J9'],
    ],
  })
}

export function buildInsuranceDetailSheet(figures: MonthFigures): ReportSheet {
  // Adds up several categories of the social security file, so that one printed line can cover
  // both the personal and the unit's share.
  const declared = (...categories: InsuranceCategory[]) =>
    sumMoney(categories.map((category) => sumSocialItemCategory(figures.socialSecurity, category)))
  // The unit pays the same housing fund as the person, so one withheld total serves both lines:
  // 300 withheld is printed as 300 and 300.
  const housingFund = activeAmount(figures, '住房公积金')
  // These eight lines end both halves unchanged. The credit is the month's ready total, not a sum
  // of the debits, so it agrees with them only while the lines cover all that the total contains.
  const inBoth = [
    debit('住房公积金（个人）', housingFund),
    debit('住房公积金（单位）', housingFund),
    debit('个税', figures.insuranceTax),
    debit('补缴养老保险', 0),
    debit('补缴职业年金', 0),
    debit('补缴医保、工伤失业等', 0),
    credit('付五险一金、个税等（零余额）', figures.insuranceVoucherTotal),
    credit(`付补交各类保险等（${figures.unit.insuranceDepositAccountTail}银行存款）`, 0),
  ]
  // Personal and unit shares are joined here, and unemployment and work injury insurance share one
  // line.
  const financial = [
    debit('养老保险', declared('养老保险个人', '养老保险单位')),
    debit('职业年金', declared('职业年金个人', '职业年金单位')),
    debit('医保', declared('医保个人', '医保单位')),
    debit('生育保险', declared('生育保险')),
    debit('工伤失业', declared('失业保险个人', '失业保险单位', '工伤保险')),
  ]
  // The same categories as in the financial half, split by who bears them, so both halves add up
  // to the same amount. With nine lines instead of five this half reaches row 21, and the other
  // ends in four empty rows.
  const budget = [
    debit('养老保险（个人）', declared('养老保险个人')),
    debit('养老保险（单位）', declared('养老保险单位')),
    debit('职业年金（个人）', declared('职业年金个人')),
    debit('职业年金（单位）', declared('职业年金单位')),
    debit('医保等（个人）', declared('医保个人')),
    debit('医保等（单位）', declared('医保单位')),
    debit('生育保险', declared('生育保险')),
    debit('工伤失业（个人）', declared('失业保险个人')),
    debit('工伤失业（单位）', declared('失业保险单位', '工伤保险')),
  ]
  return printedSheet('五险一金', {
    rows: [
      [titleOf(figures, '五险一金明细')],
      [UNIT_LINE],
      ...sideBySide(
        [4, [['财务会计'], ACCOUNT_HEADERS, ...financial, ...inBoth]],
        [3, [['预算会计'], ACCOUNT_HEADERS, ...budget, ...inBoth]],
      ),
    ],
    columnWidths: [25.75, 9.16, 8, 1.75, 26.25, 9.16, 9.16],
    rowHeights: [27, null, 22.5, 21, ...Array(17).fill(null)],
    merges: ['A1:G1', 'A2:G2', 'A3:C3', 'E3:G3', 'D3:D21'],
  })
}

/**
 * Lists one row per person in the order given, then a row of totals. An empty list still yields
 * the title, the headers and the total row.
 */
export function buildRetiredHousingSheet(
  figures: MonthFigures,
  people: readonly RetiredHousingListRow[],
): ReportSheet {
  // The order must follow the last four headers, since both the people's rows and the totals are
  // built from it.
  const amounts = ['housing', 'backpay', 'payable', 'actualPay'] as const
  return printedSheet('退休房补', {
    rows: [
      [titleOf(figures, '退休教师房补')],
      ['序号', '姓名', '证件号码', '住房补贴', '补发工资', '应发工资小计', '实发合计'],
      ...people.map((person, index) => [
        index + 1,
        person.name,
        person.idCard,
        ...amounts.map((amount) => person[amount]),
      ]),
      [
        '合计',
        '',
        '',
        ...amounts.map((amount) => sumMoney(people.map((person) => person[amount]))),
      ],
    ],
    columnWidths: [6, 12, 22, 12, 12, 14, 14],
    merges: ['A1:G1'],
  })
}

/**
 * The number of column widths decides how many columns the sheet has; the column letters and the
 * length of the rows follow from it.
 */
function printedSheet(
  name: string,
  layout: Pick<ReportSheet, 'rows' | 'merges' | 'rowHeights'> & { columnWidths: number[] },
): ReportSheet {
  const { length } = layout.columnWidths
  const rows = layout.rows.map((row) => padded(row, length))
  // The padded rows come after the spread layout, or its unpadded ones would replace them.
  return { name, columns: columnLetters(length), showColumnHeader: false, ...layout, rows }
}

/**
 * Joins the blocks line by line, as long as the longest of them. If one has 13 rows and another
 * 19, the first contributes blank cells for the last six lines, which keeps the blocks to its
 * right in their columns.
 */
function sideBySide(...blocks: [width: number, rows: ReportRow[]][]): ReportRow[] {
  const length = Math.max(...blocks.map(([, rows]) => rows.length))
  return Array.from({ length }, (_, line) =>
    blocks.flatMap(([width, rows]) => padded(rows[line] ?? [], width)),
  )
}

/**
 * Cells beyond the length are dropped and absent ones become empty text; an amount of 0 stays 0.
 */
function padded(row: ReportRow, length: number): ReportRow {
  return Array.from({ length }, (_, column) => row[column] ?? '')
}

/**
 * The period in the title is the month of the generation day.
 */
function titleOf({ unit, today }: MonthFigures, subject: string) {
  return unit.unitFullName + formatPeriodZh(periodOfDate(today)) + subject
}

/**
 * The other side is left empty rather than 0, so a printed 0 is a real amount of nothing.
 */
function debit(item: string, amount: number): ReportRow {
  return [item, amount, '']
}

function credit(item: string, amount: number): ReportRow {
  return [item, '', amount]
}

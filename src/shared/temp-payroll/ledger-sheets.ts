/** The full record of a version, in five sheets. */

import { roundCents } from '../money.ts'
import type { ReportCell } from '../payroll/outputs/report.ts'
import {
  amountOf,
  COVERAGE_LABELS,
  fieldPath,
  TEMPORARY_AMOUNT_FIELDS,
  TEMPORARY_AMOUNT_SOURCE_LABELS,
  TEMPORARY_BASE_FIELDS,
  TEMPORARY_PROFILE_FIELDS,
  type TemporaryAmountField,
} from './fields.ts'
import type { TemporaryPayrollFunding } from './funding.ts'
import { COVERAGE_KEYS } from './insurance-kinds.ts'
import { type ColumnGroup, columnsFrom, type TemporaryReportSheet } from './report-sheet.ts'
import type { TemporaryAmountGroup, TemporaryPayrollRow, TemporaryPayrollTotals } from './row.ts'
import type { TemporaryPayrollOutputSnapshot as Snapshot } from './snapshot.ts'

/**
 * One column of the detail sheet: its heading, the cell for a person and the ready cell of the sum
 * row. Only columns that show a single stored amount have a field; it leads to the source of each
 * cell, which sums and the net basis lack.
 */
interface ValueColumn {
  label: string
  group: ColumnGroup
  cellOf(row: TemporaryPayrollRow): ReportCell
  total: ReportCell
  field?: TemporaryAmountField
}

type TotalKey = keyof TemporaryPayrollTotals['complete']

/**
 * The keys must match those of the amount fields, as the summary sheet finds amounts by them; a
 * key with no match in a group shows as 不适用.
 */
const INSURANCE_LABELS = {
  'pension-enterprise': '企业职工养老',
  'medical-basic': '基本医疗',
  'medical-large': '大额医疗',
  unemployment: '失业保险',
  injury: '工伤保险',
  maternity: '生育保险',
  housing: '住房公积金',
}

/**
 * The order of the builders is the order of the sheets. The personnel sheet takes no notice of
 * includeEmployer, so bases and coverage flags are shown there either way.
 */
export function buildTemporaryLedgerSheets(
  snapshot: Snapshot,
  includeEmployer: boolean,
): TemporaryReportSheet[] {
  return [
    buildTemporaryPayrollDetailSheet,
    buildTemporaryPayrollInsuranceSummarySheet,
    buildTemporaryPayrollFundingSheet,
    buildTemporaryPayrollPersonnelSheet,
    buildTemporaryPayrollSourceNotesSheet,
  ].map((build) => build(snapshot, includeEmployer))
}

export function shownAmountFields(includeEmployer: boolean) {
  return TEMPORARY_AMOUNT_FIELDS.filter(
    ({ group }) => includeEmployer || group !== 'employerInsurance',
  )
}

export function sourceOf(row: TemporaryPayrollRow, field: TemporaryAmountField) {
  return row.amountSources[fieldPath(field)]
}

function buildTemporaryPayrollDetailSheet(
  snapshot: Snapshot,
  includeEmployer: boolean,
): TemporaryReportSheet {
  const { unitName, period, version, rows } = snapshot
  // One person with a pre-tax net amount is enough to add the column for everybody and to switch
  // the first note; people without one then read 按明细计算.
  const hasNetBasis = rows.some(({ preTaxNetPay }) => preTaxNetPay !== null)
  const columns = detailColumns(snapshot, includeEmployer, hasNetBasis)
  // Keys are row and column of the finished sheet, counted from 0. Title and heading come before
  // the first person, serial number and name before the first value column, so the first person's
  // first value is "2:2".
  const sources = rows.flatMap((row, index) =>
    columns.flatMap(({ field }, column) =>
      field ? [[`${index + 2}:${column + 2}`, sourceOf(row, field)]] : [],
    ),
  )
  return {
    name: '临时人员工资明细',
    rows: [
      [`${unitName} ${period} 临时人员工资明细（第 ${version} 版）`],
      ['序号', '姓名', ...columns.map(({ label }) => label), '备注'],
      ...rows.map((row, index) => [
        index + 1,
        row.name,
        ...columns.map(({ cellOf }) => cellOf(row)),
        row.remark,
      ]),
      ['合计', '', ...columns.map(({ total }) => total), ''],
    ],
    moneyColumns: columnsFrom(2, columns.length),
    groups: ['identity', 'identity', ...columns.map(({ group }) => group), 'remark'],
    sources: Object.fromEntries(sources),
    notes: [
      hasNetBasis
        ? '填写扣五险后个税前金额的人员：实发＝该金额－个税－明确额外扣款（公积金按是否已扣处理）；个人五险仅列示，不再扣除。应发不由净额反推。未填该金额的人员沿用明细算法。'
        : '应发合计为工资收入之和；代扣合计为个人保险及其他个人代扣之和；实发工资＝应发合计－代扣合计。',
      ...(includeEmployer ? ['单位承担独立列示，不从个人实发中扣减。'] : []),
    ],
  }
}

function detailColumns(
  snapshot: Snapshot,
  includeEmployer: boolean,
  hasNetBasis: boolean,
): ValueColumn[] {
  const amounts = (group: Exclude<TemporaryAmountGroup, 'bases'>) =>
    fieldsOf(group).map(
      (field): ValueColumn => ({
        field,
        label: field.label,
        group: group === 'employerInsurance' ? 'employer' : group,
        cellOf: (row) => amountOrSourceLabel(row, field),
        total: sumAmountFieldsLabel(snapshot, [field]),
      }),
    )
  // Row and sheet sums are taken from the snapshot's totals, not added up from the cells shown, so
  // leaving out the employer columns does not alter them.
  const total = (label: string, key: TotalKey, group: ColumnGroup = 'totals'): ValueColumn => ({
    label,
    group,
    cellOf: (row) => totalLabel(row.totals, key),
    total: totalLabel(snapshot.totals, key),
  })
  const netBasis: ValueColumn = {
    label: '扣五险后个税前金额',
    group: 'earnings',
    cellOf: (row) => row.preTaxNetPay ?? '按明细计算',
    total: '按人员口径',
  }
  return [
    ...(hasNetBasis ? [netBasis] : []),
    ...amounts('earnings'),
    total('应发合计', 'grossPay'),
    ...amounts('personalInsurance'),
    ...amounts('otherDeductions'),
    total('代扣合计', 'deductionTotal'),
    total('实发工资', 'netPay'),
    ...(includeEmployer
      ? [...amounts('employerInsurance'), total('单位承担合计', 'employerTotal', 'employer')]
      : []),
  ]
}

function buildTemporaryPayrollInsuranceSummarySheet(
  snapshot: Snapshot,
  includeEmployer: boolean,
): TemporaryReportSheet {
  // 不适用 means that the group has no such field at all, as for injury on the personal side; an
  // amount that somebody has not filled in gives a partial sum instead.
  const sumOf = (group: TemporaryAmountGroup, kind: string) => {
    const fields = fieldsOf(group).filter(({ key }) => key === kind)
    return fields.length ? sumAmountFieldsLabel(snapshot, fields) : '不适用'
  }
  const table = [
    ['险种', '个人金额', '单位金额'],
    ...Object.entries(INSURANCE_LABELS).map(([kind, label]) => [
      label,
      sumOf('personalInsurance', kind),
      sumOf('employerInsurance', kind),
    ]),
  ]
  // Drops the kinds without a personal field, which are injury and maternity, and then cuts off
  // the employer column. The heading row passes the filter because its second cell is 个人金额.
  const personalOnly = table
    .filter(([, personal]) => personal !== '不适用')
    .map((row) => row.slice(0, 2))
  return {
    name: '五险一金汇总',
    rows: [
      [`${snapshot.period} 五险一金已存明细汇总`],
      ...(includeEmployer ? table : personalOnly),
    ],
    moneyColumns: includeEmployer ? [1, 2] : [1],
    groups: includeEmployer ? ['', '', 'employer'] : [],
    notes: [
      '金额取本版本逐人已存明细；大额医疗按标准推算的核对观察值未加入本表，也未增加工资代扣。',
      '参保状态与基数另见人员及参保资料；基数仅留存，不参与本表金额计算。',
    ],
  }
}

function buildTemporaryPayrollFundingSheet(
  snapshot: Snapshot,
  includeEmployer: boolean,
): TemporaryReportSheet {
  // Funding texts are shown as stored; a blank one reads 待配置.
  const line = (part: keyof TemporaryPayrollFunding, basis: string, amount: ReportCell) => {
    const { fundNature, budgetProject, paymentChannel } = snapshot.funding[part]
    const attributes = [fundNature, budgetProject, paymentChannel].map((text) =>
      text.trim() ? text : '待配置',
    )
    return [
      { salary: '工资', insurance: '社保', housing: '公积金' }[part],
      basis,
      amount,
      ...attributes,
    ]
  }
  const share = (part: 'insurance' | 'housing', basis: string, group: TemporaryAmountGroup) => {
    // Both tests must agree: for the part housing only the key "housing" stays, for insurance
    // everything but it. Each amount of the group thus lands in exactly one of the two parts.
    const fields = fieldsOf(group).filter(({ key }) => (key === 'housing') === (part === 'housing'))
    const isShown = includeEmployer || group !== 'employerInsurance'
    return isShown ? [line(part, basis, sumAmountFieldsLabel(snapshot, fields))] : []
  }
  return {
    name: '资金归属',
    rows: [
      [`${snapshot.period} 资金归属与金额构成`],
      ['业务', '金额口径', '本版本金额', '资金性质', '预算项目', '付款渠道'],
      line('salary', '应发合计', totalLabel(snapshot.totals, 'grossPay')),
      line('salary', '实发工资', totalLabel(snapshot.totals, 'netPay')),
      ...share('insurance', '个人社保代扣', 'personalInsurance'),
      ...share('insurance', '单位社保承担', 'employerInsurance'),
      ...share('housing', '个人公积金', 'personalInsurance'),
      ...share('housing', '单位公积金', 'employerInsurance'),
    ],
    moneyColumns: [2],
    groups: [],
    notes: [
      '个人代扣已包含在应发中，以上口径分别列示，不将这些行相加作为成本或付款总额。',
      '资金配置按本版本原文列示；经济科目及正式支付格式需另有依据，本报告不能作为财政支付导入文件。',
    ],
  }
}

/**
 * The money columns start at 15, counted from 0, because 1 serial number, 8 profile fields and 6
 * coverage flags come first. A column added before the bases must move that number.
 */
function buildTemporaryPayrollPersonnelSheet({ period, rows }: Snapshot): TemporaryReportSheet {
  // Null is kept apart from false, so that an unknown flag does not read as not taking part.
  const flagLabel = (flag: unknown) => (typeof flag === 'boolean' ? (flag ? '是' : '否') : '未确认')
  return {
    name: '人员及参保资料',
    rows: [
      [`${period} 人员及参保资料`],
      [
        '序号',
        ...TEMPORARY_PROFILE_FIELDS.map(({ label }) => label),
        ...COVERAGE_KEYS.map((key) => `${COVERAGE_LABELS[key]}参保`),
        ...TEMPORARY_BASE_FIELDS.map(({ label }) => label),
      ],
      ...rows.map((row, index) => [
        index + 1,
        ...TEMPORARY_PROFILE_FIELDS.map(({ key }) => row[key]),
        ...COVERAGE_KEYS.map((key) => flagLabel(row.coverage[key])),
        ...TEMPORARY_BASE_FIELDS.map((field) => amountOf(row, field) ?? '未填'),
      ]),
    ],
    moneyColumns: columnsFrom(15, TEMPORARY_BASE_FIELDS.length),
    groups: [],
    notes: ['证件号码与银行账号按文本保留。未确认参保状态不等于未参保；未填基数不等于零。'],
  }
}

function buildTemporaryPayrollSourceNotesSheet(
  { period, rows }: Snapshot,
  includeEmployer: boolean,
): TemporaryReportSheet {
  // Lists the amounts whose source is missing or legacy, restricted to the amount fields that the
  // detail sheet shows. The serial number is the position in the snapshot's rows and so agrees
  // with that sheet.
  const doubts = rows.flatMap((row, index) =>
    shownAmountFields(includeEmployer)
      .filter((field) => ['missing', 'legacy'].includes(sourceOf(row, field)))
      .map((field) => [
        index + 1,
        row.name,
        field.label,
        amountOrSourceLabel(row, field),
        TEMPORARY_AMOUNT_SOURCE_LABELS[sourceOf(row, field)],
      ]),
  )
  return {
    name: '来源说明',
    rows: [
      [`${period} 金额来源待确认项`],
      ['序号', '姓名', '项目', '已存值', '来源'],
      ...(doubts.length ? doubts : [['', '', '本次可见金额无待补或旧来源项目', '', '']]),
    ],
    moneyColumns: [3],
    groups: [],
    notes: [
      '“待补”是缺失金额；“旧数据未确认”表示历史值缺少可恢复的来源信息；明确填写的零显示 0.00。',
      '“已填小计”只合计已有金额，不能视为完整核定额。† 表示该金额来自尚未确认的旧数据。',
    ],
  }
}

function fieldsOf(group: TemporaryAmountGroup) {
  return TEMPORARY_AMOUNT_FIELDS.filter((field) => field.group === group)
}

/**
 * Shows the number when there is one, 0 included, and otherwise the word for its source, such as
 * 待补.
 */
function amountOrSourceLabel(row: TemporaryPayrollRow, field: TemporaryAmountField): ReportCell {
  return amountOf(row, field) ?? TEMPORARY_AMOUNT_SOURCE_LABELS[sourceOf(row, field)]
}

/**
 * Unknown amounts add nothing, but one of them, or one legacy source, marks the whole sum as
 * partial: 100, null and 50.5 give 已填小计 150.50. Rounding comes once, after adding, to remove the
 * errors of binary fractions. With no rows the sum is 0 and complete.
 */
function sumAmountFieldsLabel({ rows }: Snapshot, fields: readonly TemporaryAmountField[]) {
  const cells = rows.flatMap((row) =>
    fields.map((field) => ({ amount: amountOf(row, field), source: sourceOf(row, field) })),
  )
  return partialTotalLabel(
    roundCents(cells.reduce((sum, { amount }) => sum + (amount ?? 0), 0)),
    cells.every(({ amount, source }) => amount !== null && source !== 'legacy'),
  )
}

function totalLabel(totals: TemporaryPayrollTotals, key: TotalKey) {
  return partialTotalLabel(totals[key], totals.complete[key])
}

/**
 * A complete sum stays a number; a partial one becomes text, so the cell is no longer numeric.
 */
function partialTotalLabel(amount: number, isComplete: boolean): ReportCell {
  return isComplete ? amount : `已填小计 ${amount.toFixed(2)}`
}

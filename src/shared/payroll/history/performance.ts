/*
 * Turns two months of stored salary records into the rows, counts and warnings of a performance
 * pay sheet. `performanceMonthOf` runs once for each month and narrows its records to eligible
 * people; `comparePerformanceMonths` then takes both results. There the people are keyed by
 * identity number, which sorts them into stayers, leavers and newcomers, and each group has its
 * own row builder on top of `performancePayrollRow`. Warnings travel with the months and gather in
 * one list along the way.
 */
import { normalizeIdCardKey } from '../../identity.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import { readNumber } from '../../numbers.ts'
import { type Period, payrollPeriodKey } from '../../periods.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import type { HistorySalaryRecordInput } from './history.ts'

export interface PerformancePayrollRequest {
  firstPeriod: Period
  secondPeriod: Period
}

export interface PerformancePayrollResult extends PerformanceCounts {
  ok: true
  filePath: string
  rowCount: number
}

interface PerformanceCounts {
  /** In both months; `changedCount` of them with another post salary. */
  matchedCount: number
  changedCount: number
  /** Only in the second month, so missing from the first. */
  firstMissingCount: number
  secondMissingCount: number
  firstEligibleCount: number
  secondEligibleCount: number
  firstExcludedCount: number
  secondExcludedCount: number
  warnings: string[]
}

interface PerformancePerson {
  name: string
  idCard: string
  jobSalary: number
  salaryLevel: number
  postAllowance: number
  livingAllowance: number
  /**
   * Absent when the cell holds no readable number; the row then shows a blank and sorts behind the
   * numbered ones.
   */
  departmentSequence?: number
}

export interface PerformanceMonth {
  period: Period
  unitName: string
  /**
   * May still hold repeated or empty identity numbers, which the comparison sorts out.
   */
  people: PerformancePerson[]
  /**
   * Counted before the filter for category and batch, so that the comparison can work out how many
   * were excluded.
   */
  sourceRecordCount: number
  warnings: string[]
}

/** The columns of the sheet in their order. */
export const PERFORMANCE_COLUMN_WIDTHS = {
  序号: 8,
  姓名: 12,
  证件号码: 24,
  岗位工资: 12,
  薪级工资: 12,
  小计: 12,
  岗位津贴: 12,
  生活补贴: 12,
  农村学校教师补贴: 20,
  月标准小计: 14,
  计发月份: 10,
  全年金额: 12,
  备注: 16,
}

export type PerformancePayrollRow = Record<keyof typeof PERFORMANCE_COLUMN_WIDTHS, string | number>

const FULL_YEAR_MONTHS = 12
const NEWCOMER_MONTHS = 4

export function performanceMonthOf(
  period: Period,
  records: readonly HistorySalaryRecordInput[],
): PerformanceMonth {
  // The unit name comes from an eligible record if there is one, else from the first record at
  // all, and is empty for a month without records.
  const eligible = records.filter(isPerformancePayRecord)
  return {
    period,
    unitName: (eligible[0] ?? records[0])?.unitName ?? '',
    people: eligible.map(personOf),
    sourceRecordCount: records.length,
    warnings: [
      `${payrollPeriodKey(period)} 已使用本地历史工资信息表：工资类别为“事业”的001基本工资批次 ${eligible.length} 人，排除 ${records.length - eligible.length} 条其他类别或批次记录`,
    ],
  }
}

/** The category 事业 in the basic batch 001; the portal's default batch "1" is not that one. */
function isPerformancePayRecord(record: HistorySalaryRecordInput): boolean {
  // Digits may stand before the category, so 01事业 passes, but nothing may follow it. The record's
  // own category and batch count only where none of these cells holds text.
  const category = firstText(record, [
    '工资类别名称',
    '工资类别',
    'saltype_name',
    'saltype_codename',
  ])
  const batch = firstText(record, ['工资批次编码', 'salbatch_id', 'salbatchid'])
  return (
    /^\d*事业$/.test(withoutBlanks(category ?? record.salaryCategory)) &&
    (batch ?? record.batchId.trim()) === '001'
  )
}

/** Rows without a number of months are left to the user to work out. */
export function comparePerformanceMonths(
  first: PerformanceMonth,
  second: PerformanceMonth,
  statusByIdCard: ReadonlyMap<string, string>,
): PerformanceCounts & { rows: PerformancePayrollRow[] } {
  // A fresh list, so the months keep theirs unchanged; both normalizing calls append to it.
  const warnings = [...first.warnings, ...second.warnings]
  const earlier = normalizePerformancePeople(first, '第一份', warnings)
  const later = normalizePerformancePeople(second, '第二份', warnings)
  // A pair without `after` is a leaver. Both maps are keyed by the normalized number, so a
  // differently written number still finds its partner.
  const pairs = [...earlier.values()].map((before) => ({ before, after: later.get(before.idCard) }))
  const stayed = pairs.filter(({ after }) => after)
  const newcomers = [...later.values()].filter(({ idCard }) => !earlier.has(idCard))
  const rows = [
    ...pairs.flatMap(({ before, after }) =>
      after
        ? rowsOfStayer(before, after)
        : [rowOfLeaver(before, statusByIdCard.get(before.idCard))],
    ),
    ...newcomers.map(performancePayrollNewcomerRow),
  ]
  // The sort is stable, so the two rows of a changed person keep first month before second.
  // Excluded counts are taken after normalizing and so include repeats and people without a
  // number: 100 records with 60 eligible, one of them a repeat, give 59 eligible and 41 excluded.
  return {
    rows: rows.sort((a, b) => sequenceOf(a) - sequenceOf(b)),
    matchedCount: stayed.length,
    changedCount: stayed.filter(({ before, after }) => before.jobSalary !== after?.jobSalary)
      .length,
    firstMissingCount: newcomers.length,
    secondMissingCount: pairs.length - stayed.length,
    firstEligibleCount: earlier.size,
    secondEligibleCount: later.size,
    firstExcludedCount: first.sourceRecordCount - earlier.size,
    secondExcludedCount: second.sourceRecordCount - later.size,
    warnings,
  }
}

/**
 * All names are tried in `values` before any in `rawValues`. The result is undefined, not empty,
 * when no cell has text, which is what lets callers fall back with `??`.
 */
function firstText({ values, rawValues }: HistorySalaryRecordInput, names: readonly string[]) {
  return [values, rawValues]
    .flatMap((cells) => names.map((name) => toTrimmedText(cells[name])))
    .find(Boolean)
}

function personOf({ name, idCard, values }: HistorySalaryRecordInput): PerformancePerson {
  const amount = (field: string) => roundMoney(parseNumberLoose(values[field]))
  return {
    name: name.trim(),
    idCard: normalizeIdCardKey(idCard),
    jobSalary: amount('岗位工资'),
    salaryLevel: amount('薪级工资'),
    postAllowance: amount('岗位津贴'),
    livingAllowance: amount('生活补贴'),
    departmentSequence: readNumber(values.部门内序号),
  }
}

/** By identity number; of a repeated one the later figures stand at the earlier place. */
function normalizePerformancePeople(month: PerformanceMonth, label: string, warnings: string[]) {
  const people = new Map<string, PerformancePerson>()
  // People without a number are dropped without a warning; the empty key would otherwise merge
  // them into one person.
  for (const person of month.people.filter(({ idCard }) => idCard)) {
    if (people.has(person.idCard))
      warnings.push(
        `${payrollPeriodKey(month.period)} ${label}：${person.name || person.idCard} 证件号码重复，已保留最后一条`,
      )
    people.set(person.idCard, person)
  }
  return people
}

function rowsOfStayer(before: PerformancePerson, after: PerformancePerson) {
  // The post salary alone decides. If just the salary level moves from 300 to 350, the person
  // still gets one full-year row, with the first month's 300.
  if (before.jobSalary === after.jobSalary)
    return [performancePayrollRow(before, FULL_YEAR_MONTHS, '')]
  // The second row borrows the first month's sequence; with its own it could sort away from its
  // partner.
  return [before, { ...after, departmentSequence: before.departmentSequence }].map((person) =>
    performancePayrollRow(person, undefined, '晋级/小档'),
  )
}

function rowOfLeaver(person: PerformancePerson, status = '') {
  // The order of the words matters: a status that holds both gives 退休. An unknown person or
  // another status gives 缺失.
  const remark = ['退休', '调出'].find((word) => status.includes(word)) ?? '缺失'
  return performancePayrollRow(person, undefined, remark)
}

function performancePayrollNewcomerRow(person: PerformancePerson): PerformancePayrollRow {
  // Allowances of 1000 and 500 give 1500 a month and 6000 for the 4 months; the base pay cells are
  // blanked because the sheet shows none for newcomers.
  const row = performancePayrollRow(person, NEWCOMER_MONTHS, '新进/调入')
  return { ...row, 岗位工资: '', 薪级工资: '', 小计: '' }
}

function performancePayrollRow(
  person: PerformancePerson,
  months: number | undefined,
  remark: string,
): PerformancePayrollRow {
  const basePay = sumMoney([person.jobSalary, person.salaryLevel])
  const monthlyStandard = sumMoney([person.postAllowance, person.livingAllowance])
  // Without `months` the three cells that depend on it stay blank. Over 12 months, 2000.10 and
  // 800.20 make a base pay of 2800.30, which is rounded up to 2801, while the yearly allowance is
  // rounded as money.
  return {
    序号: person.departmentSequence ?? '',
    姓名: person.name,
    证件号码: person.idCard,
    岗位工资: person.jobSalary,
    薪级工资: person.salaryLevel,
    小计: months ? Math.ceil((basePay / 12) * months) : '',
    岗位津贴: person.postAllowance,
    生活补贴: person.livingAllowance,
    农村学校教师补贴: '',
    月标准小计: monthlyStandard,
    计发月份: months ?? '',
    全年金额: months ? roundMoney(monthlyStandard * months) : '',
    备注: remark,
  }
}

function sequenceOf({ 序号 }: PerformancePayrollRow): number {
  return typeof 序号 === 'number' ? 序号 : Number.MAX_SAFE_INTEGER
}

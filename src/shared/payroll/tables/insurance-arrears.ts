/** The part of a person's 补扣工资 that is confirmed to be insurance paid late, and so no tax. */

import { normalizeIdCardKey } from '../../identity.ts'
import { parseJsonRecord } from '../../json.ts'
import { parseNumberLoose, roundMoney } from '../../money.ts'
import { isMonthKey, payrollPeriodKey } from '../../periods.ts'
import { isTextLike, toTrimmedText } from '../../text.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  hasField,
  idCardBatchKey,
  type SalaryRow,
  type SalaryTable,
} from './salary-people.ts'

export const SALARY_WRITEBACK_CLASSIFICATION_KIND = 'monthly-payroll.deduction-classification'

/**
 * The names drive the type and the loops that add, total, check and compare a split. A part added
 * here must also get its zero in emptyInsuranceSplit.
 */
const INSURANCE_PARTS = ['pension', 'annuity', 'medical', 'unemployment'] as const

export type InsuranceSplit = Record<(typeof INSURANCE_PARTS)[number], number>

/**
 * One person in one batch of the month. An entry that has passed parsing has an amount equal to
 * the sum of its four parts, to the cent.
 */
export interface InsuranceArrearsEntry {
  idCard: string
  batchCode: string
  name: string
  sourceRow: number
  amount: number
  insurance: InsuranceSplit
}

export interface InsuranceArrearsClassification {
  version: 1
  unitName: string
  period: string
  sourceName: string
  sourceSha256: string
  entries: InsuranceArrearsEntry[]
}

/** The entries of the stored classifications that apply to 在职工资 as it stands. */
export function selectConfirmedInsuranceArrears(
  classificationTexts: readonly string[],
  unitName: string,
  active: SalaryTable,
): InsuranceArrearsEntry[] {
  for (const field of ['证件号码', '工资批次编码', '业务年度', '月份', '补扣工资'])
    if (!hasField(active, field)) throw new Error(`保险补缴核对缺少工资字段：${field}`)
  const periods = new Set(active.rows.map(periodKeyOfRow))
  // Newest row for each person and batch, under the key that the entries are looked up by. An
  // older row of the same batch can't vouch for an entry.
  const currentRows = new Map(
    groupCurrentRowsByPerson(active.rows).flatMap(({ idCard, rows }) =>
      rows.map((row) => [idCardBatchKey(idCard, batchCodeOfRow(row)), row] as const),
    ),
  )

  const accepted = new Map<string, InsuranceArrearsEntry>()
  // Each text is parsed before the first is compared with unit and month, so a malformed
  // classification stops the run even if it belongs to another unit.
  for (const classification of classificationTexts.map(parseInsuranceArrearsClassification)) {
    if (classification.unitName !== unitName || !periods.has(classification.period)) continue
    for (const entry of classification.entries) {
      const key = idCardBatchKey(entry.idCard, entry.batchCode)
      const [row, earlier] = [currentRows.get(key), accepted.get(key)]
      if (!row) throw new Error(`保险补缴依据中的${entry.name}在本期工资中不存在，请核对人员和批次`)
      // The same entry may come from several texts and still counts once, because the map holds
      // one per person and batch. Only a differing one is a conflict.
      if (earlier && !isSameEntry(earlier, entry))
        throw new Error(`${entry.name}存在冲突的保险补缴分类，请核对操作记录`)
      // Called for its error alone: the amount must fit into 补扣工资 of this very row, not just into
      // the person's sum over all batches.
      splitBackpayTaxAndInsurance(parseNumberLoose(row.补扣工资), entry.amount)
      accepted.set(key, entry)
    }
  }
  return [...accepted.values()]
}

function parseInsuranceArrearsClassification(text: string): InsuranceArrearsClassification {
  const record = parseJsonRecord(text)
  const isComplete =
    record?.version === 1 &&
    isTextLike(record.unitName, /\S/) &&
    isMonthKey(record.period) &&
    isTextLike(record.sourceName, /\S/) &&
    isTextLike(record.sourceSha256, /^[\da-f]{64}$/i) &&
    Array.isArray(record.entries) &&
    record.entries.length > 0
  if (!isComplete) throw new Error('保险补缴分类依据不完整，请核对操作记录')

  // The cast vouches for the header only; the entries are unchecked until the loop below has gone
  // through them.
  const classification = record as unknown as InsuranceArrearsClassification
  const keys = new Set<string>()
  for (const entry of classification.entries) {
    // isSoundEntry has to come first: it turns away null and entries without a number or batch
    // code, from which no key could be built.
    if (!isSoundEntry(entry) || keys.has(idCardBatchKey(entry.idCard, entry.batchCode)))
      throw new Error(`保险补缴分类重复或金额不一致：${toTrimmedText(entry?.name) || '未知人员'}`)
    keys.add(idCardBatchKey(entry.idCard, entry.batchCode))
  }
  return classification
}

/** Without a batch code, over all batches of the person. */
export function sumConfirmedInsuranceForPerson(
  entries: readonly InsuranceArrearsEntry[],
  idCard: string,
  batchCode?: string,
): InsuranceSplit {
  // Only the argument is normalised. The entries' numbers are compared as they stand, so they must
  // already be in the normalised form.
  const key = normalizeIdCardKey(idCard)
  return entries
    .filter((entry) => entry.idCard === key && entry.batchCode === (batchCode ?? entry.batchCode))
    .reduce((sum, entry) => addInsuranceSplit(sum, entry.insurance), emptyInsuranceSplit())
}

export function splitBackpayTaxAndInsurance(backDeduction: number, insurance: number) {
  // Zero insurance passes with any finite deduction, even a negative one, and all of it is then
  // tax. Otherwise 350 with 100 insured gives 250 tax, while 350.01 against 350 throws.
  const isCovered = insurance === 0 || (insurance > 0 && insurance <= backDeduction)
  if (!Number.isFinite(backDeduction) || !isCovered)
    throw new Error('补扣工资不足以对应已确认保险补缴，已停止生成，请核对金额')
  return { tax: roundMoney(backDeduction - insurance), insurance }
}

export function emptyInsuranceSplit(): InsuranceSplit {
  return { pension: 0, annuity: 0, medical: 0, unemployment: 0 }
}

/**
 * Returns a new split and leaves both arguments as they were. Rounding after each addition keeps
 * binary fractions from piling up over many entries.
 */
export function addInsuranceSplit(split: InsuranceSplit, other: InsuranceSplit): InsuranceSplit {
  const sum = emptyInsuranceSplit()
  for (const part of INSURANCE_PARTS) sum[part] = roundMoney(split[part] + other[part])
  return sum
}

export function insuranceSplitTotal(split: InsuranceSplit): number {
  return roundMoney(INSURANCE_PARTS.reduce((sum, part) => sum + split[part], 0))
}

/**
 * Each part must be a non-negative whole number of cents, so 100.005 fails. With the amount above
 * zero, a split of nothing but zeros fails too.
 */
function isSoundEntry(entry: InsuranceArrearsEntry | null) {
  const isCents = (part: number) => Number.isFinite(part) && part >= 0 && roundMoney(part) === part
  return (
    !!entry?.insurance &&
    isTextLike(entry.idCard, /^\d{17}[\dX]$/) &&
    typeof entry.batchCode === 'string' &&
    isTextLike(entry.name, /\S/) &&
    Number.isInteger(entry.sourceRow) &&
    entry.sourceRow >= 1 &&
    entry.amount > 0 &&
    INSURANCE_PARTS.every((part) => isCents(entry.insurance[part])) &&
    insuranceSplitTotal(entry.insurance) === entry.amount
  )
}

/**
 * The amount needs no comparison, as it equals the sum of the parts in both; number and batch
 * already agree through the key.
 */
function isSameEntry(a: InsuranceArrearsEntry, b: InsuranceArrearsEntry) {
  return (
    a.name === b.name &&
    a.sourceRow === b.sourceRow &&
    INSURANCE_PARTS.every((part) => a.insurance[part] === b.insurance[part])
  )
}

function periodKeyOfRow(row: SalaryRow) {
  return payrollPeriodKey({
    year: parseNumberLoose(row.业务年度),
    month: parseNumberLoose(row.月份),
  })
}

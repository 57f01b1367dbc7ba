/** What past months deducted too little or too much. It is only worked out, never written. */

import { isSameName } from '../../identity.ts'
import { parseJsonRecord } from '../../json.ts'
import { sum } from '../../lists.ts'
import { roundCentsHalfAway } from '../../money.ts'
import type { InsuranceFinalResult } from '../../payroll/outputs/report.ts'
import { readPersonalAmount } from './texts.ts'
import {
  type ArrearsSummaryRow,
  type AssessedValues,
  type AssessmentDetailRow,
  PERSONAL_INSURANCE_FIELDS,
  type PersonMonth,
} from './types.ts'

/**
 * One stored salary record of a person and month. valuesJson is JSON text whose keys are salary
 * fields, and a month paid in several batches has several such records.
 */
export interface AssessmentHistoryRecord extends PersonMonth {
  id: number
  valuesJson: string
  /** Of the record's month. */
  rawComplete: number
}

/** One person's month: the records of all its batches against the assessed amounts. */
export function compareHistoryMonth(
  person: PersonMonth,
  assessed: AssessedValues | undefined,
  records: readonly AssessmentHistoryRecord[],
  finalResults: readonly InsuranceFinalResult[],
): { rows: AssessmentDetailRow[]; blockers: string[] } {
  const { name, month } = person
  // rawComplete counts as a flag, so 0 fails. One incomplete record or one with another name
  // blocks all fields of the month, because a sum over part of the batches would look like too
  // small a deduction.
  const isComplete = records.every((record) => record.rawComplete && isSameName(record.name, name))
  if (!assessed || !records.length || !isComplete)
    return { rows: [], blockers: [`${name} ${month} 缺完整历史工资或该月核定标准`] }

  const paid = records.map(({ valuesJson }) => parseJsonRecord(valuesJson))
  // Only the month is matched here, so the caller has to pass the results of this person alone.
  const arranged = finalResults
    .filter(({ status }) => status !== 'cancelled')
    .flatMap(({ details }) => details.filter((detail) => detail.month === month))
  const rows: AssessmentDetailRow[] = []
  const blockers: string[] = []
  for (const field of PERSONAL_INSURANCE_FIELDS) {
    const newValue = assessed[field]
    // An unreadable amount becomes NaN and not 0, so that it blocks the field below instead of
    // passing for a month without deduction.
    const oldValue = sumOf(paid.map((values) => readPersonalAmount(values?.[field]) ?? Number.NaN))
    const details = arranged.filter((detail) => detail.field === field)
    // An arranged detail remembers the deducted sum it was worked out from. If that differs from
    // today's sum, its amount no longer fits and the field is blocked.
    const isDoubtful =
      Number.isNaN(oldValue) || details.some(({ historyDeducted }) => historyDeducted !== oldValue)
    if (newValue === undefined || isDoubtful) {
      blockers.push(`${name} ${month} ${field}历史金额缺失或异常`)
      continue
    }
    // Assessed 120 against 100 deducted gives a difference of 20. With 15 already arranged, 5
    // remains. A negative result is money to give back.
    const difference = roundCentsHalfAway(newValue - oldValue)
    const remaining = sumOf([difference, ...details.map(({ amount }) => -amount)])
    const amounts = { oldValue, newValue, difference, remaining }
    rows.push({ ...person, field, ...amounts, batchCode: '历史所有批次合计', historical: true })
  }
  return { rows, blockers }
}

/** Months of one person offset each other; people never do. */
export function summarizeArrears(rows: readonly AssessmentDetailRow[]): ArrearsSummaryRow[] {
  // Rows of the current month and of temporary staff have historical false and must not count as
  // arrears.
  const historical = rows.filter((row) => row.historical)
  return Array.from(
    Map.groupBy(historical, (row) => row.idCard),
    ([idCard, own]) => {
      const net = sumOf(own.map(({ remaining }) => remaining))
      const { name } = own[0]
      return { idCard, name, net, arrears: Math.max(net, 0), refund: Math.max(-net, 0) }
    },
  )
}

/**
 * The two sides are added apart: one person with net 50 and another with net -30 give arrears 50
 * and refund 30, not 20.
 */
export function totalArrears(summary: readonly ArrearsSummaryRow[]) {
  return {
    arrears: sumOf(summary.map(({ arrears }) => arrears)),
    refund: sumOf(summary.map(({ refund }) => refund)),
  }
}

function sumOf(amounts: readonly number[]) {
  return roundCentsHalfAway(sum(amounts))
}

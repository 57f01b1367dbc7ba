/** What the month's school-hired payroll may have wrong when the declared headcounts differ from it. */

import { sixDigitMonth } from '../../periods.ts'
import { insuranceKind } from '../../temp-payroll/insurance-kinds.ts'
import { type TemporaryPayrollRow, temporaryRowHasInsurance } from '../../temp-payroll/row.ts'
import { listNames } from '../../text.ts'
import type { CohortItem } from './declaration-cohorts.ts'

export function explainHeadcounts(
  items: readonly CohortItem[],
  schoolRows: readonly TemporaryPayrollRow[],
  period: string,
): string[] {
  const ledger = `“校聘工资”${sixDigitMonth(period)}`
  const insuredFor = (item: CohortItem['item']) =>
    schoolRows.filter((row) => temporaryRowHasInsurance(row, insuranceKind(item)))
  const namesOf = (rows: readonly TemporaryPayrollRow[]) => listNames(rows.map(({ name }) => name))
  const causes: string[] = []

  const surplus = findSurplus(items)
  if (surplus)
    causes.push(
      `${ledger}中参保的有 ${namesOf(insuredFor(surplus.item))}，比申报多 ${surplus.count} 人。已经离开的人，请在其中删除后重试；导入新的工资表不会删除原有的人`,
    )

  const large = insuredFor('medical-large')
  const withoutLarge = insuredFor('medical-basic').filter((row) => !large.includes(row))
  if (withoutLarge.length && items.some(lacksLargeMedical))
    causes.push(
      `${namesOf(withoutLarge)} 有基本医疗，没有大额医疗。请在${ledger}中逐人编辑，在“补充资料与旧字段”中填写大额医疗个人和大额医疗单位，并从基本医疗个人和基本医疗单位中减去同样的金额，再重试`,
    )
  return causes
}

/**
 * Kinds that regular staff have too tell of the school-hired only where these have none of their own.
 * A kind that is not declared at all tells nothing: one office's data may be missing from the file.
 */
function findSurplus(items: readonly CohortItem[]) {
  const insured = items.filter((item) => item.temporaryHeadcount && item.declaredHeadcount)
  const own = insured.filter(({ activeHeadcount }) => !activeHeadcount)
  return (own.length ? own : insured)
    .filter(({ headcountMatched }) => !headcountMatched)
    .map(({ item, temporaryHeadcount, activeHeadcount = 0, declaredHeadcount }) => ({
      item,
      count: temporaryHeadcount + activeHeadcount - declaredHeadcount,
    }))
    .find(({ count }) => count > 0)
}

function lacksLargeMedical(item: CohortItem) {
  const expected = item.temporaryHeadcount + (item.activeHeadcount ?? 0)
  return item.item === 'medical-large' && item.declaredHeadcount > expected
}

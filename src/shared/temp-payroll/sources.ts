/*
 * Marks where each amount of a row came from and computes the row's totals afresh. A row is paired
 * with its earlier self by row index and person together, so one that moved to another index is
 * stamped as new. The amounts of both are then compared path by path, and new rows are returned
 * while the given ones stay unchanged.
 */
import { amountOf, fieldPath, TEMPORARY_AMOUNT_AND_BASE_FIELDS } from './fields.ts'
import { temporaryPersonKey } from './people.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryPayrollRow,
  type TemporaryRowContent,
} from './row.ts'

/** An amount that did not change keeps its source, so one typed cent relabels nothing else. */
export function stampTemporaryAmountSources(
  rows: readonly TemporaryRowContent[],
  source: 'imported' | 'manual',
  previousRows: readonly TemporaryPayrollRow[],
): TemporaryPayrollRow[] {
  const pairKey = (row: TemporaryRowContent) => `${row.rowIndex} ${temporaryPersonKey(row).key}`
  const previousByKey = new Map(previousRows.map((row) => [pairKey(row), row]))
  return rows.map((row) => {
    const previous = previousByKey.get(pairKey(row))
    const before = previous && amountsByPath(previous)
    const amountSources: TemporaryPayrollRow['amountSources'] = {}
    // If only the tax changes from 20 to 25 by hand, the tax becomes manual and the salary stays
    // imported. Clearing it to null makes it missing.
    for (const [path, amount] of amountsByPath(row))
      if (previous && before?.get(path) === amount)
        amountSources[path] = previous.amountSources[path]
      else amountSources[path] = amount === null ? 'missing' : source
    return { ...row, amountSources, totals: computeTemporaryPayrollRowTotals(row) }
  })
}

function amountsByPath(row: TemporaryRowContent): Map<string, number | null> {
  return new Map(
    TEMPORARY_AMOUNT_AND_BASE_FIELDS.map((field) => [fieldPath(field), amountOf(row, field)]),
  ).set('preTaxNetPay', row.preTaxNetPay)
}

/** The tax withheld in the ledger, held against the tax file. */

import { isSameName, normalizeIdCardKey } from '../identity.ts'
import { roundMoney } from '../money.ts'
import type { ParsedTaxFile, TaxFileRow } from '../payroll/sources/sources.ts'
import type { TemporaryPayrollOutputRequest } from './outputs.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryPayrollRow,
  type TemporaryRowContent,
} from './row.ts'

/**
 * A row that compareTaxes goes through ends as matched, unmatched or blocked. The differences are
 * the part of the matched rows whose tax changes.
 */
export interface TaxComparison {
  matchedCount: number
  differences: {
    rowIndex: number
    name: string
    oldTax: number
    newTax: number
    oldNet: number
    newNet: number
  }[]
  /** They keep their own tax. */
  unmatched: { rowIndex: number; name: string; reason: string }[]
  warnings: string[]
  blockers: string[]
}

export interface TemporaryTaxReview extends TaxComparison {
  reviewId: string
  period: string
  reportPeriod: string
  version: number
  sourceFileName: string
}

export interface TemporaryTaxConfirmation extends TemporaryPayrollOutputRequest {
  taxReviewId: string
  selectedTaxRowIndexes: number[]
  confirmUnmatched: boolean
}

export function compareTaxes(
  rows: readonly TemporaryPayrollRow[],
  tax: ParsedTaxFile,
): TaxComparison {
  const result = emptyTaxComparison()
  const keyOf = ({ idCard }: { idCard: string }) => normalizeIdCardKey(idCard)
  // Both sides are grouped, not merely indexed, so a number that occurs twice in either is noticed
  // instead of one row silently replacing the other.
  const [declared, paid] = [Map.groupBy(tax.rows, keyOf), Map.groupBy(rows, keyOf)]
  if (tax.missingIdCards.length)
    result.warnings.push(`个税表有${tax.missingIdCards.length}行缺少证件号码，不能按姓名回填。`)

  for (const row of rows) {
    const { rowIndex, name } = row
    const taxRows = declared.get(keyOf(row)) ?? []
    // No reason means exactly one tax row was found, which is what makes taking the first one
    // below sound.
    const reason = whyUnmatched(row, paid.get(keyOf(row))?.length ?? 0, taxRows)
    if (reason) result.unmatched.push({ rowIndex, name, reason })
    else compareRow(result, row, taxRows[0].taxAmount)
  }
  return result
}

export function comparisonWithoutTaxFile(
  rows: readonly TemporaryPayrollRow[],
  unreadableFiles: readonly string[],
): TaxComparison {
  // The warning is there even when there are no rows, so needsAcknowledgement is true for this
  // result in every case.
  return {
    ...emptyTaxComparison(),
    warnings: [
      '未检测到个税表，无法核对；继续生成将使用台账原有个税。',
      ...unreadableFiles.map(
        (name) => `导入目录中的“${name}”无法读取；如果它是个税表，请重新导出后再核对。`,
      ),
    ],
    unmatched: rows.map(({ rowIndex, name }) => ({
      rowIndex,
      name,
      reason: '未检测到个税表，保留原值',
    })),
  }
}

export function emptyTaxComparison(): TaxComparison {
  return { matchedCount: 0, differences: [], unmatched: [], warnings: [], blockers: [] }
}

/**
 * Differences and blockers do not count here; they are separate lists that a caller has to look at
 * itself.
 */
export function needsAcknowledgement({ unmatched, warnings }: TaxComparison): boolean {
  return unmatched.length > 0 || warnings.length > 0
}

/**
 * Copies the row and its deductions, so the caller's row keeps the old tax. The totals copied
 * along are still the old ones and must be computed again.
 */
export function withTax<Row extends TemporaryRowContent>(row: Row, personalTax: number): Row {
  return { ...row, otherDeductions: { ...row.otherDeductions, personalTax } }
}

function whyUnmatched(row: TemporaryPayrollRow, ledgerRowCount: number, taxRows: TaxFileRow[]) {
  // This test comes first because rows without a number share one empty key and would otherwise be
  // reported as duplicates of each other.
  if (!normalizeIdCardKey(row.idCard)) return '工资记录缺少证件号码'
  if (ledgerRowCount > 1) return '工资记录证件号码重复，不能分摊个税'
  if (!taxRows.length) return '个税表无对应税额记录（空白不作0）'
  if (taxRows.length > 1) return '个税表证件号码重复'
  return isSameName(taxRows[0].name, row.name) ? undefined : '证件号码相同但姓名不同'
}

function compareRow(result: TaxComparison, row: TemporaryPayrollRow, newTax: number) {
  const { rowIndex, name } = row
  // A tax not stated counts as 0, so a declared 0 is no difference. The old tax is rounded before
  // the two are compared.
  const oldTax = roundMoney(row.otherDeductions.personalTax ?? 0)
  // The net is computed from a copy with the new tax: where only the tax moves from 20 to 50, a
  // net of 3000 becomes 2970.
  const newNet = computeTemporaryPayrollRowTotals(withTax(row, newTax)).netPay
  // A blocked row is not counted as matched and lists no difference; the remaining rows are still
  // compared.
  if (newTax < 0)
    result.blockers.push(`${name}本次税额为负数，需先确认退税处理，不能直接写入工资代扣。`)
  else if (newNet < 0) result.blockers.push(`${name}核对后实发为负数，请检查税额和工资。`)
  else {
    result.matchedCount++
    if (oldTax !== newTax)
      result.differences.push({ rowIndex, name, oldTax, newTax, oldNet: row.totals.netPay, newNet })
  }
}

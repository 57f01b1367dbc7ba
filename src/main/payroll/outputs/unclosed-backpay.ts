/** Back pay that an earlier month brought to the portal and that no close has cleared in the salary tables since. */

import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { backpayRowHasMoreThanTax } from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import { explainUnclosedBackpay } from '../../../shared/payroll/runs/push-files.ts'
import { comparePeriods, type Period } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { listClosedMonths, listMonthUploads } from '../runs/index.ts'

interface UnclosedBackpay {
  period: Period
  /** Of those who got more than tax; also of those of whom only the upload itself is known. */
  idCards: ReadonlySet<string>
}

/**
 * Returns the upload months before the given one that lie after every closed month, newest first.
 */
export function listUnclosedBackpay(db: Connection, { year, month }: Period): UnclosedBackpay[] {
  const uploadedIn = db.all<Period>(
    `
    SELECT DISTINCT year, month
    FROM monthly_payroll_backpay_push_ledger
    WHERE (year, month) < (?, ?)
    ORDER BY year DESC, month DESC`,
    [year, month],
  )
  const closed = listClosedMonths(db).filter((it) => comparePeriods(it, { year, month }) < 0)
  // For 2025-06, with uploads in 2025-03 and 2025-05 and 2025-04 closed last, just 2025-05
  // remains: a close clears its own month and those before it. Without any close all upload months
  // remain.
  const unclosed = uploadedIn.filter((it) => closed.every((one) => comparePeriods(one, it) < 0))
  return unclosed.map((period) => {
    const uploads = listMonthUploads(db, period).backpay
    // `byHand` goes before the uploaded row. Where neither is known the person is kept, since more
    // than tax cannot be ruled out.
    const repeatable = uploads.filter(
      ({ row, byHand = row }) => !byHand || backpayRowHasMoreThanTax(byHand),
    )
    // The key of an upload begins with the identity number, up to the first bar.
    return { period, idCards: new Set(repeatable.map(({ rowKey }) => idCardOf(rowKey.split('|')))) }
  })
}

/**
 * Stops at the first month that shares a person with the rows. As the list comes newest first, the
 * explanation names the latest such month, and undefined means that nobody is repeated.
 */
export function explainRepeatedBackpay(
  rows: readonly ReportRow[],
  unclosed: readonly UnclosedBackpay[],
): string | undefined {
  const paid = rows.filter(backpayRowHasMoreThanTax)
  for (const { period, idCards } of unclosed) {
    const repeated = paid.filter((row) => idCards.has(idCardOf(row)))
    if (repeated.length)
      return explainUnclosedBackpay(
        repeated.map((row) => toTrimmedText(row[2])),
        period,
      )
  }
  return undefined
}

function idCardOf([idCard]: readonly unknown[]) {
  return normalizeIdCardKey(idCard)
}

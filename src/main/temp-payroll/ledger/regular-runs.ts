/** The regular run pays the school-hired staff's insurance of its month, and their tax of the last. */

import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { type Period, previousPayrollPeriod } from '../../../shared/periods.ts'
import { TEMPORARY_INSURANCE_KINDS } from '../../../shared/temp-payroll/insurance-kinds.ts'
import { TEMPORARY_AMOUNT_COLUMNS } from '../../../shared/temp-payroll/row.ts'
import type { Connection } from '../../app/database/index.ts'
import { listIdCards } from '../../worksheets/identity/index.ts'
import { outdateRunsByIds } from '../../worksheets/salary/index.ts'
import { readTemporaryPayrollUnitContext } from './versions.ts'

/** By run: the sums that the ledgers give it; the empty text while a month has no ledger. */
export type SchoolHiredLines = ReadonlyMap<number, { insurance: string; tax: string }>

const { personalInsurance, employerInsurance, otherDeductions } = TEMPORARY_AMOUNT_COLUMNS
const DECLARED_KINDS = new Set<string>(
  TEMPORARY_INSURANCE_KINDS.filter((kind) => kind.inSocialDeclaration).map(({ key }) => key),
)
const INSURANCE_COLUMNS = [personalInsurance, employerInsurance]
  .flatMap((columns) => Object.entries(columns))
  .filter(([kind]) => DECLARED_KINDS.has(kind))
  .map(([, column]) => column)

/** Of the open runs. One without the declaration has no line for the school-hired staff yet. */
export function readSchoolHiredLines(db: Connection): SchoolHiredLines {
  const { unitKey } = readTemporaryPayrollUnitContext(db)
  const sumsOf = ({ year, month }: Period, columns: readonly string[]) => {
    const sums = db.get(
      `
      SELECT ${columns.map((column) => `ROUND(TOTAL(record.${column}), 2) AS ${column}`).join(', ')}
      FROM temporary_payroll_periods AS version
        LEFT JOIN temporary_payroll_records AS record ON record.period_id = version.id
      WHERE unit_key = ? AND year = ? AND month = ? AND is_current = 1
      GROUP BY version.id`,
      [unitKey, year, month],
    )
    return sums ? JSON.stringify(sums) : ''
  }
  const runs = db.all<Period & { id: number }>(`
    SELECT id, year, month
    FROM monthly_payroll_runs
    WHERE archived_at IS NULL AND COALESCE(is_outdated, 0) = 0
      AND CASE WHEN json_valid(report_snapshot) THEN report_snapshot ->> 'processScope' END
        IS NOT 'salary'`)
  return new Map(
    runs.map((run) => [
      run.id,
      {
        insurance: sumsOf(run, INSURANCE_COLUMNS),
        tax: sumsOf(previousPayrollPeriod(run), [otherDeductions.personalTax]),
      },
    ]),
  )
}

/**
 * A run made before its month had a ledger has no such lines, and stays valid with the first one,
 * unless that withholds a tax which the run has taken off regular pay.
 */
export function findChangedSchoolHiredLines(db: Connection, before: SchoolHiredLines) {
  return [...readSchoolHiredLines(db)].flatMap(([runId, { insurance, tax }]) => {
    const old = before.get(runId)
    if (!old) return []
    if (old.insurance && old.insurance !== insurance) return { runId, what: '保险' }
    const isOther = old.tax !== tax && (old.tax || isTaxOfRegularStaff(db, runId))
    return isOther ? { runId, what: '个税' } : []
  })
}

/** Whether last month's ledger taxes somebody who has joined the regular staff since. */
function isTaxOfRegularStaff(db: Connection, runId: number) {
  const { unitKey } = readTemporaryPayrollUnitContext(db)
  const sql = `
    SELECT record.id_card AS idCard
    FROM monthly_payroll_runs AS run
      JOIN temporary_payroll_periods AS version
        ON 12 * (run.year - version.year) + run.month - version.month = 1 AND is_current = 1
      JOIN temporary_payroll_records AS record ON record.period_id = version.id
    WHERE run.id = ? AND unit_key = ? AND record.${otherDeductions.personalTax} <> 0`
  const taxed = db.all<{ idCard: string }>(sql, [runId, unitKey])
  const regularStaff = listIdCards(db, '在职工资')
  return taxed.some(({ idCard }) => regularStaff.has(normalizeIdCardKey(idCard)))
}

/** Runs inside the transaction that has saved a version since, or opens the runs' month again. */
export function outdateRunsWithChangedLines(db: Connection, before: SchoolHiredLines) {
  for (const { runId, what } of findChangedSchoolHiredLines(db, before))
    outdateRunsByIds(db, [runId], `校聘人员的${what}已修改，请重新生成报表`)
}

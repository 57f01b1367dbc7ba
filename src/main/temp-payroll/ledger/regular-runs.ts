/** The regular run pays the school-hired staff's insurance of its month, and their tax of the last. */

import { canonicalJson } from '../../../shared/json.ts'
import { nextPeriod, type Period } from '../../../shared/periods.ts'
import { TEMPORARY_INSURANCE_KINDS } from '../../../shared/temp-payroll/insurance-kinds.ts'
import type { TemporaryRowContent } from '../../../shared/temp-payroll/row.ts'
import { summarizeTemporaryPayrollRows } from '../../../shared/temp-payroll/totals.ts'
import type { Connection } from '../../app/database/index.ts'
import { markMonthlyPayrollRunsOutdatedWhere } from '../../worksheets/salary/index.ts'

type Rows = readonly TemporaryRowContent[]

/** Runs inside the transaction that puts the new rows in the place of the old ones. */
export function outdateRunsThatPayForRows(
  db: Connection,
  month: Period,
  before: Rows,
  after: Rows,
) {
  const [old, changed] = [before, after].map(linesOfRegularRun)
  if (old.insurance !== changed.insurance) outdateRun(db, month, '保险')
  if (old.tax !== changed.tax) outdateRun(db, nextPeriod(month), '个税')
}

function linesOfRegularRun(rows: Rows) {
  const { personalByItem, employerByItem, personalTax } = summarizeTemporaryPayrollRows(rows)
  const declared = TEMPORARY_INSURANCE_KINDS.filter((kind) => kind.inSocialDeclaration)
  return {
    insurance: canonicalJson(declared.map(({ key }) => [personalByItem[key], employerByItem[key]])),
    tax: personalTax,
  }
}

/** A run without the declaration has no line for the school-hired staff yet. */
function outdateRun(db: Connection, { year, month }: Period, what: string) {
  markMonthlyPayrollRunsOutdatedWhere(
    db,
    `year = ? AND month = ? AND json_extract(report_snapshot, '$.processScope') IS NOT 'salary'`,
    [year, month],
    `校聘人员的${what}已修改，请重新生成报表`,
  )
}

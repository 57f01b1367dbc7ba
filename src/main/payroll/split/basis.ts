/** The regular staff's insurance and tax of a month: from the tables, or else from the archive. */

import { parseJsonRecord } from '../../../shared/json.ts'
import { sumMoney } from '../../../shared/money.ts'
import { LOCAL_SALARY_TYPE_IDS } from '../../../shared/payroll/history/history.ts'
import {
  type BasisPerson,
  buildInsuranceBasis,
  type InsuranceBasis,
  mergeHistoryActiveRecords,
  missingTax,
  type TaxBasis,
  taxBasisFromReportSnapshot,
} from '../../../shared/payroll/split/insurance-basis.ts'
import { sumOfPeople } from '../../../shared/payroll/tables/salary-people.ts'
import {
  monthBefore,
  type Period,
  payrollPeriodKey,
  periodOfKey,
  samePeriod,
} from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { readMonthlyPayrollSettings, readUnitSettings } from '../../app/settings/index.ts'
import { findSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import {
  aggregateActiveSalary,
  buildActiveIdCardResolver,
  loadArchivedRecords,
  loadSalaryTablePeople,
} from '../tables/index.ts'
import { loadSchoolHireLedger } from './school-hire-ledger.ts'
import { readCurrentTaxCopy, type TaxCopyTrouble } from './tax-copy.ts'

const NO_SINGLE_COPY = '缺少唯一的本期个税源文件副本，请核实后重新预处理'
/**
 * The Record type makes the compiler ask for a note whenever a new trouble is added. `none` and
 * `unclear` share one text, because in both cases there is no single copy that the tax could be
 * read from.
 */
const TAX_COPY_NOTES: Record<TaxCopyTrouble, string> = {
  none: NO_SINGLE_COPY,
  unclear: NO_SINGLE_COPY,
  changed: '本期个税源文件副本已变化，请核实后重新预处理',
  'changed-while-read': '读取期间个税源文件副本已变化，请重新核实',
}

/** A tax that can't be told is null, with the reason in its note; the caller decides. */
export async function loadInsuranceBasisForMonth(periodKey: string): Promise<InsuranceBasis> {
  const [period, current] = [periodOfKey(periodKey), findSalaryTablesPeriod()]
  // The salary tables hold one period at a time, so only that month can be answered from them. Any
  // other month goes to the archive, and so does every month when the tables have no period.
  return current && samePeriod(period, current)
    ? loadCurrentPeriodInsuranceBasis(period)
    : loadHistoryPeriodInsuranceBasis(period)
}

async function loadCurrentPeriodInsuranceBasis(period: Period) {
  const people = loadSalaryTablePeople('在职工资')
  // In integrated mode the tax is a total over the stored active salary table. In other modes it
  // has to be picked out of the tax file row by row, which is why the people are passed along.
  const tax =
    readMonthlyPayrollSettings(getDatabaseSync()).dataSourceMode === 'integrated'
      ? {
          personalTax: aggregateActiveSalary().个税,
          personalTaxNote: '在职个税取在职工资的补扣工资，已扣除确认的保险补缴',
        }
      : await loadCurrentTaxBasisFromSource(period, people)
  return buildInsuranceBasis(people, 'current-tables', tax)
}

async function loadCurrentTaxBasisFromSource(
  period: Period,
  people: readonly BasisPerson[],
): Promise<TaxBasis> {
  // Whatever fails in here, from a file that can't be parsed to a ledger that can't be loaded,
  // becomes a note on a missing tax, so the insurance side of the basis is still built.
  try {
    const tax = await readCurrentTaxCopy(period)
    if (typeof tax === 'string') return missingTax(TAX_COPY_NOTES[tax])
    const resolve = buildActiveIdCardResolver()
    const idCards = new Set(people.map(({ idCard }) => idCard))
    // The tax file of a month is matched with the ledger of the month before: for 2025-03 that is
    // 2025-02.
    const ledger = loadSchoolHireLedger(monthBefore(payrollPeriodKey(period)))
    // A ledger that is not closed excludes nobody.
    const taxedByLedger = ledger?.isClosed ? ledger.rows.map((row) => resolve(row.idCard)) : []
    // Someone in both the tables and the closed ledger was taxed as school-hired, so the row must
    // not count as regular tax. If the only regular colleague with a tax of 15 is in that ledger,
    // the result is 0.
    for (const idCard of taxedByLedger) idCards.delete(idCard)
    const ownRows = tax.rows.filter(({ idCard }) => idCards.has(resolve(idCard)))
    return {
      personalTax: sumMoney(ownRows.map(({ taxAmount }) => taxAmount)),
      personalTaxNote: '在职个税取本期个税源文件中已匹配的在职人员金额',
    }
  } catch (error) {
    return missingTax(`本期个税依据无法核实：${messageOf(error)}`)
  }
}

function loadHistoryPeriodInsuranceBasis(period: Period) {
  // A month without an archive is treated as one without people; it does not throw.
  const records = loadArchivedRecords(period) ?? []
  const people = mergeHistoryActiveRecords(
    records.filter(({ salaryTypeId }) => salaryTypeId === LOCAL_SALARY_TYPE_IDS.在职工资),
  )
  return buildInsuranceBasis(people, 'history', loadHistoryTaxBasis(period, people))
}

/** Only the month's run knows where its tax was kept. */
function loadHistoryTaxBasis({ year, month }: Period, people: readonly BasisPerson[]): TaxBasis {
  const db = getDatabaseSync()
  // `archived_at IS NULL` is 0 for archived runs, so they sort before the others; then the newest
  // run wins, and the id settles a tie. A run whose outdated flag is null counts as valid.
  const run = db.get<Record<'mode' | 'taxField' | 'snapshot', string | null>>(
    `
    SELECT data_source_mode AS mode, tax_field AS taxField, report_snapshot AS snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ? AND unit_full_name = ? AND COALESCE(is_outdated, 0) = 0
    ORDER BY archived_at IS NULL, created_at DESC, id DESC
    LIMIT 1`,
    [year, month, readUnitSettings(db).unitFullName],
  )
  const snapshot = parseJsonRecord(run?.snapshot)
  // An empty column falls back to the snapshot just as a null one does, hence `||` and not `??`.
  const mode = run?.mode || snapshot?.dataSourceMode
  const taxField = run?.taxField || snapshot?.taxField
  if (mode === 'salary-workbook') return taxBasisFromReportSnapshot(snapshot, people)
  // The field name is used to pick a column of the archived people, so only these two are
  // accepted. Any other mode or field ends in the note below.
  if (mode === 'integrated' && (taxField === '补扣工资' || taxField === '当月个人所得税'))
    return {
      personalTax: sumOfPeople(people, taxField),
      personalTaxNote: `在职个税取该期历史工资的${taxField}`,
    }
  return missingTax('缺少该期有效报表的个税来源记录，请核实历史个税依据')
}

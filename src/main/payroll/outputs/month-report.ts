/** Builds a month's sheets from one reading of the salary tables, and reviews them. */

import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { formatMoneyZh } from '../../../shared/money.ts'
import { normalizeList } from '../../../shared/payroll/month/input.ts'
import type { MonthSources } from '../../../shared/payroll/month/month.ts'
import { writeVoucherAttachmentPages } from '../../../shared/payroll/outputs/attachment-pages.ts'
import { buildRetiredBackpaySheet } from '../../../shared/payroll/outputs/backpay.ts'
import { scheduleFinalDeductionsIntoBackpaySheet } from '../../../shared/payroll/outputs/final-deductions.ts'
import { describeMissingPayees } from '../../../shared/payroll/outputs/insurance-payments.ts'
import {
  computeMonthFigures,
  type MonthFigures,
} from '../../../shared/payroll/outputs/month-figures.ts'
import {
  buildMonthlyPayrollSheets,
  buildWorkbookBackpayRows,
} from '../../../shared/payroll/outputs/month-sheets.ts'
import {
  findReportSheet,
  type PayrollReportSnapshot,
  type ReportSheet,
} from '../../../shared/payroll/outputs/report.ts'
import { runPayrollAutoReview } from '../../../shared/payroll/outputs/review.ts'
import { listUnsentChanges } from '../../../shared/payroll/outputs/unsent-changes.ts'
import { describeForgottenPushes } from '../../../shared/payroll/runs/reviewed-pay.ts'
import type { MonthUploads } from '../../../shared/payroll/runs/uploads.ts'
import type { ParsedSalaryWorkbook } from '../../../shared/payroll/sources/sources.ts'
import {
  describeNegativePay,
  describeSubsidyPaidTwice,
  describeWagesOfRetirees,
} from '../../../shared/payroll/tables/pay-faults.ts'
import {
  type SalaryTablePerson,
  sumOfPeople,
} from '../../../shared/payroll/tables/salary-people.ts'
import type { SalaryImportScope } from '../../../shared/payroll/write-back/write-back.ts'
import { mergeSalaryImportScopes } from '../../../shared/payroll/write-back/write-back-summary.ts'
import {
  type Period,
  payrollPeriodKey,
  periodOfDate,
  previousPayrollPeriod,
  samePeriod,
} from '../../../shared/periods.ts'
import { ACTIVE_SALARY_EXPENSE_COLUMNS } from '../../../shared/worksheets/salary.ts'
import { now } from '../../app/clock.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { arePushesKnown, nameRestoredPc } from '../../app/restore-marker/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { fingerprintSalaryTableRows } from '../../worksheets/salary/index.ts'
import { collectFinalDeductionResults, listMonthUploads } from '../runs/index.ts'
import {
  aggregateActiveSalary,
  buildActiveBackpayRows,
  buildActiveIdCardResolver,
  buildRetiredBackpayRows,
  listRetiredHousingRows,
  loadSalaryTable,
  loadSalaryTablePeople,
  loadSalaryTableRowsCache,
  loadSealedRecords,
  sumRetiredHousingTotals,
  sumSalaryTableTotals,
} from '../tables/index.ts'
import { readSalaryImportScope } from '../write-back/index.ts'
import { listBackpayRemarks } from './backpay-remarks.ts'
import {
  prepareActiveSalaryChangeFiles,
  prepareRetiredHousingChangeFiles,
  prepareWorkbookSalaryChangeFiles,
} from './change-files.ts'
import { countVoucherAttachmentPages } from './page-counts.ts'
import { listPreviousMonthPushReminders } from './push-reminders.ts'

export type MonthReport = Awaited<ReturnType<typeof buildMonthReport>>
/**
 * Taken from the function itself, so a field added to the stored month reaches its readers without
 * a second declaration.
 */
type StoredMonth = ReturnType<typeof readStoredMonth>

/** Writes nothing. Without an authoritative workbook the month is an integrated one. */
export async function buildMonthReport(sources: MonthSources) {
  // The order matters: the tables are read once, the figures come from that reading, the sheets
  // from the figures, and the page counts and the review from the sheets.
  const { input, period, workbook } = sources
  const stored = readStoredMonth(sources)
  const figures = computeMonthFigures({ ...sources, ...stored, today: dateOfReport(period) })
  // The workbook decides whether back pay comes from it or from the salary tables. The figures and
  // the retired housing rows go into the sheets either way.
  const own = workbook
    ? sheetsOfWorkbook(figures, workbook, sources, stored)
    : sheetsOfTables(figures, period, stored)
  const uploads = listMonthUploads(getDatabaseSync(), period)
  const changes = buildChanges(sources, stored, uploads)

  // The month's own sheets and those of the changes are counted together, because the pages of
  // both may be voucher attachments.
  const uncounted = [...own.sheets, ...changes.sheets]
  const salaryToPrint = {
    salaryWorkbookPath: input.salaryWorkbookPath ?? '',
    taxWorkbookPath: input.taxWorkbookPath,
    integratedPeriod: workbook ? undefined : period,
  }
  // The counting needs finished sheets, and the counts are then written into them. What is
  // returned and reviewed below is therefore the counted version, not this one.
  const voucherPageCounts = await countVoucherAttachmentPages(
    salaryToPrint,
    uncounted,
    'generation',
  )
  const sheets = writeVoucherAttachmentPages(uncounted, voucherPageCounts)
  // The review gets the same sources and the same table reading as the sheets, so it can't compare
  // them with tables that changed in the meantime.
  const reviewed = {
    ...sources,
    ...stored,
    sheets,
    dataSourceMode: input.dataSourceMode,
    allowIdentityFallback: input.confirmIdentityFallback,
  }
  // The changes are spread first, since they bring warnings and sheets of their own. The full
  // lists below must replace those, or the report would keep only the part about changes.
  return {
    ...changes,
    warnings: [
      ...warnOfWrongPay(sources, stored, uncounted, uploads),
      ...(sources.socialSecurity?.warnings ?? []),
      ...describeMissingPayees(findReportSheet({ sheets }, '保险导入')?.rows),
      ...changes.warnings,
    ],
    sheets,
    stored,
    figures,
    voucherPageCounts,
    insuranceOutputAmounts: own.insuranceOutputAmounts,
    reconciliation: runPayrollAutoReview(reviewed, now()),
  }
}

/** A month that is finished late bears its own last day. */
function dateOfReport(period: Period) {
  const today = now()
  // Months count from 1 here and from 0 in Date, so day 0 of period.month is the last day of the
  // period itself. March 2025 finished on 2 April is dated 31 March 2025; finished on 20 March it
  // keeps that day.
  return samePeriod(period, periodOfDate(today)) ? today : new Date(period.year, period.month, 0)
}

/**
 * Reads the salary tables once and derives everything else from that cache. Totals, people,
 * retirees and fingerprint thus describe the same state, and a further reading in between could
 * break that.
 */
function readStoredMonth({ input }: MonthSources) {
  const startedAt = performance.now()
  const cache = loadSalaryTableRowsCache()
  const stored = {
    cache,
    fingerprint: fingerprintSalaryTableRows(Object.fromEntries(cache)),
    unit: readUnitSettings(getDatabaseSync()),
    tables: {
      active: aggregateActiveSalary(undefined, cache),
      retired: sumSalaryTableTotals('退休工资', cache),
      other: sumSalaryTableTotals('其他工资', cache),
    },
    activePeople: loadSalaryTablePeople('在职工资', undefined, cache),
    retiredHousing: sumRetiredHousingTotals(cache),
    retiredRows: listRetiredHousingRows(cache),
    resolveIdCard: buildActiveIdCardResolver(cache),
  }
  // Measures the reading and the sums together, since the sums are part of what the user waits
  // for.
  const tookMs = Math.round(performance.now() - startedAt)
  writeLog('info', 'perf:generate', `快照+聚合读取 ${tookMs}ms（数据源 ${input.dataSourceMode}）`)
  return stored
}

function sheetsOfWorkbook(
  figures: MonthFigures,
  workbook: ParsedSalaryWorkbook,
  { tax, period }: MonthSources,
  { activePeople, resolveIdCard, retiredRows }: StoredMonth,
): Pick<PayrollReportSnapshot, 'sheets' | 'insuranceOutputAmounts'> {
  // The workbook's people may be written with other identity numbers than the tables have, so the
  // resolver and the active staff go along to match them.
  const backpayRows = buildWorkbookBackpayRows(workbook, tax, period, resolveIdCard, activePeople)
  return { sheets: buildMonthlyPayrollSheets(figures, backpayRows, retiredRows) }
}

function sheetsOfTables(figures: MonthFigures, period: Period, stored: StoredMonth) {
  const { cache, unit, tables, activePeople, retiredRows } = stored
  // Adds up the expense columns of a single person, with the same function that serves whole
  // groups.
  const expenseOf = (person: SalaryTablePerson) =>
    sumOfPeople([person], ...ACTIVE_SALARY_EXPENSE_COLUMNS)
  // Finds the first person with an expense, to be named in the message. The month stops here,
  // before a sheet is built, because the voucher would not balance.
  const payer = activePeople.find(expenseOf)
  if (payer && tables.active.支出合计)
    throw new Error(
      `在职工资「支出一/二/三」合计 ${formatMoneyZh(tables.active.支出合计)} 元，其中 ${payer.name} ${formatMoneyZh(expenseOf(payer))} 元。这部分已从实发中扣除，但工资凭证还没有对应的代扣科目，生成的凭证会借贷不平。请先把这几列清零后生成，或联系维护人员配置该款项的入账科目。`,
    )
  const backpayRows = buildActiveBackpayRows(period, cache)
  const sheets = buildMonthlyPayrollSheets(figures, backpayRows, retiredRows)
  // Final deductions are kept apart from the salary tables, so they are fetched here and worked
  // into the finished back pay sheet under the month's key.
  const { items } = collectFinalDeductionResults(getDatabaseSync(), unit.unitFullName)
  return scheduleFinalDeductionsIntoBackpaySheet(
    { ok: true, message: '', sheets },
    items.map(({ result }) => result),
    payrollPeriodKey(period),
  )
}

/** What the portal has to be told beside the month's own files. */
function buildChanges(
  sources: MonthSources,
  { cache, unit, resolveIdCard }: StoredMonth,
  uploads: MonthUploads,
) {
  const { period, workbook } = sources
  const context = { period, unit, uploads: uploads.salary }
  // A table without an entry in the cache gives undefined, which becomes an empty list, so the
  // builders see a table without rows.
  const [activeRawRows = [], retiredRawRows = []] = [cache.get('在职工资'), cache.get('退休工资')]
  // A workbook month also needs the scope of its write-backs, in case last month has no seal. An
  // integrated month has only the comparison.
  const active = workbook
    ? prepareWorkbookSalaryChangeFiles({
        ...context,
        activeRawRows,
        scope: writtenBackScope(sources, resolveIdCard),
      })
    : prepareActiveSalaryChangeFiles({ ...context, activeRawRows })
  // Retirees are compared in the same way in both kinds of month, from the rows of 退休工资.
  const retired = prepareRetiredHousingChangeFiles({ ...context, retiredRawRows })
  const retiredBackpay = buildRetiredBackpayRows(period, cache)
  // The report sheets go into the month's report, while the change sheets stay apart as contents
  // of import files. A builder with nothing to report answers null, and the filter removes it.
  return {
    sheets: [
      active.reportSheet,
      retired.reportSheet,
      buildRetiredBackpaySheet(retiredBackpay.rows),
    ].filter((sheet): sheet is ReportSheet => Boolean(sheet)),
    activeChangeSheets: active.workbookSheets,
    retiredChangeSheets: retired.workbookSheets,
    warnings: [
      ...active.warnings,
      ...retired.warnings,
      ...retiredBackpay.warnings,
      ...listPreviousMonthPushReminders(period),
    ],
  }
}

/**
 * The gravest first: who is paid twice or would get less than nothing, then what the portal has wrongly
 * by now or may have, then what no file will bring there.
 */
function warnOfWrongPay(
  { period, workbook }: MonthSources,
  { cache, activePeople }: StoredMonth,
  sheets: readonly ReportSheet[],
  uploads: MonthUploads,
): string[] {
  // The seal of the month before shows which changes reach the portal by no file.
  const sealed = loadSealedRecords(previousPayrollPeriod(period))
  // Both checks on retirees below use this one reading.
  const retired = loadSalaryTable('退休工资', cache)
  // The order of this list is the order in which the user reads the warnings, so a new check
  // belongs where its gravity puts it.
  return [
    ...describeWagesOfRetirees(loadSalaryTable('在职工资', cache), retired, Boolean(workbook)),
    // A workbook states itself what those in 其他工资 are paid.
    ...(workbook ? [] : describeSubsidyPaidTwice(retired, loadSalaryTable('其他工资', cache))),
    ...describeNegativePay(activePeople, Boolean(workbook)),
    ...listBackpayRemarks(period, sheets, uploads.backpay),
    ...(arePushesKnown(period) ? [] : [describeForgottenPushes(nameRestoredPc())]),
    ...listUnsentChanges(cache, sealed, uploads.salary),
  ]
}

/** What the month's write-backs changed, under the numbers of 在职工资. */
function writtenBackScope(
  { input, period }: MonthSources,
  resolveIdCard: (idCard: string) => string,
): SalaryImportScope {
  // Joins the scope stored for the month with the one sent along in the request. The identity
  // numbers are taken out to be rewritten, and the rest of the scope passes through unchanged.
  const { idCards, ...scope } = mergeSalaryImportScopes(
    readSalaryImportScope(getDatabaseSync(), period),
    {
      fields: normalizeList(input.salaryImportFields),
      idCards: normalizeList(input.salaryImportIdCards),
    },
  )
  // Resolving comes first and normalizing second, so that a number the resolver answers also ends
  // up in the form used for comparing.
  return { ...scope, idCards: idCards.map((idCard) => normalizeIdCardKey(resolveIdCard(idCard))) }
}

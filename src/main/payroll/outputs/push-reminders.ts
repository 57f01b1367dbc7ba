/** What last month's close sealed and no upload carried: this month's files build on it. */

import { parseNumberLoose, sameCents } from '../../../shared/money.ts'
import {
  BACKPAY_SHEET_NAME,
  RETIRED_BACKPAY_SHEET_NAME,
} from '../../../shared/payroll/outputs/backpay.ts'
import { findReportSheet } from '../../../shared/payroll/outputs/report.ts'
import type { PushFileKind } from '../../../shared/payroll/runs/push.ts'
import { RUN_OUTPUT_FILES } from '../../../shared/payroll/runs/run-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import {
  type MonthUploads,
  type SalaryImportRow,
  salaryImportRowsOf,
  wasLeftToClerk,
} from '../../../shared/payroll/runs/uploads.ts'
import { type HistoryRow, historyRowsOfTable } from '../../../shared/payroll/tables/history-rows.ts'
import { idCardBatchKey } from '../../../shared/payroll/tables/salary-people.ts'
import { formatPeriodZh, type Period, previousPayrollPeriod } from '../../../shared/periods.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import {
  listMonthUploads,
  listReviewedPushFileResults,
  listRunsOfMonth,
  salaryImportHeaders,
} from '../runs/index.ts'
import { loadArchivedRecords } from '../tables/index.ts'
import { findBackpayDifferences } from './backpay-remarks.ts'

/**
 * Each entry joins the names one file goes by: `kind` in the upload results, `output` in
 * RUN_OUTPUT_FILES, `table` in the archive of the month before, and `name` in the reminder text.
 */
const SALARY_FILES = [
  { kind: 'salary', output: 'salary', name: '在职工资导入', table: '在职工资' },
  { kind: 'retired-salary', output: 'retiredSalary', name: '退休房补变动', table: '退休工资' },
] as const

const BACKPAY_FILES = [
  { kind: 'backpay', output: 'backpay', name: '补发工资', sheetName: BACKPAY_SHEET_NAME },
  {
    kind: 'retired-backpay',
    output: 'retiredBackpay',
    name: '退休补发',
    sheetName: RETIRED_BACKPAY_SHEET_NAME,
  },
] as const

/**
 * What both reminder functions read of the month before: its run, the rows uploaded for it, and
 * one outcome for each upload of a file kind.
 */
interface ClosedMonth {
  run: MonthlyPayrollRun
  uploads: MonthUploads
  outcomesOf(kind: PushFileKind): string[]
}

/**
 * Looks at one run of the month before: of those with an `archivedAt`, the one whose value sorts
 * last. Without such a run there is nothing to build on and the list is empty. Every text gets the
 * month in front, so the two functions below leave it out.
 */
export function listPreviousMonthPushReminders(period: Period): string[] {
  const db = getDatabaseSync()
  const previous = previousPayrollPeriod(period)
  const [run] = listRunsOfMonth(db, previous)
    .filter(({ archivedAt }) => archivedAt)
    .sort((a, b) => `${b.archivedAt}`.localeCompare(`${a.archivedAt}`))
  if (!run) return []
  const results = listReviewedPushFileResults(previous)
  const closed: ClosedMonth = {
    run,
    uploads: listMonthUploads(db, previous),
    // The ledger repeats an upload row by row.
    outcomesOf: (kind) => {
      // Rows with the same `at` collapse into one entry, and the last row's outcome stands. Three
      // rows of one upload thus count once, which matters where unknown outcomes are counted for
      // the clerk.
      const uploads = results.filter((result) => result.kind === kind)
      return [...new Map(uploads.map(({ at, outcome }) => [at, outcome])).values()]
    },
  }
  const label = formatPeriodZh(previous)
  return [...remindOfSalary(closed), ...remindOfBackpay(closed)].map((text) => `${label}的${text}`)
}

/**
 * Decides in two stages. With no certain row uploaded, the outcome of the whole file is all there
 * is to go by; otherwise the sealed rows are compared with the amounts the portal should hold, and
 * just the people who differ are named.
 */
function remindOfSalary({ run, uploads, outcomesOf }: ClosedMonth): string[] {
  return SALARY_FILES.flatMap(({ kind, output, name, table }) => {
    const sheets = run.reportSnapshot ? RUN_OUTPUT_FILES[output].sheetsOf(run.reportSnapshot) : []
    // Neither a recorded path nor a sheet means that the run had no such file, so nothing is due.
    if (!run[RUN_OUTPUT_FILES[output].member] && !sheets.length) return []
    const outcomes = outcomesOf(kind)
    // Older runs were pushed before results were kept file by file.
    if (kind === 'salary' && run.salaryPushStatus === 'success' && !outcomes.length) return []
    const carried = uploads.salary.filter((row) => row.kind === kind && row.isCertain)
    if (!carried.length) return outcomes.includes('success') ? [] : unpushed(`${name}文件`)

    // `run` is already the month before, so this is the archive of two months back: the state on
    // which that month's uploads were laid. Without an archive the uploads alone make up the
    // picture.
    const records = loadArchivedRecords(previousPayrollPeriod(run))
    const portal = amountsInPortal(records ? historyRowsOfTable(table, records) : [], carried)
    const names = salaryImportRowsOf(sheets, salaryImportHeaders())
      .filter((row) => !isInPortal(row, portal))
      .map((row) => row.name || row.idCard)
    return names.length ? unpushed(`${name}文件中 ${names.join('、')} 的变动`) : []
  })
}

/**
 * Gives two kinds of reminder: for each file, whether its upload is unrecorded or unclear, and
 * then the amounts that differ from what was uploaded.
 */
function remindOfBackpay({ run, uploads, outcomesOf }: ClosedMonth): string[] {
  const sheets = run.reportSnapshot?.sheets ?? []
  const reminders = BACKPAY_FILES.flatMap(({ kind, output, name, sheetName }) => {
    const { member } = RUN_OUTPUT_FILES[output]
    // Any one trace is enough: rows in the report sheet, a path on the run, or a path in the
    // snapshot.
    const isHeld =
      findReportSheet({ sheets }, sheetName)?.rows.length ||
      run[member] ||
      run.reportSnapshot?.[member]
    const outcomes = outcomesOf(kind)
    const { length: unknown } = outcomes.filter((outcome) => outcome === 'unknown')
    const isOldPush = run.salaryPushStatus === 'success' && !run.pushFileResults.length
    if (!isHeld || (kind === 'backpay' && isOldPush)) return []
    // Also beside a success: each salary category has its own file.
    if (unknown) return `${name}有 ${unknown} 次上传结果不明，请到一体化核实是否已补发，避免重复`
    return outcomes.includes('success') ? [] : unpushed(`${name}文件`)
  })
  // A sheet is compared once an upload of its kind has succeeded. One that was never uploaded is
  // already covered by the reminder above, and comparing it too would report its rows twice.
  const uploadedKinds = BACKPAY_FILES.filter(({ kind }) => outcomesOf(kind).includes('success'))
  const compared = sheets.filter(({ name }) =>
    uploadedKinds.some(({ sheetName }) => sheetName === name),
  )
  const carried = uploads.backpay.filter((upload) => !wasLeftToClerk(upload))
  const differences = findBackpayDifferences(run, compared, carried, true)
  return differences.length
    ? [
        ...reminders,
        `补发工资与已上传的不符，若已在一体化人工更正请核实：${differences.join('；')}`,
      ]
    : reminders
}

function unpushed(what: string): string[] {
  return [`${what}未记录自动推送成功，若已在一体化人工完成请核实`]
}

/** The month before it, with what was uploaded since. */
function amountsInPortal(before: readonly HistoryRow[], uploads: readonly SalaryImportRow[]) {
  // The key is person and batch together, since one person can have rows in several salary
  // batches. Of two rows with the same key the later one stays.
  const portal = new Map<string, Record<string, unknown>>(
    before.map((row) => [idCardBatchKey(row.证件号码, row.工资批次编码), row]),
  )
  for (const { idCard, batchCode, amounts } of uploads) {
    const key = idCardBatchKey(idCard, batchCode)
    // Uploaded fields replace the old ones and the rest stay. With 岗位工资 600 and 薪级工资 285 before,
    // an upload of 岗位工资 700 leaves 700 and 285.
    portal.set(key, { ...portal.get(key), ...amounts })
  }
  return portal
}

function isInPortal(
  { idCard, batchCode, amounts }: SalaryImportRow,
  portal: ReadonlyMap<string, Record<string, unknown>>,
) {
  // Just the fields that the import row carries are compared, to the cent; a row without amounts
  // therefore counts as being there.
  const there = portal.get(idCardBatchKey(idCard, batchCode))
  return Object.entries(amounts).every(([field, amount]) =>
    sameCents(parseNumberLoose(there?.[field]), amount),
  )
}

import { parseJsonRecord } from '../../../shared/json.ts'
import type { PushFileKind } from '../../../shared/payroll/runs/push.ts'
import { formatPeriodZh, type Period, previousPayrollPeriod } from '../../../shared/periods.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { listPeriodPushFileResults } from '../runs/index.ts'

/** Change files build on last month's: these never were recorded as arrived in the portal. */
export function listPreviousMonthPushReminders(period: Period): string[] {
  const previous = previousPayrollPeriod(period)
  const run = findClosedRun(previous)
  if (!run) return []
  const results = listPeriodPushFileResults(previous.year, previous.month)
  const outcomesOf = (kind: PushFileKind) =>
    results.filter((result) => result.kind === kind).map(({ outcome }) => outcome)
  const label = formatPeriodZh(previous)
  const reminders: string[] = []
  const remindUnlessPushed = (kind: PushFileKind, file: string) => {
    if (!outcomesOf(kind).includes('success'))
      reminders.push(`${label}的${file}文件未记录自动推送成功，若已在一体化人工完成请核实`)
  }

  // Older runs were pushed before results were kept file by file.
  const isPushedAsWhole = run.isSalaryPushed && !outcomesOf('salary').length
  if (run.hasSalaryImport && !isPushedAsWhole) remindUnlessPushed('salary', '在职工资导入')
  if (run.hasRetiredHousing) remindUnlessPushed('retired-salary', '退休房补变动')
  if (!run.hasRetiredBackpay) return reminders
  const { length: unknown } = outcomesOf('retired-backpay').filter((is) => is === 'unknown')
  if (unknown)
    reminders.push(
      `${label}的退休补发有 ${unknown} 次上传结果不明，请到一体化核实是否已补发，避免重复`,
    )
  else remindUnlessPushed('retired-backpay', '退休补发')
  return reminders
}

function findClosedRun({ year, month }: Period) {
  const run = getDatabaseSync().get<Record<string, string | null>>(
    `
    SELECT salary_import_path, retired_salary_import_path, retired_backpay_path,
      salary_push_status, report_snapshot
    FROM monthly_payroll_runs
    WHERE year = ? AND month = ? AND archived_at IS NOT NULL
    ORDER BY archived_at DESC, id DESC
    LIMIT 1`,
    [year, month],
  )
  if (!run) return undefined
  const snapshot = parseJsonRecord(run.report_snapshot) ?? {}
  const hasSheets = (sheets: unknown) => Array.isArray(sheets) && sheets.length > 0
  return {
    isSalaryPushed: run.salary_push_status === 'success',
    hasSalaryImport: !!run.salary_import_path || hasSheets(snapshot.salaryImportSheets),
    hasRetiredHousing:
      !!run.retired_salary_import_path || hasSheets(snapshot.retiredSalaryImportSheets),
    hasRetiredBackpay: !!(run.retired_backpay_path || snapshot.retiredBackpayPath),
  }
}

/** What the page says of a month's runs. */

import type { MonthCloseResult } from '../../../../shared/payroll/month/month.ts'
import {
  lacksDeclaration,
  type MonthlyPayrollRun,
  runCloseObstacle,
} from '../../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, type Period, periodOfKey } from '../../../../shared/periods.ts'
import type { Tag } from '../labels.ts'

/** Each part of the month on view that cannot be used is today's. */
export function viewedPeriodOf(monthView: string, today: Period): Period {
  // Year and month are judged separately, so the answer may mix the two sources: a valid year with
  // month 13 keeps the year and takes today's month. The year 1900 itself is refused.
  const { year, month } = periodOfKey(monthView)
  return {
    year: Number.isInteger(year) && year > 1900 ? year : today.year,
    month: Number.isInteger(month) && month >= 1 && month <= 12 ? month : today.month,
  }
}

/** A closed run goes before any later one. */
export function newestRunOf<Run extends MonthlyPayrollRun>(runs: readonly Run[]): Run | undefined {
  // With `b` closed and `a` open the first term is 1 - 0 = 1, which puts `b` first; equal flags
  // give 0, so `||` goes on to the higher id. The sort works on a copy, and an empty list answers
  // undefined.
  return runs.toSorted((a, b) => Number(!!b.archivedAt) - Number(!!a.archivedAt) || b.id - a.id)[0]
}

/** The guidance line. `createdAt` is the run's time as it is to be shown. */
export function runGuidance(run: MonthlyPayrollRun | undefined, createdAt = ''): Tag {
  if (!run) return { label: '本月暂无报账记录。', type: 'info' }
  const said = (text: string, type: Tag['type']) => ({
    label: `${recordLabel(run.id, createdAt.trim())}：${text}`,
    type,
  })
  const reason = run.outdatedReason?.trim()
  // The checks go from final to provisional: a run that is both closed and outdated is reported as
  // closed, and `runCloseObstacle` is asked only once the earlier checks have passed.
  if (run.archivedAt?.trim()) return said('已月结。本月不能再做工资报账或重新生成报表。', 'info')
  if (run.isOutdated) return said(reason ? `已过期——${reason}` : '已过期。', 'warning')
  if (lacksDeclaration(run)) return said('暂不满足月结条件。', 'warning')
  const obstacle = runCloseObstacle(run)
  return obstacle ? said(obstacle, 'warning') : said('可发起月结。', 'success')
}

/**
 * Looks only at closing and being outdated, so a run that lacks its declaration is still tagged as
 * usable here, although `runGuidance` warns about it.
 */
export function runStateTag(run: MonthlyPayrollRun): Tag {
  if (run.archivedAt) return { label: '已月结', type: 'info' }
  return run.isOutdated
    ? { label: '已过期', type: 'warning' }
    : { label: '可处理', type: 'success' }
}

/**
 * Counts what the run has recorded, not what is on disk. Null and empty paths drop out, and the
 * archive folder counts as one: two paths and a folder give 3.
 */
export function exportedFileCount(run: MonthlyPayrollRun | undefined): number {
  if (!run) return 0
  const { salaryImportPath, payrollBackpayPath, insuranceImportPath, voucherImportPath } = run
  const paths = [salaryImportPath, payrollBackpayPath, insuranceImportPath, voucherImportPath]
  return [...paths, run.archiveDir].filter(Boolean).length
}

export function monthClosedMessage({
  files,
  periodAdvance,
}: Pick<MonthCloseResult, 'files' | 'periodAdvance'>): string {
  const closed = `已月结 ${files.length} 个文件`
  // Without an advance of the period there are no worksheet rows to list, so the message ends
  // after the file count.
  if (!periodAdvance) return closed
  const rows = periodAdvance.worksheetRows.map(
    ({ worksheetName, rowCount }) => `${worksheetName}${rowCount}行`,
  )
  return `${closed}；工资数据已前滚至${formatPeriodZh(periodAdvance.to)}（${rows.join('、')}）`
}

/** Or a workbook of this month would pass for the next one's. */
export function leftFilesNotice(fileNames: readonly string[]): string {
  const names = fileNames.map((name) => `“${name}”`).join('、')
  return `月结后，${names}仍留在原处，没有归档：生成本月报表时没有用到，或者用过之后又有改动。如果是本月的文件，请自行移走，以免下个月误用。`
}

/**
 * An id that is not finite is left out, so the label never shows “#NaN”: id 7 without a time gives
 * “记录 #7”, and neither id nor time gives “本月记录”.
 */
function recordLabel(id: number, createdAt: string) {
  const record = Number.isFinite(id) ? `记录 #${id}` : '记录'
  if (createdAt) return `${record}（生成于 ${createdAt}）`
  return Number.isFinite(id) ? record : '本月记录'
}

/** What the user should know of the month and its workbook before anything runs. */

import path from 'node:path'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import { ACTIVE_SHEET_NAME, receivedFileName } from '../../../shared/payroll/sources/sources.ts'
import {
  formatPeriodZh,
  lastDayOf,
  type Period,
  payrollPeriodKey,
  periodOfDate,
  samePeriod,
} from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import { getDatabase } from '../../app/database/index.ts'
import { isFileOfVersion } from './same-source.ts'
import { readTitleMonths } from './title-months.ts'
import { listMonthlyPayrollSourceVersions } from './versions.ts'

/** The gravest first; none in an ordinary month. */
export async function listScopeWarnings(
  period: Period,
  { salaryWorkbookPath: workbookPath }: MonthlyPayrollInput,
): Promise<string[]> {
  // In the calendar's own month this is false, and the title check is the only one that can warn.
  const isLeftOpen = !samePeriod(period, periodOfDate(now()))
  // The order here is the order in which the user gets the messages; the checks run one after
  // another.
  const warnings = [
    workbookPath && (await warnOfTitle(period, workbookPath)),
    workbookPath && isLeftOpen && (await warnOfOtherWorkbook(period, workbookPath)),
    isLeftOpen &&
      `${formatPeriodZh(period)}还没有月结，本次重新生成这个月的报账：报表和凭证的日期是${period.month}月${lastDayOf(payrollPeriodKey(period))}日。程序不会自动送审这个月的工资。`,
  ]
  return warnings.filter((warning) => typeof warning === 'string')
}

/** Last month's workbook may be the newest file, or its sheet the one that was not replaced. */
async function warnOfTitle(period: Period, workbookPath: string) {
  const months = await readTitleMonths(workbookPath)
  // One matching month is enough: a title with both March 2025 and September 2024 passes for March
  // 2025. A title without any month can't be judged and gives no warning.
  if (!months.length || months.some((month) => samePeriod(month, period))) return undefined
  const named = months.map(formatPeriodZh).join('、')
  return `工资表“${receivedFileName(path.basename(workbookPath))}”的“${ACTIVE_SHEET_NAME}”标题写的是${named}，本次处理的是${formatPeriodZh(period)}。请确认没有用错月份的工资表；只是标题忘了改的，可以继续。`
}

async function warnOfOtherWorkbook(period: Period, workbookPath: string) {
  // Looks for the salary version that is current for this month, not merely the latest one
  // registered.
  const used = listMonthlyPayrollSourceVersions(await getDatabase(), period).find(
    ({ kind, status }) => kind === 'salary' && status === 'current',
  )
  // A file that was only saved again still passes, for isFileOfVersion compares what is read when
  // the bytes differ. Without a current version there is nothing to compare with, and the warning
  // is given.
  if (used && (await isFileOfVersion(used, workbookPath))) return undefined
  return `工资表“${receivedFileName(path.basename(workbookPath))}”不是${formatPeriodZh(period)}上次生成时用的那一份，可能是以后月份的。请确认它就是这个月的工资表。`
}

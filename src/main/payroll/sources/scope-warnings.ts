/** What the user should know of the month and its workbook before anything runs. */

import path from 'node:path'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import { ACTIVE_SHEET_NAME, receivedFileName } from '../../../shared/payroll/sources/sources.ts'
import { monthsNamedIn } from '../../../shared/payroll/sources/title-months.ts'
import {
  formatPeriodZh,
  lastDayOf,
  type Period,
  payrollPeriodKey,
  periodOfDate,
  samePeriod,
} from '../../../shared/periods.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { getDatabase } from '../../app/database/index.ts'
import { findSheet, readExternalWorkbook } from '../../workbooks/index.ts'
import { sheetToRowArrays } from './grid.ts'
import { hashSourceFile } from './version-copies.ts'
import { listMonthlyPayrollSourceVersions } from './versions.ts'

const TITLE_ROWS = 12

/** The gravest first; none in an ordinary month. */
export async function listScopeWarnings(
  period: Period,
  { salaryWorkbookPath: workbookPath }: MonthlyPayrollInput,
): Promise<string[]> {
  const isLeftOpen = !samePeriod(period, periodOfDate(now()))
  const warnings = [
    workbookPath && (await warnOfTitle(period, workbookPath)),
    workbookPath && isLeftOpen && (await warnOfOtherWorkbook(period, workbookPath)),
    isLeftOpen &&
      `${formatPeriodZh(period)}还没有月结，本次重新生成这个月的报账：报表和凭证的日期是${period.month}月${lastDayOf(payrollPeriodKey(period))}日。工资送审只能在当月做。`,
  ]
  return warnings.filter((warning) => typeof warning === 'string')
}

/** Last month's workbook may be the newest file, or its sheet the one that was not replaced. */
async function warnOfTitle(period: Period, workbookPath: string) {
  const months = await readTitleMonths(workbookPath)
  if (!months.length || months.some((month) => samePeriod(month, period))) return undefined
  const named = months.map(formatPeriodZh).join('、')
  return `工资表“${receivedFileName(path.basename(workbookPath))}”的“${ACTIVE_SHEET_NAME}”标题写的是${named}，本次处理的是${formatPeriodZh(period)}。请确认没有用错月份的工资表；只是标题忘了改的，可以继续。`
}

async function warnOfOtherWorkbook(period: Period, workbookPath: string) {
  const { sha256 } = await hashSourceFile(workbookPath)
  const isKnown = listMonthlyPayrollSourceVersions(await getDatabase(), period).some(
    (version) => version.status === 'current' && version.sha256 === sha256,
  )
  if (isKnown) return undefined
  return `工资表“${receivedFileName(path.basename(workbookPath))}”不是${formatPeriodZh(period)}上次生成时用的那一份，可能是以后月份的。请确认它就是这个月的工资表。`
}

async function readTitleMonths(workbookPath: string) {
  const sheet = findSheet(
    await readExternalWorkbook(workbookPath, { sheetRows: TITLE_ROWS }),
    ACTIVE_SHEET_NAME,
  )
  const rows = sheet ? sheetToRowArrays(sheet) : []
  const header = rows.findIndex((row) => row.some((cell) => withoutBlanks(cell) === '姓名'))
  const titles = rows.slice(0, Math.max(header, 0)).flat().map(withoutBlanks)
  return titles
    .filter((title) => title.includes('工资') && !isNoteOnStandard(title))
    .flatMap(monthsNamedIn)
}

/** 按2024年9月工资标准执行 names the month of a standard. A title may say so too, but in brackets. */
function isNoteOnStandard(text: string) {
  return /标准|执行/.test(text.replace(/(?<=.)[（(].*/, ''))
}

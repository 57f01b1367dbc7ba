/** Which files a month would be made from now, other than those that it was made from last. */

import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { MonthlyPayrollInput } from '../../shared/payroll/month/input.ts'
import {
  receivedFileName,
  type SourceFileVersion,
  sourceVersionKindLabel,
} from '../../shared/payroll/sources/sources.ts'
import { payrollPeriodKey, periodOfDate, samePeriod } from '../../shared/periods.ts'
import { now } from '../app/clock.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { listRunsOfMonth } from '../payroll/runs/index.ts'
import {
  assertProcessablePeriod,
  hashSourceFile,
  isIntactCopy,
  isSwitchedBackFrom,
  listMonthlyPayrollSourceVersions,
} from '../payroll/sources/index.ts'
import { paidIn, READ_AMOUNTS } from './amounts.ts'
import { OWN_FILES } from './newer-sources.ts'

const CHOSEN_FILES = {
  salary: 'salaryWorkbookPath',
  social: 'socialSecurityWorkbookPath',
  tax: 'taxWorkbookPath',
} as const

/** Names both files where the amounts differ: a draft that was only looked at may be the newest. */
export async function describeOtherSources(input: MonthlyPayrollInput = {}): Promise<string[]> {
  const db = getDatabaseSync()
  const period = assertProcessablePeriod(input)
  const isLeftOpen = !samePeriod(period, periodOfDate(now()))
  const runs = listRunsOfMonth(db, period).filter(({ isOutdated }) => !isOutdated)
  const versions = listMonthlyPayrollSourceVersions(db, period)
  const descriptions: string[] = []
  for (const used of versions.filter(({ status }) => status === 'current')) {
    const { kind, filePath, fileName } = used
    const chosen = input[CHOSEN_FILES[kind]]
    // In a month that was left open, the warnings name the workbook.
    if (!chosen || (kind === 'salary' && isLeftOpen)) continue
    const isSwitchedBack = isSwitchedBackFrom(db, period, kind, chosen)
    // The other PC has told of its version, but not of the place. A renamed file keeps the old one.
    const isInPlace =
      !filePath || chosen === filePath || runs.some((run) => run[OWN_FILES[kind]] === chosen)
    if ((isInPlace && !isSwitchedBack) || !(await paysOtherAmounts(used, chosen))) continue
    const earlier = `${isInPlace ? '切回的' : '之前用的'}“${fileName}”`
    descriptions.push(
      `${sourceVersionKindLabel(kind)}文件这次用“${receivedFileName(basename(chosen))}”，金额与${earlier}不同。如果不该用它，请先返回，把它移出“数据导入”文件夹。`,
    )
  }
  return descriptions
}

/** Not known of a version whose copy is on the other PC, or of a file that can't be read any more. */
async function paysOtherAmounts(
  { kind, archivePath, sha256, ...period }: SourceFileVersion,
  filePath: string,
) {
  try {
    if ((await hashSourceFile(filePath)).sha256 === sha256) return false
    if (!archivePath || !(await isIntactCopy(archivePath, sha256))) return false
    const [used, given] = await Promise.all(
      [archivePath, filePath].map((file) => READ_AMOUNTS[kind](file, payrollPeriodKey(period))),
    )
    return !isDeepStrictEqual(paidIn(used), paidIn(given))
  } catch (error) {
    console.warn(`“${filePath}”没有与上次使用的版本比较`, error)
    return false
  }
}

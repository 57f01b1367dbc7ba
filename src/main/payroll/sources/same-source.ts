import { isDeepStrictEqual } from 'node:util'
import type {
  SourceFileVersion,
  SourcePeriodRange,
  SourceVersionKind,
} from '../../../shared/payroll/sources/sources.ts'
import { samePeriod } from '../../../shared/periods.ts'
import { parseSocialSecurityWorkbook } from './declaration.ts'
import { parseSalaryWorkbook } from './salary-workbook.ts'
import { parseTaxWorkbook } from './tax-file.ts'
import { readMonthWords, readTitleMonths } from './title-months.ts'
import { hashSourceFile, isIntactCopy } from './version-copies.ts'

interface SourceContent {
  /** What tells it from another month's file. */
  months: unknown
  /** What the program pays by. Sets, for the order of the rows does not matter. */
  pay: unknown
}

const READERS: Record<SourceVersionKind, (filePath: string) => Promise<SourceContent>> = {
  async salary(filePath) {
    const { active, survivor, activePeople, survivorPeople } = await parseSalaryWorkbook(filePath)
    const people = [activePeople, survivorPeople].map(
      (group) =>
        new Set(group.map(({ idCard, name, values }) => ({ idCard, name, ...values, 序号: 0 }))),
    )
    return { months: await readMonthWords(filePath), pay: { active, survivor, people } }
  },
  async social(filePath) {
    const { byItem, periods } = await parseSocialSecurityWorkbook(filePath)
    return { months: lastMonthOf(periods), pay: { byItem, periods: new Set(periods) } }
  },
  async tax(filePath) {
    const { rows, periods } = await parseTaxWorkbook(filePath)
    const people = new Set(rows.map((row) => ({ ...row, rowNumber: 0 })))
    return { months: lastMonthOf(periods), pay: { people, periods: new Set(periods) } }
  },
}

/**
 * Whether the program reads the same from the file as from the version. An office program that is
 * asked to save a workbook on closing writes other bytes, and a date of today is another one by then.
 */
export async function isFileOfVersion(
  version: SourceFileVersion,
  filePath: string,
): Promise<boolean> {
  const same = await compareWithVersion(version, filePath)
  return Boolean(same?.months && same.pay)
}

/**
 * Whether the file has other amounts for the version's month. Many never change a workbook's title, so
 * one with the version's own title counts, whatever month that names. Once the month is over, such a
 * title is more likely a later month's.
 */
export async function isCorrectionOfVersion(
  version: SourceFileVersion,
  filePath: string,
  isMonthOver: boolean,
): Promise<boolean> {
  const same = await compareWithVersion(version, filePath)
  if (!same || same.pay) return false
  if (version.kind !== 'salary' || (same.months && !isMonthOver)) return same.months
  return (await readTitleMonths(filePath)).some((month) => samePeriod(month, version))
}

/** Nothing where this PC has no copy of the version to compare the file with. */
async function compareWithVersion(
  { kind, sha256, archivePath }: SourceFileVersion,
  filePath: string,
) {
  if ((await hashSourceFile(filePath)).sha256 === sha256) return { months: true, pay: true }
  if (!archivePath || !(await isIntactCopy(archivePath, sha256))) return undefined
  const read = READERS[kind]
  return Promise.all([read(filePath), read(archivePath)]).then(
    ([content, known]) => ({
      months: isDeepStrictEqual(content.months, known.months),
      pay: isDeepStrictEqual(content.pay, known.pay),
    }),
    // A file that can't be read is another one.
    () => ({ months: true, pay: false }),
  )
}

/** A declaration may also hold arrears of months before its own. */
function lastMonthOf(periods: readonly SourcePeriodRange[]) {
  return periods
    .map(({ endMonth }) => endMonth)
    .sort()
    .at(-1)
}

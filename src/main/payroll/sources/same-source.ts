import { isDeepStrictEqual } from 'node:util'
import type {
  SourceFileVersion,
  SourceVersionKind,
} from '../../../shared/payroll/sources/sources.ts'
import { parseSocialSecurityWorkbook } from './declaration.ts'
import { parseSalaryWorkbook } from './salary-workbook.ts'
import { parseTaxWorkbook } from './tax-file.ts'
import { readMonthWords } from './title-months.ts'
import { hashSourceFile, isIntactCopy } from './version-copies.ts'

/** What the program pays by. Sets, for the order of the rows does not matter. */
const READERS: Record<SourceVersionKind, (filePath: string) => Promise<unknown>> = {
  async salary(filePath) {
    const { active, survivor, activePeople, survivorPeople } = await parseSalaryWorkbook(filePath)
    const people = [activePeople, survivorPeople].map(
      (group) =>
        new Set(group.map(({ idCard, name, values }) => ({ idCard, name, ...values, 序号: 0 }))),
    )
    return { months: await readMonthWords(filePath), active, survivor, people }
  },
  async social(filePath) {
    const { byItem, periods } = await parseSocialSecurityWorkbook(filePath)
    return { byItem, periods: new Set(periods) }
  },
  async tax(filePath) {
    const { rows, periods } = await parseTaxWorkbook(filePath)
    return {
      rows: new Set(rows.map((row) => ({ ...row, rowNumber: 0 }))),
      periods: new Set(periods),
    }
  },
}

/**
 * Whether the program reads the same from the file as from the version. An office program that is
 * asked to save a workbook on closing writes other bytes, and a date of today is another one by then.
 */
export async function isFileOfVersion(
  { kind, sha256, archivePath }: SourceFileVersion,
  filePath: string,
): Promise<boolean> {
  if ((await hashSourceFile(filePath)).sha256 === sha256) return true
  if (!archivePath || !(await isIntactCopy(archivePath, sha256))) return false
  const read = READERS[kind]
  // A file that can't be read is another one.
  return Promise.all([read(filePath), read(archivePath)]).then(
    ([content, known]) => isDeepStrictEqual(content, known),
    () => false,
  )
}

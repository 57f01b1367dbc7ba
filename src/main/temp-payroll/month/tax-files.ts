/*
 * Finds the tax workbooks that count for a reported month and tests whether their amounts can be
 * relied on before they are parsed. Every file found carries its hash, so a caller can list again
 * later and notice a change. Recognising a file's kind, reading it and knowing the month's sources
 * are left to other modules.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { LARGEST_AMOUNT } from '../../../shared/temp-payroll/fields.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { digestOfFile } from '../../app/digests.ts'
import { importFolderPath } from '../../app/instance/index.ts'
import { detectMonthlyPayrollSourceKind, findMonthSources } from '../../import-folder/index.ts'
import {
  findFailedCell,
  findHeaderColumn,
  findHeaderRowContainingAll,
  readWorkbookForParsing,
  sheetToRowArrays,
} from '../../payroll/sources/index.ts'
import { readExternalWorkbook } from '../../workbooks/index.ts'

export interface TaxFile {
  fileName: string
  path: string
  sha256: string
}

/** All that lie in the import folder; after a switch back our copy, which counts instead of them. */
export async function listTaxFilesOf(reportPeriod: string): Promise<TaxFile[]> {
  const inFolder = await listTaxWorkbooksInImportFolder()
  const { name: fileName = '', path = '' } = (await findMonthSources(reportPeriod)).tax
  // With no tax workbook in the folder the answer is empty, without a look at the copy. When the
  // current source lies in the folder itself, all the folder's files are returned, so that a
  // second one is noticed.
  if (!inFolder.length || dirname(path) === importFolderPath()) return inFolder
  // A copy that has gone from the disk counts as no file.
  return existsSync(path) ? [{ fileName, path, sha256: await digestOfFile(path) }] : []
}

async function listTaxWorkbooksInImportFolder() {
  const files: TaxFile[] = []
  for (const fileName of await listWorkbookNames()) {
    const path = importFolderPath(fileName)
    if ((await detectMonthlyPayrollSourceKind(path)) === 'tax')
      files.push({ fileName, path, sha256: await digestOfFile(path) })
  }
  return files
}

/** A tax file that is too damaged to be recognised is among these. */
export async function listUnreadableWorkbooks(): Promise<string[]> {
  const unreadable: string[] = []
  for (const name of await listWorkbookNames())
    if (!(await detectMonthlyPayrollSourceKind(importFolderPath(name))))
      await readExternalWorkbook(importFolderPath(name), { sheetRows: 1 }).catch(() =>
        unreadable.push(name),
      )
  return unreadable
}

/** The parser reads a text as 0; here it would take a person's tax away. */
export async function validateTemporaryPayrollTaxFile(path: string) {
  // Only the first sheet is checked.
  const [sheet] = (await readWorkbookForParsing(path)).sheets
  if (!sheet) throw new Error('个税文件没有工作表')
  const grid = sheetToRowArrays(sheet)
  const headerRow = findHeaderRowContainingAll(grid, ['姓名', '证件号码'])
  if (headerRow < 0) throw new Error('个税文件缺少姓名或证件号码表头')
  const column = findHeaderColumn(grid[headerRow], ['应补（退）税额', '本期应补（退）税额'])
  if (column < 0) throw new Error('个税文件缺少本期应补（退）税额，不使用累计税额代替')

  // Grid rows count from 0 and Excel's from 1, so grid row 1 is reported as row 2.
  for (let row = headerRow + 1; row < grid.length; row++) {
    if (findFailedCell(sheet, row, column))
      throw new Error(`个税文件第${row + 1}行税额公式错误或缺少计算结果，请在Excel中核查后重新保存`)
    // Thousands commas are dropped: 1,234.50 becomes 1234.50 and passes, as does a refund such as
    // -12.5. An empty cell is accepted; a text such as 四十五 is not.
    const text = toTrimmedText(grid[row][column]).replaceAll(',', '')
    if (text && !(/^-?\d+(\.\d+)?$/.test(text) && Math.abs(Number(text)) <= LARGEST_AMOUNT))
      throw new Error(`个税文件第${row + 1}行税额不是有效金额，请检查数值或公式`)
  }
}

async function listWorkbookNames() {
  const entries = await readdir(importFolderPath(), { withFileTypes: true })
  // Names beginning with ~$ are the lock files Excel keeps beside an open workbook. Sorting gives
  // a fixed order, which matters because callers hash the whole list to detect a change.
  return entries
    .filter((entry) => entry.isFile() && /^(?!~\$).*\.xlsx?$/i.test(entry.name))
    .map(({ name }) => name)
    .sort()
}

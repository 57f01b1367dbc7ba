import { existsSync, statSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import {
  type ParsedSalaryWorkbook,
  salaryTaxDiffersFromTaxFile,
  type TaxAmounts,
} from '../../../shared/payroll/sources/sources.ts'
import type { Period } from '../../../shared/periods.ts'
import { listNames, messageOf } from '../../../shared/text.ts'
import { guardDevIsolatedPath } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { replaceFile, setModifiedTime, uniqueFilePathInDir } from '../../app/files.ts'
import { tempPeriodPath } from '../../app/instance/index.ts'
import { runPowerShellEncodedCommand, withScriptDataFile } from '../../excel/index.ts'
import { findPeopleWithoutTax, withTaxWritten } from './tax-cells.ts'
import { buildTaxWriteBackScript } from './tax-script.ts'
import { releaseArchiveCopy } from './versions.ts'

const FAILURE_LABEL = 'Excel 回写工资表个税失败'

interface TaxWriteBack {
  workbookPath: string
  /** As parsed, before the tax file's amounts were applied to it. */
  salary: ParsedSalaryWorkbook
  taxes: TaxAmounts
  period: Period
  /** The local time of the generation, as 14 digits. */
  stamp: string
  /** Serves again where it still exists: it holds the workbook from before the first write-back. */
  earlierBackupPath?: string | null
}

/** Answers the path of the backup; nothing when no tax differs and the workbook was left alone. */
export async function writeTaxBackIntoSalaryWorkbook(
  writeBack: TaxWriteBack,
): Promise<string | undefined> {
  const { workbookPath, salary, taxes, period } = writeBack
  if (!salaryTaxDiffersFromTaxFile(salary, taxes)) return undefined
  if (!workbookPath || !existsSync(guardDevIsolatedPath(workbookPath)))
    throw new Error(`工资表文件不存在，无法回写个税：${workbookPath || '未提供路径'}`)
  await releaseArchiveCopy(period, workbookPath)
  return shell().startPowerShell ? writeWithExcel(writeBack) : writeWithoutExcel(writeBack)
}

async function writeWithExcel(writeBack: TaxWriteBack) {
  const writtenAt = timeOnceWritten(writeBack.workbookPath)
  const backupPath = await backUp(writeBack)
  const workbookPath = path.resolve(writeBack.workbookPath)
  await withScriptDataFile('tax-write-back', writeBack.taxes, async (dataPath) => {
    const script = buildTaxWriteBackScript({ workbookPath, dataPath })
    await runPowerShellEncodedCommand(script, FAILURE_LABEL)
    // Excel has ended by now; before that its last save would set the time again.
    setModifiedTime(workbookPath, writtenAt)
  })
  const missed = await findPeopleWithoutTax(await readFile(workbookPath), writeBack.taxes)
  if (missed.length)
    throw new Error(
      `${FAILURE_LABEL}：${listNames(missed.map(({ name }) => name))} 的个税没有写进工资表。请自己填进工资表并保存，然后重试；所有人的都没有写进时，请先确认杀毒软件没有拦截 Excel 和 PowerShell`,
    )
  return backupPath
}

async function writeWithoutExcel(writeBack: TaxWriteBack) {
  const { workbookPath, taxes } = writeBack
  try {
    const content = await withTaxWritten(await readFile(workbookPath), taxes)
    const backupPath = await backUp(writeBack)
    replaceFile(workbookPath, content, timeOnceWritten(workbookPath))
    return backupPath
  } catch (cause) {
    throw new Error(`${FAILURE_LABEL}：${messageOf(cause)}`, { cause })
  }
}

/**
 * Hardly newer than it was: a correction that somebody has saved meanwhile must stay the newest file.
 * One second, for whoever keeps something about the workbook goes by its size and time.
 */
function timeOnceWritten(workbookPath: string) {
  return new Date(statSync(workbookPath).mtimeMs + 1000)
}

async function backUp({ workbookPath, period, stamp, earlierBackupPath }: TaxWriteBack) {
  if (earlierBackupPath && existsSync(earlierBackupPath)) return earlierBackupPath
  const folder = tempPeriodPath(period.year, period.month, '工资表回写备份')
  await mkdir(folder, { recursive: true })
  const { name, ext } = path.parse(workbookPath)
  const stem = `个税回写前_${stamp}_${name.replace(/[<>:"/\\|?*]+/g, '_') || '工资表'}`
  const content = await readFile(workbookPath)
  const target = uniqueFilePathInDir(folder, stem + (ext || '.xlsx'))
  replaceFile(target, content)
  return target
}

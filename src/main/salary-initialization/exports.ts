/*
 * Turns one workbook that arrives as base64 text into a file and checks that it can be imported.
 * Name and content are tested before anything is written, whereas recognising the worksheet needs
 * the file on disk. A file that fails there stays in the folder, which the caller has to remove.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { PortalSalaryExportFile } from '../../shared/portal/salary-initialization.ts'
import { toTrimmedText, withoutReservedSigns } from '../../shared/text.ts'
import { isSalaryWorksheetName } from '../../shared/worksheets/personnel.ts'
import { previewWorksheetImport } from '../worksheets/import/index.ts'

/**
 * Counts the extension but not the number in front: a name ending in .xls keeps 116 characters.
 */
const LONGEST_NAME = 120

export interface PreparedExport {
  filePath: string
  worksheetId: string
}

/** Writes one of the portal's workbooks into the folder and makes sure that it holds salaries. */
export async function prepareExport(
  file: PortalSalaryExportFile,
  position: number,
  folder: string,
): Promise<PreparedExport> {
  const filename = toTrimmedText(file?.filename)
  const base64 = toTrimmedText(file?.base64)
  // The Windows rules split at both kinds of slash on every platform, so folder parts of the name
  // are dropped.
  const { name, ext } = path.win32.parse(filename)
  if (!['.xls', '.xlsx', '.csv'].includes(ext.toLowerCase()))
    throw new Error(`初始化文件格式不支持：${filename || '未命名文件'}`)
  if (!base64) throw new Error(`初始化文件内容为空：${filename}`)

  // The extension stays: it tells the reader the format.
  const safeName = withoutReservedSigns(name)
    .replace(/\s+/g, '_')
    .slice(0, LONGEST_NAME - ext.length)
  // The position keeps workbooks of the same name apart: the first becomes 01_, the second 02_.
  const filePath = path.join(folder, `${String(position).padStart(2, '0')}_${safeName}${ext}`)
  await writeFile(filePath, Buffer.from(base64, 'base64'))

  const { worksheetId, worksheetName, totalRows } = await previewWorksheetImport(filePath)
  if (!isSalaryWorksheetName(worksheetName))
    throw new Error(`不是工资数据三表的导出文件：${filename}（识别为 ${worksheetName}）`)
  if (!totalRows) throw new Error(`初始化文件没有可导入数据：${filename}`)
  return { filePath, worksheetId }
}

/*
 * Turns an untyped choice of source into the path of an existing regular file within the import
 * limit. Absolute paths and bare names pass different checks of their text, then share one check
 * on disk.
 */
import { stat } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import { guardDevIsolatedPath } from '../../app/development/index.ts'
import { importFolderPath } from '../../app/instance/index.ts'
import { assertFileWithinImportLimit } from '../../workbooks/index.ts'

/** Takes the absolute path of a workbook, or the name of a file in the import folder. */
export async function resolveTemporaryPayrollSourcePath(source: unknown): Promise<string> {
  // Anything but a string becomes empty, so it is not absolute and gets refused by the file-name
  // check.
  const path = typeof source === 'string' ? source.trim() : ''
  if (!isAbsolute(path)) return checkedFile(resolveImportFolderFileName(source))
  if (path.includes('\0') || path.split(/[\\/]/).includes('..') || !/\.xlsx?$/i.test(path))
    throw new Error('请选择有效的校聘工资 Excel 来源文件（.xls / .xlsx）')
  return checkedFile(guardDevIsolatedPath(path))
}

export function resolveImportFolderFileName(name: unknown): string {
  if (typeof name !== 'string') throw new Error('请选择有效的临时工资来源文件')
  // Two dots are refused anywhere here, even in a..b.xls; an absolute path is refused only for a
  // whole segment of them, as in /a/../b.xls.
  if (!name.trim() || /[\\/\0]|\.\./.test(name))
    throw new Error('来源文件名不合法，请从数据导入目录重新选择')
  return importFolderPath(name.trim())
}

async function checkedFile(path: string) {
  const file = await stat(path).catch((cause) => {
    throw new Error(`找不到或无法读取“${basename(path)}”，请重新选择校聘工资表`, { cause })
  })
  if (!file.isFile()) throw new Error('工资来源文件不是普通文件')
  await assertFileWithinImportLimit(path, '校聘工资表')
  return path
}

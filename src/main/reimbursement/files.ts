import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { formatLocalDate } from '../../shared/dates.ts'
import { now } from '../app/clock.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { isFile, renamePatiently, uniqueVersionedPath } from '../app/files.ts'
import {
  getInvoiceFilesDir,
  getWatchDir,
  isInsideOrEqual,
  resolveCheckedPath,
} from '../app/instance/index.ts'
import { openDocument } from '../app/open-document.ts'

/** Every path that a page names passes here before a file is touched; answers it resolved. */
export function assertPathInAllowedRoots(
  value: unknown,
  roots: readonly string[],
  label = '文件路径',
): string {
  const file = resolveCheckedPath(value)
  if (!isInsideAnyRoot(file, roots)) throw new Error(`${label}不在允许的目录范围内`)
  return file
}

export function isInsideAnyRoot(file: string, roots: readonly string[]): boolean {
  return roots.some((root) => isInsideOrEqual(file, root))
}

export function invoiceFileRoots(): string[] {
  return [getInvoiceFilesDir(), getWatchDir()]
}

/** Answers where the file lies now; null when there was none. */
export function moveInvoiceFileToTrash(filePath: unknown): string | null {
  if (!filePath) return null
  const file = assertPathInAllowedRoots(filePath, invoiceFileRoots(), '发票文件')
  return isFile(file) ? moveUnderFreeName(file, thisMonthsInvoiceFolder('_trash')) : null
}

export function thisMonthsInvoiceFolder(section: string): string {
  return path.join(getInvoiceFilesDir(), section, formatLocalDate(now()).slice(0, 7))
}

/** Answers where the file lies now. */
export function moveUnderFreeName(file: string, folder: string, fileName = path.basename(file)) {
  try {
    mkdirSync(guardDevIsolatedPath(folder), { recursive: true })
    const target = uniqueVersionedPath(folder, fileName)
    renamePatiently(file, target)
    return target
  } catch (cause) {
    throw new Error(`“${path.basename(file)}”无法移走。请确认该文件没有打开，然后重试`, { cause })
  }
}

export function restoreInvoiceFileFromTrash(trashPath: string, formerPath: string) {
  if (existsSync(formerPath)) throw new Error('原附件路径已被占用，不能覆盖恢复')
  renamePatiently(trashPath, formerPath)
}

/** Fails with the system's own text when that could not open it. */
export async function openWithSystem(file: string) {
  const failure = await openDocument(file)
  if (failure) throw new Error(failure)
}

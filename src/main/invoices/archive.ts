/** The store of the invoices' files, by the month in which each came in. */

import { randomInt } from 'node:crypto'
import { constants, copyFileSync, mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { buildArchiveFileName } from '../../shared/invoices/files.ts'
import type { ArchiveNameParts, InvoiceKeys } from '../../shared/invoices/intake.ts'
import { now } from '../app/clock.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { digestOfFile } from '../app/digests.ts'
import { isFile, uniqueVersionedPath } from '../app/files.ts'
import { getInvoiceFilesDir } from '../app/instance/index.ts'
import { assertPathInAllowedRoots, thisMonthsInvoiceFolder } from '../reimbursement/index.ts'
import { findHardDuplicate } from './duplicates.ts'

/** Copies the file into the archive unless its invoice is registered already. */
export async function archiveAndRename(
  sourcePath: string,
  keys: InvoiceKeys,
  name: ArchiveNameParts,
) {
  if (!isFile(sourcePath)) throw new Error('源文件不存在')
  const hash = await digestOfFile(guardDevIsolatedPath(sourcePath))
  const duplicate = findHardDuplicate(await getDatabase(), { ...keys, fileHash: hash })
  return duplicate ? { hash, duplicate } : { hash, archivedPath: copyIntoArchive(sourcePath, name) }
}

/** Answers the path of the copy, which lies in this month's folder of `section`. */
export function copyIntoArchive(sourcePath: string, name: ArchiveNameParts, section = ''): string {
  const extension = path.extname(sourcePath).toLowerCase()
  const folder = thisMonthsInvoiceFolder(section)
  mkdirSync(guardDevIsolatedPath(folder), { recursive: true })
  const fileName = buildArchiveFileName(name, extension) ?? fallbackFileName(extension)
  return copyUnderFreeName(sourcePath, folder, fileName)
}

/** The old name goes last, so that the invoice has its file at every moment. */
export async function renameArchive(request: ArchiveNameParts & { filePath: string }) {
  const file = assertPathInAllowedRoots(request.filePath, [getInvoiceFilesDir()], '归档文件')
  if (!isFile(file)) throw new Error('原文件不存在')
  const { dir, base, name, ext } = path.parse(file)
  const wanted = buildArchiveFileName(request, ext)
  if (!wanted) return { data: request.filePath, renamed: false }
  if ([base, name.replace(/_v\d+$/, '') + ext].includes(wanted))
    return { data: file, renamed: false }

  const renamed = copyUnderFreeName(file, dir, wanted)
  try {
    const sql = 'UPDATE invoice SET file_path = ? WHERE file_path IN (?, ?)'
    await transact((db) => db.run(sql, [renamed, file, request.filePath]))
  } catch (error) {
    discardCopy(renamed)
    throw error
  }
  discardCopy(file)
  return { data: renamed, renamed: true }
}

/** For a file that no invoice points to: if it can't go, it does no harm. */
export function discardCopy(file: string) {
  try {
    rmSync(guardDevIsolatedPath(file), { force: true })
  } catch (error) {
    console.warn('[invoice] 多余的文件副本没有删除:', error)
  }
}

function copyUnderFreeName(sourcePath: string, folder: string, fileName: string): string {
  const target = guardDevIsolatedPath(uniqueVersionedPath(folder, fileName))
  copyFileSync(guardDevIsolatedPath(sourcePath), target, constants.COPYFILE_EXCL)
  return target
}

function fallbackFileName(extension: string): string {
  const random = randomInt(36 ** 6).toString(36)
  return `${now().getTime()}_${random.padStart(6, '0')}${extension}`
}

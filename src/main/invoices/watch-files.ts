/** What is done to the files in the watch folder. */

import { rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { now } from '../app/clock.ts'
import { isFile } from '../app/files.ts'
import { getWatchDir, isInsideOrEqual, resolveCheckedPath } from '../app/instance/index.ts'
import { assertPathInAllowedRoots, moveUnderFreeName } from '../reimbursement/index.ts'

export function assertInWatchDir(value: unknown, label: string): string {
  return assertPathInAllowedRoots(value, [getWatchDir()], label)
}

/** Gives a duplicate an ending that no listing shows; null when there is no such watch file. */
export function quarantineFile(filePath: unknown): string | null {
  const file = resolveCheckedPath(filePath)
  if (!isInsideOrEqual(file, getWatchDir()) || !isFile(file)) return null
  const { name, ext } = path.parse(file)
  return moveUnderFreeName(file, getWatchDir(), `${name}_${now().getTime()}${ext}.duplicate`)
}

export function removeFromWatchDir(filePath: unknown) {
  rmSync(assertInWatchDir(filePath, '监控目录文件'), { force: true })
}

/** Null when the workbook has gone already. */
export function moveWatchedWorkbook(filePath: string, folder: string): string | null {
  const file = assertInWatchDir(filePath, '监控目录表格')
  return isFile(file) ? moveUnderFreeName(file, folder) : null
}

export function sizeOfFile(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0
}

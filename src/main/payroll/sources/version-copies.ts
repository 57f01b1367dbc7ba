/*
 * Keeps copies of source files under the temp root, in folders by period and kind, and checks them
 * by their SHA-256. A caller hashes a file first and hands that digest to the archiving step,
 * which refuses content that no longer matches it. The same digest later tells whether a copy is
 * intact.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { utcTimestamp } from '../../../shared/dates.ts'
import {
  receivedFileName,
  type SourceVersionKind,
} from '../../../shared/payroll/sources/sources.ts'
import { type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { withoutReservedSigns } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { guardDevIsolatedPath } from '../../app/development/index.ts'
import { digestOfFile, sha256Hex } from '../../app/digests.ts'
import { replaceFile } from '../../app/files.ts'
import { isInsideOrEqual, tempRootPath } from '../../app/instance/index.ts'

export async function hashSourceFile(
  filePath: string,
): Promise<{ size: number; modifiedAt: Date; sha256: string }> {
  const stats = await stat(guardDevIsolatedPath(filePath))
  if (!stats.isFile()) throw new Error(`源文件不是普通文件：${filePath}`)
  return { size: stats.size, modifiedAt: stats.mtime, sha256: await digestOfFile(filePath) }
}

/** Makes our own copy of the content with this digest, as old as the file, and answers its path. */
export async function archiveSourceVersionCopy(
  period: Period,
  kind: SourceVersionKind,
  sourcePath: string,
  sha256: string,
): Promise<string> {
  const sourceName = path.basename(sourcePath)
  const { mtime } = await stat(sourcePath)
  const content = await readFile(sourcePath)
  // The digest was taken in an earlier read. Had the file been saved since, the copy would hold
  // content other than its version claims.
  if (sha256Hex(content) !== sha256)
    throw new Error(`“${sourceName}”在读取期间被改动，请保存并关闭该文件后重试`)

  const folder = path.join(copiesFolder(), payrollPeriodKey(period), kind)
  await mkdir(folder, { recursive: true })
  const prefix = `${utcTimestamp(now(), '_', 2)}_${sha256.slice(0, 12)}`
  const name = withoutReservedSigns(receivedFileName(sourceName))
  // A name already taken gets a counter before the file name, _1 first, so an existing copy is not
  // overwritten.
  let target = path.join(folder, `${prefix}_${name}`)
  for (let counter = 1; existsSync(target); counter++)
    target = path.join(folder, `${prefix}_${counter}_${name}`)
  replaceFile(target, content, mtime)
  return target
}

export async function isIntactCopy(archivePath: string, sha256: string): Promise<boolean> {
  return existsSync(archivePath) && (await hashSourceFile(archivePath)).sha256 === sha256
}

/**
 * Goes by location alone; the file need not exist or belong to a version.
 */
export function isOwnCopy(filePath: string): boolean {
  return isInsideOrEqual(filePath, copiesFolder())
}

function copiesFolder() {
  return tempRootPath('source-versions')
}

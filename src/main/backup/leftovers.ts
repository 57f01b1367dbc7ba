import { readdir, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DRAFT_ENDING, getBackupFolder } from './folder.ts'
import { isWorkFolderName, removeWorkFolder } from './work-folder.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** A program that was killed leaves half a backup, or whole copies of the salary data. */
export async function removeLeftovers() {
  for (const name of await readdir(getBackupFolder()))
    if (name.endsWith(DRAFT_ENDING)) await rm(path.join(getBackupFolder(), name), { force: true })

  for (const name of await readdir(tmpdir())) {
    const folder = path.join(tmpdir(), name)
    if (isWorkFolderName(name) && (await isOlderThanDay(folder))) await removeWorkFolder(folder)
  }
}

/** The other installation on this PC may be at work in a folder of today, or just removing it. */
async function isOlderThanDay(folder: string): Promise<boolean> {
  const modifiedAt = await stat(folder).then(
    ({ mtimeMs }) => mtimeMs,
    () => Date.now(),
  )
  // By the machine's clock, as the file times are.
  return Date.now() - modifiedAt > DAY_MS
}

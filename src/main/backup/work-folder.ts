import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

export const WORK_FOLDER_PREFIX = 'xinchou-'

/** Hands out a fresh temporary folder, which goes away with its content when `use` ends. */
export async function withWorkFolder<Result>(
  purpose: 'database-snapshot' | 'full-restore' | 'emergency',
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), `${WORK_FOLDER_PREFIX}${purpose}-`))
  try {
    return await use(folder)
  } finally {
    await removeWorkFolder(folder)
  }
}

export function removeWorkFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 })
}

/*
 * Lends out temporary folders and removes them when the work ends, whether it succeeds or fails.
 * The prefixes that name the folders also serve to recognise them later by name alone.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

const PREFIXES = {
  'database-snapshot': 'xinchou-database-snapshot-',
  'full-restore': 'xinchou-full-restore-',
  emergency: 'xinchou-emergency-',
  'legacy-restore': 'pjxt-restore-',
}

/** Hands out a fresh temporary folder, which goes away with its content when `use` ends. */
export async function withWorkFolder<Result>(
  purpose: keyof typeof PREFIXES,
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), PREFIXES[purpose]))
  try {
    // The `await` matters: without it the folder would be removed while `use` is still working in
    // it.
    return await use(folder)
  } finally {
    await removeWorkFolder(folder)
  }
}

export function isWorkFolderName(name: string): boolean {
  return Object.values(PREFIXES).some((prefix) => name.startsWith(prefix))
}

export function removeWorkFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 })
}

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

const PURPOSES = ['database-snapshot', 'full-restore', 'emergency'] as const
type Purpose = (typeof PURPOSES)[number]

/** Hands out a fresh temporary folder, which goes away with its content when `use` ends. */
export async function withWorkFolder<Result>(
  purpose: Purpose,
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), prefixOf(purpose)))
  try {
    return await use(folder)
  } finally {
    await removeWorkFolder(folder)
  }
}

export function isWorkFolderName(name: string): boolean {
  return PURPOSES.some((purpose) => name.startsWith(prefixOf(purpose)))
}

export function removeWorkFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 })
}

function prefixOf(purpose: Purpose): string {
  return `xinchou-${purpose}-`
}

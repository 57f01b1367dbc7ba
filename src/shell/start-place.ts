import { statSync } from 'node:fs'
import { basename, dirname } from 'node:path'

/** Where a dialog begins: a folder is shown, a file's folder is shown with its name proposed. */
export function startPlace(defaultPath: string | undefined, otherwise: string) {
  if (!defaultPath) return { folder: otherwise, name: '' }
  const isFolder = statSync(defaultPath, { throwIfNoEntry: false })?.isDirectory()
  if (isFolder) return { folder: defaultPath, name: '' }
  // A plain file name has no folder of its own.
  const folder = dirname(defaultPath)
  return { folder: folder === '.' ? otherwise : folder, name: basename(defaultPath) }
}

import { statSync } from 'node:fs'
import path from 'node:path'
import { shell } from './environment.ts'

/** What the program writes or takes in. Anything else may be a program, a script or a shortcut. */
const DOCUMENT =
  /\.(xlsx?|xlsm|csv|pdf|ofd|xml|jpe?g|png|bmp|gif|webp|heic|tiff?|zip|qhxcbackup|sqlite|json|txt|log|md)$/i

/**
 * Opens a folder, or a document with its program; answers what went wrong, or an empty text. The path
 * may come from a database that somebody else has made.
 */
export async function openDocument(file: string): Promise<string> {
  const isFolder = statSync(file, { throwIfNoEntry: false })?.isDirectory()
  // The system would also take an address, and start whatever program its scheme names.
  if (!path.isAbsolute(file) || (!isFolder && !DOCUMENT.test(file)))
    return `“${path.basename(file)}”不是报表、发票或备份文件，程序不会打开它`
  return shell().openPath(file)
}

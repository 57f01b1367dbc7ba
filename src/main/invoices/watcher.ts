/*
 * Takes what is dropped into the watch folder along two ways: workbooks go to
 * routeWatchedWorkbook, invoice files are reported to the page. startWatch keeps one watch for the
 * process and reacts to each settled file, while scanWatchDir goes through the folder when it is
 * called and returns the invoice files. Both create the subfolders for imported and failed files
 * first, and both tell the two kinds apart by the name and ending that describe gives.
 */
import { mkdirSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { INVOICE_FILE_EXTENSIONS } from '../../shared/invoices/files.ts'
import type { InvoiceFileDetectedEvent, WatchedInvoiceFile } from '../../shared/invoices/intake.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import {
  getWatchDir,
  importedFolder,
  importFailedFolder,
  watchForDroppedFiles,
} from '../app/instance/index.ts'
import { outsideAnyRequest } from '../app/requests/index.ts'
import { mainWindow } from '../app/window/index.ts'
import { routeWatchedWorkbook } from './register/route.ts'

/**
 * Set as soon as a start begins, and cleared again if that start fails.
 */
let watching: Promise<void> | undefined

/** From now on new registers are imported and new invoice files announced to the page. */
export async function startWatch() {
  // Read before the next statement, which sets watching and would make the answer 'already
  // watching' even for the first call.
  const answer = watching ? 'already watching' : 'watching'
  // Calls made during a start share its promise. A failure clears it, so that a later call can try
  // again, and is thrown on to those waiting.
  watching ??= outsideAnyRequest(watchFolder).catch((error) => {
    watching = undefined
    throw error
  })
  await watching
  return answer
}

/** Imports the registers that lie in the folder and lists its invoice files, the newest first. */
export async function scanWatchDir(): Promise<WatchedInvoiceFile[]> {
  ensureWatchDirFolders()
  for (const file of await listFiles())
    if (isWatchedWorkbookFile(file)) await routeWatchedWorkbook(file.path)
  // Listed anew, as files may have come or gone during the imports. ISO times sort as text in the
  // order of time.
  return (await listFiles()).filter(isInvoiceFile).sort((a, b) => b.mtime.localeCompare(a.mtime))
}

async function watchFolder() {
  ensureWatchDirFolders()
  await watchForDroppedFiles({
    settledAfterMs: 1000,
    checkEveryMs: 200,
    onFile: (filePath) => takeNewFile(describe(filePath)),
    onError: logFailure,
  })
}

function takeNewFile(file: InvoiceFileDetectedEvent) {
  // Nobody awaits the import here, so its failure has to be caught on the spot.
  if (isWatchedWorkbookFile(file)) routeWatchedWorkbook(file.path).catch(logFailure)
  else if (isInvoiceFile(file)) mainWindow()?.send('invoice:fileDetected', file)
}

async function listFiles(): Promise<WatchedInvoiceFile[]> {
  const files: WatchedInvoiceFile[] = []
  for (const name of await readdir(getWatchDir())) {
    const file = describe(path.join(getWatchDir(), name))
    // The queue may have taken it away meanwhile.
    const facts = await stat(file.path).catch(() => undefined)
    if (facts?.isFile()) files.push({ ...file, size: facts.size, mtime: facts.mtime.toISOString() })
  }
  return files
}

function describe(filePath: string): InvoiceFileDetectedEvent {
  const { base, ext } = path.parse(filePath)
  // The name keeps its ending; ext is in lower case, so that .XLSX passes the tests below too.
  return { name: base, path: filePath, ext: ext.toLowerCase() }
}

function isInvoiceFile({ ext }: InvoiceFileDetectedEvent): boolean {
  return INVOICE_FILE_EXTENSIONS.includes(ext)
}

function isWatchedWorkbookFile({ name, ext }: InvoiceFileDetectedEvent): boolean {
  // A name that begins with ~$ is the lock file beside an open workbook, not a workbook.
  return ['.xlsx', '.xls'].includes(ext) && !name.startsWith('~$')
}

function ensureWatchDirFolders() {
  for (const folder of [importedFolder(), importFailedFolder()])
    mkdirSync(guardDevIsolatedPath(folder), { recursive: true })
}

function logFailure(error: unknown) {
  console.error('[invoice-watcher] 监听数据导入文件夹出错', error)
}

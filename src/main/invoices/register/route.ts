/*
 * Takes a workbook from the watched folder, imports it if it is a register, moves it to the folder
 * that fits the outcome and sends the result to the page. The rows and the note of their import
 * are written in one transaction, the file is moved after that, and a second transaction clears
 * the note. This order lets a failed move be repeated without storing the rows again.
 */
import path from 'node:path'
import type {
  RegisterImportCounts,
  RegisterWorkbookResult,
} from '../../../shared/invoices/intake.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { digestOfFile } from '../../app/digests.ts'
import { isFile } from '../../app/files.ts'
import { importedFolder, importFailedFolder } from '../../app/instance/index.ts'
import { runWhenFree } from '../../app/requests/index.ts'
import { readJsonSetting, writeJsonSetting } from '../../app/settings/index.ts'
import { mainWindow } from '../../app/window/index.ts'
import { readExternalWorkbook, type Workbook } from '../../workbooks/index.ts'
import { assertInWatchDir, moveWatchedWorkbook } from '../watch-files.ts'
import { insertRegisterLines } from './import.ts'
import { extractInvoiceWorkbookRows } from './lines.ts'
import { shouldRouteToInvoiceWorkbook } from './sheet.ts'

/**
 * What each register brought, by its hash, from its import until it lies in 已导入. So one that is
 * open in Excel, or was left behind when the program ended, is not imported twice.
 */
const AWAITING_MOVE_KEY = 'invoice.registers-awaiting-move'

/**
 * Paths being handled in this process, so that a second call for the same file returns at once
 * while the first still waits.
 */
const underWay = new Set<string>()

/** Imports a register and tells the page; any other workbook stays for the worksheet import. */
export async function routeWatchedWorkbook(filePath: string) {
  const file = assertInWatchDir(filePath, '发票登记工作簿')
  // No await stands between this check and the add below, so two calls cannot both get past it.
  if (underWay.has(file) || !isFile(file)) return
  underWay.add(file)
  try {
    const hash = await digestOfFile(file).catch(() => undefined)
    const workbook = await readExternalWorkbook(file, { cellDates: true }).catch(() => undefined)
    // A file that cannot be read ends here too: it stays where it is, and the page gets no event.
    if (!hash || !workbook || !shouldRouteToInvoiceWorkbook(workbook)) return
    const result = await runWhenFree('导入发票登记表', () => importAndMove(file, hash, workbook))
    mainWindow()?.send('invoice:processItemDone', result)
  } finally {
    underWay.delete(file)
  }
}

async function importAndMove(
  filePath: string,
  hash: string,
  workbook: Workbook,
): Promise<RegisterWorkbookResult> {
  const names = { filePath, fileName: path.basename(filePath) }
  // Declared outside the try so that the catch can tell a failed import, where it is still
  // undefined, from a failed move after the rows were stored.
  let counts: RegisterImportCounts | undefined
  try {
    counts = await transact((db) => importOnce(db, hash, workbook))
    const [status, folder] = counts.importedCount
      ? (['excel-imported', importedFolder()] as const)
      : (['excel-skipped', importFailedFolder()] as const)
    const movedTo = moveWatchedWorkbook(filePath, folder)
    // Without this, the same file dropped again later would bring back the old counts and no rows.
    await transact((db) => noteAwaitingMove(db, hash, undefined))
    return { ...names, status, ...counts, movedTo }
  } catch (error) {
    console.error('[invoice] 发票登记表格导入失败', error)
    const done = counts?.importedCount ? `已导入 ${counts.importedCount} 行，但` : ''
    const reason = done + (messageOf(error) || '发票登记表格导入失败')
    return { ...names, status: 'excel-error', reason, movedTo: setAside(filePath) }
  }
}

function importOnce(db: Connection, hash: string, workbook: Workbook): RegisterImportCounts {
  const earlier = readJsonSetting(db, AWAITING_MOVE_KEY)?.[hash]
  if (earlier) return earlier as RegisterImportCounts
  const { rows, ...skipped } = extractInvoiceWorkbookRows(workbook)
  const counts = { ...skipped, importedCount: rows.length }
  insertRegisterLines(db, rows)
  // A register without good lines leaves no note, so it is read afresh each time.
  if (rows.length) noteAwaitingMove(db, hash, counts)
  return counts
}

function noteAwaitingMove(db: Connection, hash: string, counts: RegisterImportCounts | undefined) {
  const awaiting = readJsonSetting(db, AWAITING_MOVE_KEY)
  writeJsonSetting(db, AWAITING_MOVE_KEY, { ...awaiting, [hash]: counts })
}

/**
 * Runs while another error is being reported, so a failed move gives null instead of hiding that
 * error.
 */
function setAside(filePath: string): string | null {
  try {
    return moveWatchedWorkbook(filePath, importFailedFolder())
  } catch {
    return null
  }
}

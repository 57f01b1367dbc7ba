import { existsSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '../../../shared/text.ts'
import { transact } from '../../app/database/index.ts'
import { importedFolder, importFailedFolder } from '../../app/instance/index.ts'
import { OperationBusyError } from '../../app/requests/index.ts'
import { shouldRouteToInvoiceWorkbookFile } from '../../invoices/index.ts'
import { isSalaryWorksheetName } from '../identity/index.ts'
import {
  detectImportWorksheet,
  type HeaderMatchResult,
  importWorksheetQueued,
  logImport,
} from '../import/index.ts'
import { isWatchedImportFile, pathKey } from './files.ts'
import { remember } from './log.ts'
import { forgetReceipt, isImported, moveWatchedImportFile, readFileReceipt } from './moves.ts'
import { routeFeatureInputFile } from './sources.ts'

/** Files that must wait for another operation, or that another program holds. */
const deferredFiles = new Map<string, string>()
/** Of failed files that could not be moved away yet. */
const failedReceipts = new Set<string>()

export function listDeferredFiles(): string[] {
  return [...deferredFiles.values()]
}

/** Imports a settled file and moves it away; the files of other features stay where they are. */
export async function processWatchedImportFile(filePath: string) {
  if (!isWatchedImportFile(filePath)) return
  const receipt = await readFileReceipt(filePath)
  if (await isImported(receipt)) return putAway(filePath, receipt, importedFolder())
  if (failedReceipts.has(receipt)) return putAway(filePath, receipt, importFailedFolder())

  if (await shouldRouteToInvoiceWorkbookFile(filePath)) return
  const detection = await detectImportWorksheet(filePath)
  if (await routeFeatureInputFile(filePath, detection)) return
  try {
    await importDetected(filePath, detection, receipt)
  } catch (error) {
    if (error instanceof OperationBusyError) return defer(filePath, error.message)
    // What could not be read a moment ago may show now what it is.
    if (await routeFeatureInputFile(filePath)) return void deferredFiles.delete(pathKey(filePath))
    remember(failureOf(filePath, messageOf(error) || '导入失败'))
    failedReceipts.add(receipt)
    return putAway(filePath, receipt, importFailedFolder())
  }
  await putAway(filePath, receipt, importedFolder())
}

/** Leaves the file to be tried again; only the first time is told. */
export function defer(filePath: string, message: string) {
  const key = pathKey(filePath)
  if (!deferredFiles.has(key)) remember({ ...failureOf(filePath, message), isWaiting: true })
  deferredFiles.set(key, filePath)
}

async function importDetected(
  filePath: string,
  { worksheet, reason = '未匹配到工作表' }: HeaderMatchResult,
  receipt: string,
) {
  const fileName = path.basename(filePath)
  if (!worksheet) {
    // A failure inside the import writes its own line into the log.
    await transact((db) => logImport(db, { fileName, message: reason }))
    throw new Error(reason)
  }
  const { id, rowCount, message } = await importWorksheetQueued(filePath, worksheet.worksheetId, {
    integratedAutoConfirm: isSalaryWorksheetName(worksheet.name),
    waitingFile: receipt,
  })
  remember({
    fileName,
    worksheetName: worksheet.name,
    ok: true,
    importedRows: rowCount,
    message,
    batchId: id,
  })
}

/** What has changed meanwhile, or is held by another program, comes up again later. */
async function putAway(filePath: string, receipt: string, folder: string) {
  const isSame = !existsSync(filePath) || (await readFileReceipt(filePath)) === receipt
  if (isSame && (await moveWatchedImportFile(filePath, folder))) {
    deferredFiles.delete(pathKey(filePath))
    failedReceipts.delete(receipt)
    await forgetReceipt(receipt)
  } else deferredFiles.set(pathKey(filePath), filePath)
}

function failureOf(filePath: string, message: string) {
  return { fileName: path.basename(filePath), ok: false, importedRows: 0, message }
}

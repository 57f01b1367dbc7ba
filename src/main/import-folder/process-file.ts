import { existsSync } from 'node:fs'
import path from 'node:path'
import type { ImportWatcherLogEntry } from '../../shared/import-folder/import-watcher.ts'
import { SALARY_WORKBOOK_FORM } from '../../shared/payroll/sources/sources.ts'
import { messageOf } from '../../shared/text.ts'
import { isSalaryWorksheetName } from '../../shared/worksheets/personnel.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { importedFolder, importFailedFolder } from '../app/instance/index.ts'
import { readMonthlyPayrollSettings } from '../app/settings/index.ts'
import { shouldRouteToInvoiceWorkbookFile } from '../invoices/index.ts'
import {
  detectImportWorksheet,
  type HeaderMatchResult,
  importWorksheetQueued,
  logFailedImport,
  reasonToImportLater,
} from '../worksheets/import/index.ts'
import { readWorkbookDetectionFacts } from './facts.ts'
import { isWatchedImportFile, pathKey } from './files.ts'
import { remember } from './log.ts'
import {
  forgetReceipt,
  isImported,
  keepReceipt,
  moveWatchedImportFile,
  readFileReceipt,
} from './moves.ts'
import { routeFeatureInputFile } from './sources.ts'

interface DeferredFile {
  path: string
  /** Why it has not been imported yet; absent when only the move is left, or once cleared. */
  notice?: ImportWatcherLogEntry
}

/** Files that must wait for another operation, or that another program holds. */
const deferredWatchedFiles = new Map<string, DeferredFile>()
/** Of failed files that could not be moved away yet. */
const failedReceipts = new Set<string>()

export function listDeferredFiles(): string[] {
  return [...deferredWatchedFiles.values()].map((file) => file.path)
}

/** What the user was told of files that still wait to be imported, newest first. */
export function listWaitingNotices(): ImportWatcherLogEntry[] {
  return [...deferredWatchedFiles.values()].flatMap(({ notice }) => notice ?? []).reverse()
}

export function forgetWaitingNotices() {
  for (const file of deferredWatchedFiles.values()) delete file.notice
}

/** Imports a settled file and moves it away; the files of other features stay where they are. */
export async function processWatchedImportFile(filePath: string) {
  if (!isWatchedImportFile(filePath)) return
  try {
    await importOrLeave(filePath)
  } catch (error) {
    if (existsSync(filePath)) throw error
    forgetDeferred(filePath)
  }
}

async function importOrLeave(filePath: string) {
  const receipt = await readFileReceipt(filePath)
  if (await isImported(receipt)) return putAway(filePath, receipt, importedFolder())
  if (failedReceipts.has(receipt)) return putAway(filePath, receipt, importFailedFolder())

  if (await shouldRouteToInvoiceWorkbookFile(filePath)) return forgetDeferred(filePath)
  const detection = await detectImportWorksheet(filePath)
  if (await routeFeatureInputFile(filePath, detection)) return forgetDeferred(filePath)
  if (!(await isUnchanged(filePath, receipt))) return lookAgainLater(filePath)
  try {
    await importDetected(filePath, detection, receipt)
  } catch (error) {
    const reasonToWait = reasonToImportLater(error)
    if (reasonToWait) return defer(filePath, reasonToWait)
    // What could not be read a moment ago may show now what it is.
    if (await routeFeatureInputFile(filePath)) return forgetDeferred(filePath)
    if (!(await isUnchanged(filePath, receipt))) return lookAgainLater(filePath)
    const failure = failureOf(filePath, messageOf(error) || '导入失败')
    remember(failure)
    // The import has logged its own failures already, each with the worksheet it was for.
    await logFailedImport(failure)
    failedReceipts.add(receipt)
    return putAway(filePath, receipt, importFailedFolder())
  }
  await putAway(filePath, receipt, importedFolder())
}

/** Leaves the file to be tried again. It is told once, with the reason that holds now. */
export function defer(filePath: string, message: string) {
  const key = pathKey(filePath)
  const known = deferredWatchedFiles.get(key)
  if (known?.notice) known.notice.message = message
  if (known) return
  const notice = remember({ ...failureOf(filePath, message), isWaiting: true })
  deferredWatchedFiles.set(key, { path: filePath, notice })
}

export function forgetDeferred(filePath: string) {
  deferredWatchedFiles.delete(pathKey(filePath))
}

/** A source that the month close moves while it is looked at seems to belong to no feature. */
async function isUnchanged(filePath: string, receipt: string) {
  return existsSync(filePath) && (await readFileReceipt(filePath)) === receipt
}

/** Without a notice; a file that is gone by then is forgotten. */
function lookAgainLater(filePath: string) {
  deferredWatchedFiles.set(pathKey(filePath), { path: filePath })
}

async function importDetected(
  filePath: string,
  { worksheet, reason = '未匹配到工作表' }: HeaderMatchResult,
  receipt: string,
) {
  if (!worksheet) throw new Error(reason + (await adviseOnSalaryWorkbook(filePath)))
  // The register's child rows follow in a second transaction. Cut off between the two, it must come
  // in again, which doubles nothing: all its rows are found by identity number.
  const isStaffRegister = worksheet.worksheetId === 'local-hr-detail'
  const result = await importWorksheetQueued(filePath, worksheet.worksheetId, {
    integratedAutoConfirm: isSalaryWorksheetName(worksheet.name),
    waitingFile: isStaffRegister ? undefined : receipt,
  })
  const { id, rowCount, message, warnings } = result
  if (isStaffRegister) await keepReceipt(id, receipt)
  remember({
    fileName: path.basename(filePath),
    worksheetName: worksheet.name,
    ok: true,
    importedRows: rowCount,
    message,
    warnings,
    batchId: id,
  })
}

/** An ordinary salary workbook is none that the month could be made from. */
async function adviseOnSalaryWorkbook(filePath: string) {
  const { dataSourceMode } = readMonthlyPayrollSettings(getDatabaseSync())
  if (dataSourceMode !== 'salary-workbook') return ''
  const { namesPeople } = await readWorkbookDetectionFacts(filePath)
  return namesPeople ? `\n如果这是本单位的工资表：${SALARY_WORKBOOK_FORM}` : ''
}

/** What has changed meanwhile, or is held by another program, comes up again later. */
async function putAway(filePath: string, receipt: string, folder: string) {
  // A file that is gone is not moved: what took its place a moment later would be moved instead.
  const isAway =
    !existsSync(filePath) ||
    ((await readFileReceipt(filePath)) === receipt &&
      (await moveWatchedImportFile(filePath, folder)))
  if (isAway) {
    forgetDeferred(filePath)
    failedReceipts.delete(receipt)
    // The file is done with; a receipt that stays is forgotten at the next start.
    await forgetReceipt(receipt).catch((error) => console.warn('[import-watcher]', error))
  } else lookAgainLater(filePath)
}

function failureOf(filePath: string, message: string) {
  return { fileName: path.basename(filePath), ok: false, importedRows: 0, message }
}

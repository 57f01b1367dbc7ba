/*
 * Brings the rows of one workbook file into a worksheet and, where a routing rule applies, into
 * others as well. The file is read before the transaction starts; inside it, all batches are
 * prepared, then written, then the personnel statuses are refreshed. Packed child records follow
 * after the commit. A failure undoes the whole transaction and is then logged separately, unless
 * it merely calls for another try later.
 */
import path from 'node:path'
import { explainDatabaseTrouble } from '../../../shared/app/database-troubles.ts'
import { messageOf } from '../../../shared/text.ts'
import type { ImportBatchResult, ImportOptions } from '../../../shared/worksheets/import.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import {
  assertBaselineComplete,
  OperationBusyError,
  runInOperationScope,
} from '../../app/requests/index.ts'
import {
  findWorksheetByName,
  getWorksheetById,
  loadWorksheetDefinitions,
} from '../definitions/index.ts'
import { refreshPersonnelStatusesIn } from '../identity/index.ts'
import { logFailedImport, markWaitingFile, recordFailedBatch } from './batches.ts'
import { describePeopleToCheck } from './people-to-check.ts'
import { checkIntegratedImportPeriod } from './period-guard.ts'
import { enqueueSerialBusinessTask } from './queue.ts'
import { assertRetirementDirection } from './retirement-guard.ts'
import { findRowRoutingRule, type RowRouter, type RowRoutingRule, routeByRule } from './routing.ts'
import { readWorksheetRowsFromWorkbookFile } from './rows.ts'
import { importStaffRegisterChildRecords } from './steps/staff-register-children.ts'
import type { FileRow } from './values.ts'
import { type PreparedBatch, prepareBatch, writeBatch } from './write-batch.ts'

/** Imports a file once every earlier import and month close has ended. */
export function importWorksheetQueued(
  filePath: string,
  worksheetId: string,
  options: ImportOptions = {},
): Promise<ImportBatchResult> {
  // The operation scope opens inside the queued task, so a file still standing in line does not
  // hold one.
  return enqueueSerialBusinessTask(() =>
    runInOperationScope(() => importWorksheetFile(filePath, worksheetId, options)),
  )
}

/** All of the file or nothing. What merely has to wait fails with `OperationBusyError`. */
export async function importWorksheetFile(
  filePath: string,
  worksheetId: string,
  options: ImportOptions = {},
): Promise<ImportBatchResult> {
  // Stays outside the `try`: a failure here says nothing about the file and leaves no log entry.
  assertBaselineComplete(await getDatabase())
  const fileName = path.basename(filePath)
  try {
    const worksheet = getWorksheetById(worksheetId)
    const rows = await readWorksheetRowsFromWorkbookFile(filePath, worksheet)
    const result = await importRowsIntoWorksheet(fileName, worksheet, rows, options)
    // Runs after the commit and needs the batch id, so trouble with child records cannot undo the
    // rows.
    if (worksheetId === 'local-hr-detail') await importChildRecords(filePath, worksheet, result.id)
    return result
  } catch (error) {
    if (!reasonToImportLater(error))
      await logFailedImport({
        fileName,
        worksheetName: nameOfWorksheet(worksheetId),
        message: messageOf(error) || '导入失败',
      })
    throw error
  }
}

/** For a failure that is no fault of the file: another operation, a full disk, a lock. */
export function reasonToImportLater(error: unknown): string | undefined {
  // A busy operation explains itself; other errors are judged by their message. No text back means
  // that the failure is to be logged against the file.
  if (error instanceof OperationBusyError) return error.message
  const trouble = explainDatabaseTrouble(messageOf(error))
  return trouble && `${trouble}；文件留在原处，之后会自动导入`
}

/** Rows that a routing rule sends elsewhere make a batch of their own, in the same transaction. */
async function importRowsIntoWorksheet(
  fileName: string,
  worksheet: WorksheetDefinition,
  rows: readonly FileRow[],
  options: ImportOptions,
): Promise<ImportBatchResult> {
  // Set before each write, so after a throw it names the batch that was under way. It is still
  // undefined when preparation fails, and then no failed batch is recorded.
  let written: PreparedBatch | undefined
  try {
    return await transact((db) => {
      // All batches are prepared before the first is written: a row without 证件号码 in the second
      // group stops the first one too.
      const batches = prepareBatches(db, fileName, worksheet, rows, options)
      const main = mainOf(batches, (batch) => batch.worksheet.name === worksheet.name)
      const warnings = describePeopleToCheck(db, batches)
      const results = batches.map((batch) => {
        written = batch
        return writeBatch(db, batch, batch === main ? warnings : [])
      })
      refreshPersonnelStatusesIn(db)
      const result = combineResults(results, worksheet)
      // In the same transaction, so the waiting file is marked only if its rows stay.
      if (options.waitingFile) markWaitingFile(db, result.id, options.waitingFile)
      return result
    })
  } catch (error) {
    // The first transaction has been rolled back, so the record of the failure needs one of its
    // own.
    const failed = written?.worksheet
    if (failed && !reasonToImportLater(error))
      await transact((db) =>
        recordFailedBatch(db, fileName, failed, messageOf(error) || '导入失败'),
      )
    throw error
  }
}

function prepareBatches(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  rows: readonly FileRow[],
  options: ImportOptions,
): PreparedBatch[] {
  const routing = findRowRoutingRule(worksheet.name)
  const targetOf = routing ? routeByRule(db, routing) : () => worksheet.name
  let { confirmUpdates } = options
  if (isSalaryWorksheetName(worksheet.name)) {
    // Automatic confirmation has a price: the period check must pass before `confirmUpdates` is
    // switched on. The retirement check below holds for salary files with or without it.
    if (options.integratedAutoConfirm) {
      checkIntegratedImportPeriod(db, worksheet, rows, routing)
      confirmUpdates = true
    }
    assertRetirementDirection(db, rows, targetOf)
  }
  const groups = routing ? groupRows(rows, routing, targetOf) : [{ worksheet, rows }]
  return groups.map((group) =>
    prepareBatch(db, fileName, group.worksheet, group.rows, { confirmUpdates }),
  )
}

function groupRows(rows: readonly FileRow[], routing: RowRoutingRule, targetOf: RowRouter) {
  // Rows without a target, or with one that names no defined worksheet, are left out. A retired
  // file with 备注一 blank in one row and 遗属 in another gives two groups, 退休工资 and 其他工资.
  const groups = [...Map.groupBy(rows, targetOf)].flatMap(([target, groupRows]) => {
    const worksheet = target === undefined ? undefined : findWorksheetByName(target)
    return worksheet ? { worksheet, rows: groupRows } : []
  })
  if (!groups.length) throw new Error(`分流后没有可导入的行（依据字段：${routing.field}）`)
  return groups
}

/** The part of the file's own worksheet, else the first. */
function mainOf<Part>(parts: readonly Part[], isOwn: (part: Part) => boolean): Part {
  return parts.find(isOwn) ?? parts[0]
}

function combineResults(
  results: readonly ImportBatchResult[],
  worksheet: WorksheetDefinition,
): ImportBatchResult {
  const main = mainOf(results, ({ worksheetName }) => worksheetName === worksheet.name)
  const routedBatches = results.filter((result) => result !== main)
  const others = routedBatches.map(
    ({ worksheetName, rowCount, id }) => `${worksheetName} ${rowCount} 行（批次 #${id}）`,
  )
  return others.length
    ? { ...main, routedBatches, message: `${main.message}；分流另导入 ${others.join('；')}` }
    : main
}

/** The register itself is in already; what its packed cells hold is a bonus. */
async function importChildRecords(
  filePath: string,
  worksheet: WorksheetDefinition,
  batchId: number,
) {
  try {
    await importStaffRegisterChildRecords(filePath, worksheet, batchId)
  } catch (error) {
    console.error('[hr-detail child import]', error)
  }
}

function nameOfWorksheet(id: string): string {
  // Falls back on the id, so that even an unknown worksheet gets a usable log entry.
  return loadWorksheetDefinitions().find(({ worksheetId }) => worksheetId === id)?.name ?? id
}

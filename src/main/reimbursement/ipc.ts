/*
 * Connects the requests in groupedRequests to the functions that answer them, adding only small
 * adapters that name results, fill in missing arguments or fetch a connection.
 * registerReimbursementIpc calls a register function for each group, and these pass each request
 * with its handler to handle. Where a function takes a connection, its adapter supplies it, either
 * from getDatabase or through transact, which runs the whole call as one transaction. Functions
 * such as confirmBatch are handed over as they are. Handlers that build their own success result
 * are registered without withData or inEnvelope.
 */
import { buildAccountingCheckData } from '../../shared/reimbursement/portal-records.ts'
import { groupedRequests } from '../../shared/requests/index.ts'
import { now } from '../app/clock.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { handle } from '../app/requests/index.ts'
import { listNamesakes } from '../personnel/index.ts'
import { confirmBatch, prepareBatchPackage } from './batches/confirmation.ts'
import { listArchivedInvoices, listBatches } from './batches/lists.ts'
import {
  markBatchImportPushResult,
  openBatchReport,
  prepareBatchImportPush,
  revertBatch,
} from './batches/push.ts'
import { listPushDoubts } from './batches/push-doubts.ts'
import { loadBatchReportWithNotes } from './batches/stored-report.ts'
import { exportDictionary, openExportedFile } from './dictionary-export.ts'
import { saveDirectPaymentSync } from './direct-payments/snapshot.ts'
import { inEnvelope, withData } from './envelope.ts'
import { listBatchDetailRows } from './ledger/installments.ts'
import { rememberAccount } from './payee-accounts.ts'
import { listPrinters, printCurrentView } from './print.ts'
import {
  deleteFromRepo,
  findAllRows,
  insertIntoRepo,
  searchRows,
  updateInRepo,
} from './repositories/crud.ts'
import {
  readReimbursementSetting,
  readReimbursementSettings,
  saveReimbursementSetting,
} from './settings.ts'
import { chooseImportFile } from './table-import/chosen-file.ts'
import { importTable } from './table-import/import.ts'
import { previewImport, readImportHeaders } from './table-import/sheet.ts'

export function registerReimbursementIpc() {
  registerExport()
  registerImport()
  registerPrint()
  registerCrud()
  registerSettings()
  registerBatches()
  handle(groupedRequests.integration.saveDirectPaymentSync, withData(saveDirectPaymentSync))
}

function registerExport() {
  const requests = groupedRequests.export
  handle(
    requests.dictionary,
    inEnvelope(async (options) => {
      const data = await exportDictionary(options?.tableName)
      // The path is answered both beside data and within it, so a caller may read it from either
      // place.
      return { filePath: data.filePath, data }
    }),
  )
  handle(requests.openFile, inEnvelope(openExportedFile))
}

function registerImport() {
  const requests = groupedRequests.import
  handle(requests.chooseFile, async () => {
    const filePath = await chooseImportFile()
    // Closing the dialog without a choice still counts as success: an empty path gives success
    // true and canceled true, with no filePath key.
    return { success: true as const, canceled: !filePath, ...(filePath && { filePath }) }
  })
  handle(
    requests.readHeaders,
    inEnvelope(async (filePath) => ({ headers: await readImportHeaders(filePath) })),
  )
  handle(
    requests.preview,
    inEnvelope(async (filePath, mapping) => ({ rows: await previewImport(filePath, mapping) })),
  )
  handle(requests.execute, inEnvelope(importTable))
}

function registerPrint() {
  const requests = groupedRequests.print
  handle(requests.listPrinters, async () => ({
    success: true as const,
    data: await listPrinters(),
  }))
  // printCurrentView answers an Envelope of its own, with success or an error text, so it needs no
  // wrapper.
  handle(requests.currentView, printCurrentView)
}

function registerCrud() {
  const requests = groupedRequests.crud
  handle(requests.findAll, withData(findAllRows))
  handle(requests.search, withData(searchRows))
  handle(requests.insert, withData(insertIntoRepo))
  // Update resolves to an object holding newer and delete to nothing, whereas the three requests
  // above resolve to bare rows or an id; hence the different wrapper.
  handle(requests.update, inEnvelope(updateInRepo))
  handle(requests.delete, inEnvelope(deleteFromRepo))
}

function registerSettings() {
  const requests = groupedRequests.settings
  handle(requests.get, withData(readReimbursementSetting))
  handle(requests.set, inEnvelope(saveReimbursementSetting))
  handle(requests.getBatch, withData(readReimbursementSettings))
}

function registerBatches() {
  const requests = groupedRequests.reimbursement
  handle(requests.prepareBatchPackage, withData(prepareBatchPackage))
  handle(requests.confirmBatch, withData(confirmBatch))
  handle(
    requests.listBatches,
    withData(async (yearMonth) => listBatches(await getDatabase(), yearMonth)),
  )
  handle(
    requests.listArchived,
    withData(async (filter) => listArchivedInvoices(await getDatabase(), filter ?? {})),
  )
  handle(
    requests.getBatchReport,
    withData((batchNo) => transact((db) => loadBatchReportWithNotes(db, batchNo))),
  )
  handle(requests.openBatchReport, withData(openBatchReport))
  handle(
    requests.listNamesakes,
    withData(async () => listNamesakes(await getDatabase())),
  )
  // rememberAccount may rewrite one row, delete others and update a third; the transaction keeps a
  // failure halfway from leaving the dictionary partly changed. A missing payee becomes an empty
  // object, for which no row is inserted, as that needs a name.
  handle(
    requests.rememberAccount,
    withData((payee, confirmed) => transact((db) => rememberAccount(db, payee ?? {}, confirmed))),
  )
  handle(
    requests.listPushDoubts,
    withData(async (batchNo) => listPushDoubts(await getDatabase(), batchNo)),
  )
  handle(requests.prepareBatchImportPush, withData(prepareBatchImportPush))
  handle(requests.markBatchImportPushResult, withData(markBatchImportPushResult))
  handle(requests.revertBatch, withData(revertBatch))
  // Called without a batch number, listBatchDetailRows covers all batches, so the check data is
  // built from every line that is not cancelled.
  handle(
    requests.getAccountingCheckData,
    withData(async () => buildAccountingCheckData(listBatchDetailRows(await getDatabase()), now())),
  )
}

export {
  allocateReimbursementBatchNo,
  assertBatchNoIsFree,
  saveReimbursementBatchRow,
} from './batches/batch-row.ts'
export { assertBatchImportPath, writeBatchImportWorkbook } from './batches/import-workbook.ts'
export { useJourneyChecks } from './batches/push-doubts.ts'
export {
  batchImportFingerprint,
  readAccountSubjectsByName,
  readReimbursementUnitIdentity,
} from './batches/report.ts'
export { inEnvelope, withData } from './envelope.ts'
export {
  assertPathInAllowedRoots,
  invoiceFileRoots,
  isInsideAnyRoot,
  moveInvoiceFileToTrash,
  moveUnderFreeName,
  openWithSystem,
  restoreInvoiceFileFromTrash,
  thisMonthsInvoiceFolder,
} from './files.ts'
export { registerReimbursementIpc } from './ipc.ts'
export { listBatchDetailRows } from './ledger/installments.ts'
export { findActiveReimbursementSource } from './ledger/source-items.ts'
export {
  findOtherHolder,
  isNamesake,
  listAccountsOf,
  rememberAccount,
  spellAsInDictionary,
} from './payee-accounts.ts'
export {
  findSoftDuplicate,
  listSoftDuplicates,
  markStoredTogether,
  nullIfBlank,
} from './repositories/invoice-duplicates.ts'
export { repos } from './repositories/registry.ts'
export { prepareReimbursementTables } from './schema/migrations.ts'
export { useAccountSubjectCloudPush } from './subject-push.ts'

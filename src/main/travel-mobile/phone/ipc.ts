/*
 * Connects the `mobileSync` requests of the page with the functions that answer them, each wrapped
 * in `withData`. Only the upload has a step of its own here, since the file must be chosen first.
 * The push of account subjects is no request but a function handed over to the reimbursement
 * module.
 */
import { groupedRequests } from '../../../shared/requests/index.ts'
import type { CaptureUploadAnswer } from '../../../shared/travel-mobile/captures.ts'
import { handle } from '../../app/requests/index.ts'
import { askForInvoiceFile } from '../../invoices/index.ts'
import { useAccountSubjectCloudPush, withData } from '../../reimbursement/index.ts'
import {
  disableMobileAccount,
  listMobileAccounts,
  resetMobileAccountPassword,
  saveMobileAccount,
} from './accounts.ts'
import { uploadCaptureAttachment } from './attachments.ts'
import { importCaptureById } from './import.ts'
import { pullMobileCaptures, recoverMobileCaptures } from './pull.ts'
import { ignoreMobileCapture, listPendingCaptures } from './store.ts'
import { pushAccountSubjectsToCloud } from './subjects.ts'

export function registerMobileSyncIpc() {
  const { mobileSync } = groupedRequests
  handle(mobileSync.listPending, withData(listPendingCaptures))
  handle(mobileSync.pull, withData(pullMobileCaptures))
  handle(mobileSync.recover, withData(recoverMobileCaptures))
  handle(mobileSync.importCapture, withData(importCaptureById))
  handle(mobileSync.ignoreCapture, withData(ignoreMobileCapture))
  handle(mobileSync.uploadAttachment, withData(chooseAndUpload))
  handle(mobileSync.listAccounts, withData(listMobileAccounts))
  handle(mobileSync.saveAccount, withData(saveMobileAccount))
  handle(mobileSync.resetAccountPassword, withData(resetMobileAccountPassword))
  handle(mobileSync.disableAccount, withData(disableMobileAccount))
  // Handed over rather than imported there: the import of captures already depends on the
  // reimbursement module, and an import the other way would close a circle.
  useAccountSubjectCloudPush(pushAccountSubjectsToCloud)
}

async function chooseAndUpload(captureId: string): Promise<CaptureUploadAnswer> {
  const file = await askForInvoiceFile()
  // A cancelled dialog is an ordinary answer, not an error, and nothing is uploaded.
  if (!file) return { canceled: true }
  return { canceled: false, ...(await uploadCaptureAttachment(captureId, file)) }
}

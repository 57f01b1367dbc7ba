/*
 * Binds the requests of the three correction tools to their functions; each tool has a preview, an
 * apply and an undo. The undo functions share revertLastLoggedBatch, which works on a given
 * connection and writes several rows, so each is wrapped in a transaction here. Preview and apply
 * functions are called without a connection.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { findWriteOfOtherMonth, revertLastLoggedBatch } from './logged-updates.ts'
import { applyRetireeHousingChanges, previewRetireeHousingPlan } from './retiree-housing.ts'
import { applySalaryBriefChanges, previewSalaryBrief } from './salary-brief.ts'
import { applyTownshipCheckChanges, loadTownshipCheckPreview } from './township-check.ts'

export function registerCorrectionsIpc() {
  handle(requests.previewSalaryBrief, previewSalaryBrief)
  handle(requests.applySalaryBrief, applySalaryBriefChanges)
  // A plain read, so the database is passed without a transaction.
  handle(requests.findWriteOfOtherMonth, async (tool) =>
    findWriteOfOtherMonth(await getDatabase(), tool),
  )
  handle(requests.revertLastSalaryBrief, () =>
    transact((db) => revertLastLoggedBatch(db, 'salary-brief')),
  )

  handle(requests.previewTownshipCheck, loadTownshipCheckPreview)
  handle(requests.applyTownshipCheck, (request) => applyTownshipCheckChanges(request?.selectedKeys))
  handle(requests.revertLastTownshipCheck, () =>
    transact((db) => revertLastLoggedBatch(db, 'township-check')),
  )

  // A missing request or path becomes an empty string, so the tool is handed text in every case.
  handle(requests.previewRetireeHousing, (request) =>
    previewRetireeHousingPlan(String(request?.filePath ?? '')),
  )
  handle(requests.applyRetireeHousing, (request) =>
    applyRetireeHousingChanges(String(request?.filePath ?? ''), request?.selectedKeys),
  )
  handle(requests.revertLastRetireeHousing, () =>
    transact((db) => revertLastLoggedBatch(db, 'retiree-housing')),
  )
}

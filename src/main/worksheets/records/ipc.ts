/*
 * Binds the requests on worksheet records to the functions that answer them. Absent values,
 * queries and id lists become empty ones on the way, and the ids of records to update or delete
 * first pass through `recordId`, so the functions behind get positive whole numbers.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { createWorksheetRecord, updateWorksheetRecord } from './changes.ts'
import { clearWorksheet, deleteWorksheetRecord, deleteWorksheetRecords } from './deletions.ts'
import { exportWorksheet } from './export.ts'
import { listWorksheetRecords } from './list.ts'
import { listPersonnelChildRecords } from './person.ts'

export function registerWorksheetRecordsIpc() {
  handle(requests.listWorksheetRecords, (worksheetId, query) =>
    listWorksheetRecords(worksheetId, query ?? {}),
  )
  handle(requests.createWorksheetRecord, (worksheetId, values) =>
    createWorksheetRecord(worksheetId, values ?? {}),
  )
  handle(requests.updateWorksheetRecord, (worksheetId, id, values, opened) =>
    updateWorksheetRecord(worksheetId, recordId(id), values ?? {}, opened ?? {}),
  )
  handle(requests.deleteWorksheetRecord, (worksheetId, id) =>
    deleteWorksheetRecord(worksheetId, recordId(id)),
  )
  // A single unusable id throws while the list is mapped, before anything is deleted.
  handle(requests.deleteWorksheetRecords, (worksheetId, ids) =>
    deleteWorksheetRecords(worksheetId, (ids ?? []).map(recordId)),
  )
  handle(requests.clearWorksheet, clearWorksheet)
  handle(requests.listPersonnelChildRecords, listPersonnelChildRecords)
  handle(requests.exportWorksheet, exportWorksheet)
}

/**
 * `Number` turns null and '' into 0 and undefined into NaN, so the check on the result is what
 * refuses an absent id; '12' passes as 12.
 */
function recordId(value: unknown): number {
  const id = Number(value)
  if (!Number.isSafeInteger(id) || id <= 0) throw new Error('没有指明是哪条记录，请刷新后重试')
  return id
}

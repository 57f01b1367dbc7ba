/*
 * Answers the request to save a worksheet's fields: the edits are applied first, and the summary
 * read afterwards shows the caller the fields as saved.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { readAppSummary } from '../definitions/index.ts'
import { applyWorksheetFieldEdits, type ColumnsListener } from './save.ts'

export function registerWorksheetFieldsIpc(onColumnsAdded: ColumnsListener) {
  handle(requests.saveWorksheetFields, async (worksheetId, fields) => {
    await applyWorksheetFieldEdits(worksheetId, fields, onColumnsAdded)
    return readAppSummary()
  })
}

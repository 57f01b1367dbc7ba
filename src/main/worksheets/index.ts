import { registerWorksheetFieldsIpc } from './fields/index.ts'
import { registerRecycleBinIpc } from './operations/index.ts'
import { registerWorksheetRecordsIpc } from './records/index.ts'
import { registerRetirementIpc } from './transfer/index.ts'

/** Everything a page can do with the worksheets themselves. */
export function registerWorksheetIpc() {
  registerWorksheetRecordsIpc()
  registerRetirementIpc()
  registerWorksheetFieldsIpc()
  registerRecycleBinIpc()
}

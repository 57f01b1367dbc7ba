import { isPersonnelWorksheet, isSalaryWorksheetName } from '../../../shared/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets.ts'
import { refreshAllPersonnelStatuses } from '../identity/index.ts'

/** For after the commit: the write stands even if the statuses cannot be brought up to date. */
export async function refreshStatusesAfterRecordWrite(worksheet: WorksheetDefinition) {
  if (isSalaryWorksheetName(worksheet.name) || isPersonnelWorksheet(worksheet))
    await refreshAllPersonnelStatuses()
}

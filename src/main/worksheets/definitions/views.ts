import {
  findStatusColumn,
  isPersonnelWorksheet,
  PERSONNEL_STATUSES,
} from '../../../shared/worksheets/personnel.ts'
import type {
  WorksheetDefinition,
  WorksheetViewDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { quoteIdentifier } from '../../app/database/index.ts'

const PERSONNEL_VIEWS: WorksheetViewDefinition[] = [
  { viewId: 'personnel-active', name: '在职' },
  { viewId: 'personnel-retired', name: '退休' },
  { viewId: 'personnel-other', name: '其他' },
  { viewId: 'personnel-transferred', name: '调出' },
  { viewId: 'all', name: '全部' },
]

/** A worksheet that shows where people stand is always viewed by that. */
export function listWorksheetViews(worksheet: WorksheetDefinition): WorksheetViewDefinition[] {
  return isPersonnelWorksheet(worksheet) ? PERSONNEL_VIEWS : (worksheet.views ?? [])
}

/** The condition behind one of these views; empty when the view shows every row. */
export function personnelViewFilterSql(worksheet: WorksheetDefinition, viewName: string): string {
  const column = isPersonnelWorksheet(worksheet) && findStatusColumn(worksheet)
  const status = PERSONNEL_STATUSES.find((name) => name === viewName)
  return column && status ? `${quoteIdentifier(column.columnName)} = '${status}'` : ''
}

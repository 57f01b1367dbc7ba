import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { findSheet, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'
import { normalizeHeaderCell } from './headers.ts'

/** A sheet whose header is not one plain row. Rows count from 0. */
export interface SheetLayout {
  worksheetName: string
  titleRow: number
  titleKeyword: string
  leafHeaderRow: number
  dataStartRow: number
  /** Labels by position, "" for a column that is not read as a field. */
  hardcodedHeaders?: readonly string[]
}

const STAFF_REGISTER_HEADERS = [
  ...['序号', '单位全称', '姓名', '性别', '身份证号码', '民族', '籍贯', '政治面貌', '入党时间'],
  ...['人员性质', '', '', '本县入编时间', '职称', '职称学科', '职称获得时间', '', '', '', ''],
  ...['岗位职务', '任命单位', '批复文号', '在现单位任现职时间', '是否在岗', '岗位', ''],
  ...['总周课时数', '是否任班主任', '不在岗原因', '不在岗起始时间', '不在岗现在何处'],
  ...['现住址', '联系电话', '', '备注'],
]

const STAFF_REGISTER = {
  titleRow: 1,
  titleKeyword: '在编教职工',
  leafHeaderRow: 3,
  dataStartRow: 7,
  hardcodedHeaders: STAFF_REGISTER_HEADERS,
}

export const SPECIAL_SHEET_LAYOUTS: readonly SheetLayout[] = [
  {
    worksheetName: '乡镇补贴',
    titleRow: 0,
    titleKeyword: '澄阜县乡镇工作补贴审批表',
    leafHeaderRow: 3,
    dataStartRow: 4,
  },
  { worksheetName: '在编教职工基本信息', ...STAFF_REGISTER },
  { worksheetName: '人事信息', ...STAFF_REGISTER },
]

export function findSpecialLayout(worksheetName: string): SheetLayout | undefined {
  return SPECIAL_SHEET_LAYOUTS.find((layout) => layout.worksheetName === worksheetName)
}

export function sheetHasLayoutTitle(sheet: WorkbookSheet, layout: SheetLayout): boolean {
  const title = (sheet.rows[layout.titleRow] ?? []).map(normalizeHeaderCell).join('')
  return title.includes(layout.titleKeyword)
}

/** The sheet with the worksheet's own layout, else the one of its name, else the first. */
export function selectImportSheet(
  workbook: Workbook,
  worksheet: WorksheetDefinition,
): WorkbookSheet {
  const layout = findSpecialLayout(worksheet.name)
  const sheet =
    (layout && workbook.sheets.find((candidate) => sheetHasLayoutTitle(candidate, layout))) ??
    findSheet(workbook, worksheet.name) ??
    workbook.sheets[0]
  if (!sheet) throw new Error('Excel 中没有可读取的工作表')
  return sheet
}

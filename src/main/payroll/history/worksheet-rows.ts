/** How a row in the layout of a salary worksheet, stored or exported, becomes a history record. */

import type { UnitSettings } from '../../../shared/app/settings.ts'
import {
  type HistoryFieldConfig,
  type HistorySalaryRecordInput,
  historyIdCard,
} from '../../../shared/payroll/history/history.ts'
import { type Period, readExactPeriod } from '../../../shared/periods.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'

type Cells = Record<string, unknown>

/** The headers under which each fact may stand; the first that holds something counts. */
const HEADERS = {
  year: ['业务年度', '年度'],
  month: ['月份'],
  name: ['姓名', '姓名*'],
  idCard: ['证件号码', '证件号码*', '身份证号', '身份证号码'],
  category: ['工资类别名称', '工资类别'],
  unitCode: ['单位编码', '单位代码', '单位编码*', '单位代码*'],
  unitName: ['单位名称', '单位名称*'],
  batchId: ['工资批次编码'],
  batchName: ['工资批次名称'],
}
/**
 * Derived from the table above, so a new entry there can be used at once as a fact in the
 * functions below.
 */
type Fact = keyof typeof HEADERS

export function worksheetFieldConfig(
  worksheet: WorksheetDefinition,
  salaryTypeId: string,
): HistoryFieldConfig {
  // The order is counted after the id column is dropped, so the remaining columns run from 0
  // without a gap.
  const columns = getWorksheetLocalColumns(worksheet)
    .filter(({ columnName }) => columnName !== 'id')
    .map(({ columnName, name }, order) => ({ code: columnName, name, order, raw: {} }))
  return { salaryTypeId, salaryCategory: worksheet.name, columns }
}

/**
 * One of a fact's headers is enough, but every fact asked for needs one. The test goes by column
 * code, not by display name.
 */
export function hasColumnsFor({ columns }: HistoryFieldConfig, ...facts: Fact[]): boolean {
  return facts.every((fact) => columns.some(({ code }) => HEADERS[fact].includes(code)))
}

/**
 * Undefined if the two cells do not make up a valid month; callers have to expect that.
 */
export function periodOfRow(row: Cells): Period | undefined {
  return readExactPeriod(factOf(row, 'year'), factOf(row, 'month'))
}

export function historyRecordOfRow(
  row: Cells,
  { year, month }: Period,
  { salaryTypeId, salaryCategory, columns }: HistoryFieldConfig,
  unit: UnitSettings,
): HistorySalaryRecordInput {
  // A row may be keyed by column code or by display name. An existing code wins even if its cell
  // is null, which then becomes empty text; 0 and false are kept.
  const cells = columns.map(({ code, name }) => ({
    code,
    name,
    value: (code in row ? row[code] : row[name]) ?? '',
  }))
  // The same cells are stored twice, by display name and by code. If two columns share a name, the
  // later one wins in values, while rawValues keeps both. Year and month are the caller's, not
  // read again from the row.
  return {
    year,
    month,
    salaryTypeId,
    salaryCategory: factOf(row, 'category') || salaryCategory,
    batchId: factOf(row, 'batchId'),
    batchName: factOf(row, 'batchName'),
    unitCode: factOf(row, 'unitCode') || unit.unitImportCode.trim(),
    unitName: factOf(row, 'unitName') || unit.unitFullName.trim(),
    name: factOf(row, 'name'),
    idCard: historyIdCard(factOf(row, 'idCard')),
    values: Object.fromEntries(cells.map(({ name, value }) => [name, value])),
    rawValues: Object.fromEntries(cells.map(({ code, value }) => [code, value])),
  }
}

function factOf(row: Cells, fact: Fact): string {
  // Headers are tried in the order listed. With 姓名 blank and 姓名* holding 'Li', the answer is 'Li'.
  // If none holds anything the result is empty text, never undefined, so callers choose their
  // fallback with ||.
  return HEADERS[fact].map((header) => toTrimmedText(row[header])).find(Boolean) ?? ''
}

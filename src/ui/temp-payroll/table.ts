/** The people of all open months, in the shape of a worksheet. */

import { periodOfKey, sixDigitMonth } from '../../shared/periods.ts'
import {
  amountOf,
  TEMPORARY_AMOUNT_FIELDS,
  zeroFilledLedgerRow,
} from '../../shared/temp-payroll/fields.ts'
import type { TemporaryPayrollLedgerView } from '../../shared/temp-payroll/ledger.ts'
import {
  computeTemporaryPayrollRowTotals,
  computeTemporaryPayrollTotals,
  type TemporaryRowContent,
} from '../../shared/temp-payroll/row.ts'
import type { WorksheetRecordRow, WorksheetSummary } from '../../shared/worksheets/worksheets.ts'
import type { WorksheetSort } from '../worksheets/index.ts'

export interface LedgerEntry {
  /**
   * The same object for all rows of a month, which lets `removeLedgerRecords` group by it.
   */
  month: TemporaryPayrollLedgerView
  rowIndex: number
  record: WorksheetRecordRow
}

/** Shown only in the editor's supplementary part. */
const RARE_AMOUNT_KEYS = [
  'allowance',
  'performance',
  'overtime',
  'backPay',
  'medical-large',
  'attendanceDeduction',
  'backDeduction',
  'otherDeduction',
]

/**
 * Supplies both the column names and the cell values, so the two cannot drift apart.
 */
export const USUAL_AMOUNT_FIELDS = TEMPORARY_AMOUNT_FIELDS.filter(
  ({ key }) => !RARE_AMOUNT_KEYS.includes(key),
)

const TEXT_NAMES = ['姓名', '证件号码', '银行账号', '业务年度', '月份', '岗位']
/**
 * These must match the keys that `valuesOf` writes, since a cell is found by its column's name.
 */
const NAMES = [
  ...TEXT_NAMES,
  ...USUAL_AMOUNT_FIELDS.map(({ label }) => label),
  '代扣合计',
  '实发合计',
  '单位承担合计',
]

export const LEDGER_WORKSHEET: WorksheetSummary = {
  name: '校聘工资',
  worksheetId: 'school-hire-ledger',
  fieldCount: NAMES.length,
  viewCount: 0,
  views: [],
  fields: NAMES.map((name, index) => ({
    fieldId: `school-hire-${index}`,
    name,
    controlType: TEXT_NAMES.includes(name) ? 2 : 6,
  })),
}

/**
 * With `numeric`, digits inside text sort by value: 2 comes before 10.
 */
const chineseOrder = new Intl.Collator('zh-CN', { numeric: true })

/** `ids` is added to, so that a record keeps its id from one load to the next. */
export function listLedgerEntries(
  months: readonly TemporaryPayrollLedgerView[],
  ids: Map<string, number>,
): LedgerEntry[] {
  return months
    .filter(({ status }) => status !== 'archived')
    .flatMap((month) => {
      // Looked up for its time of change; if the version is not listed, the time stays empty.
      const version = month.versions.find(
        ({ importVersion }) => importVersion === month.importVersion,
      )
      return month.rows.map((row) => {
        const key = `${month.period} ${row.rowIndex}`
        // Ids are never taken out of the map, so its size plus one is free: with two known rows, a
        // third gets 3. A removed row's id is not given to another key.
        const id = ids.get(key) ?? ids.size + 1
        ids.set(key, id)
        const times = { md_created_at: null, md_updated_at: version?.updatedAt ?? '' }
        const record = { id, md_row_id: null, ...times, ...valuesOf(month.period, row) }
        return { month, rowIndex: row.rowIndex, record }
      })
    })
}

export function findRecords(
  entries: readonly LedgerEntry[],
  search: string,
  sort?: WorksheetSort,
): WorksheetRecordRow[] {
  // An empty search finds every record, because each text includes the empty one.
  const wanted = search.trim().toLowerCase()
  // Numbers are searched as plain digits, so 3000 is found by "3000" but not by "3,000". The id
  // and the time of change are searched as well.
  const holdsWanted = (value: unknown) => `${value ?? ''}`.toLowerCase().includes(wanted)
  const found = entries
    .map(({ record }) => record)
    .filter((record) => Object.values(record).some(holdsWanted))
  if (!sort) return found
  const direction = sort.order === 'desc' ? -1 : 1
  // Sorting in place is harmless to `entries`, as `map` and `filter` have made a new array.
  return found.sort((a, b) => direction * compare(a[sort.column], b[sort.column]))
}

/**
 * Two numbers compare by value; any other pair compares as text, with null and undefined as empty
 * text.
 */
function compare(a: unknown, b: unknown) {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  return chineseOrder.compare(String(a ?? ''), String(b ?? ''))
}

function valuesOf(period: string, stored: TemporaryRowContent) {
  // Cells and totals are taken from the same filled row, so that they agree where amounts were
  // left empty.
  const row = zeroFilledLedgerRow(stored)
  const { netPay, employerTotal } = computeTemporaryPayrollRowTotals(row)
  return {
    姓名: row.name,
    证件号码: row.idCard,
    银行账号: row.bankAccount,
    业务年度: periodOfKey(period).year,
    月份: sixDigitMonth(period),
    岗位: row.jobTitle,
    ...Object.fromEntries(USUAL_AMOUNT_FIELDS.map((field) => [field.label, amountOf(row, field)])),
    代扣合计: computeTemporaryPayrollTotals(row).deductionTotal,
    实发合计: netPay,
    单位承担合计: employerTotal,
  }
}

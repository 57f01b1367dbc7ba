/*
 * Checks which text a cell shows for a column, and which columns are visible in what order. The
 * cell cases share one record, whose values lie partly in `values`, partly in `rawValues` and
 * partly on the record itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type {
  HistoryFieldColumn,
  HistorySalaryRecord,
} from '../../../shared/payroll/history/history.ts'
import { displayFieldText, formatHistoryCellText, visibleHistoryColumns } from './columns.ts'

const column = (code: string, raw = {}, order = 0): HistoryFieldColumn => ({
  code,
  name: `列${code}`,
  order,
  raw,
})
const record = {
  idCard: '99X',
  values: { 列pay: '1,234.5', 应发工资: '', 实发工资合计: 0, 实发合计: 7 },
  rawValues: { bdep_id: 'B-1', bdep_name: '语文组', post: 3, post_codename: '3 教师', note: '免' },
} as unknown as HistorySalaryRecord

/**
 * `note` shows that words in an amount column stay as they are, and `none` that a missing value
 * reads as empty, not as 0.00.
 */
const cells: [code: string, displayType: string, text: string][] = [
  ['pay', '002', '1,234.50'],
  ['note', '002', '免'],
  ['none', '002', ''],
  ['bdep_id', '', '语文组'],
  ['post', '005', '3 教师'],
  ['post', '', '3'],
  ['ic_id', '', '99X'],
]
for (const [code, field_disptype, text] of cells)
  test(`${code} of display type "${field_disptype}" reads "${text}"`, () =>
    assert.equal(formatHistoryCellText(record, column(code, { field_disptype })), text))

// 应发工资 is blank and 应发工资小计 is missing, so 实发工资合计 is taken: its 0 counts as filled, and the 7
// behind it is not reached.
test('gross pay falls back to the first of its other names that holds something', () =>
  assert.equal(displayFieldText(record, '应发工资'), '0.00'))

test('the visible columns stand in the order of the portal', () => {
  const columns = [
    column('a', { visible: '1', disp_order: 9 }),
    column('b', { visible: 0, visible_name: '是' }),
    column('c', { visible: '', visible_name: '是', disp_order: '' }, 2),
    column('d'),
    column('a', { visible: true }),
  ]
  // `b` is hidden because its 0 outweighs 是, `d` because it states nothing while others do, and
  // the second `a` is a repeat. `c` has a blank `disp_order`, so its `order` of 2 puts it before
  // the 9 of `a`.
  assert.deepEqual(
    visibleHistoryColumns(columns).map(({ code }) => code),
    ['c', 'a'],
  )
})

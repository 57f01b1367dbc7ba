/** The salary module: its units, batches and columns, and the export of the open month. */

import assert from 'node:assert/strict'
import type { School } from '../../school.ts'
import { workbookBytes } from '../../workbooks.ts'
import { attachment, DIGITS, defineArea, page } from '../area.ts'

export const SALARY_MENU = '1fb8071c09c44932a99439096316db28'
export const AGENCY_ID = '7a1c0e52-6b3d-4f08-9c21-d4e5f6a7b8c9'

const menuid = SALARY_MENU
const MAIN_PAGE = '/salary-pro-web/grp/salaryNanJ/html/message/salary/salSalaryMain.html'
/**
 * Text here and in the export's `item_ids`, but numbers in the answer of `loadSalaryCollection`,
 * so a caller has to turn them back into text.
 */
const ITEM_IDS = ['101', '102', '103']

type SalaryRow = Record<string, unknown>

interface Salary {
  agencies: { id: string; CODE: string; NAME: string }[]
  batchIds: string[]
  month: number
  /** By salary type and batch. */
  rows: Record<string, Record<string, SalaryRow[]>>
}

/** As the portal exports salary rows. */
export function salaryWorkbook(rows: readonly SalaryRow[], bookType: 'xls' | 'xlsx' = 'xls') {
  // Columns stand in the order in which the rows first name them. Rows {a: 1} and {a: 2, b: 3}
  // give the headers a and b, and the first row gets null under b.
  const headers = [...new Set(rows.flatMap(Object.keys))]
  const cells = rows.map((row) => headers.map((header) => (row[header] ?? null) as string | null))
  // No rows still make a workbook, with an empty header row.
  return workbookBytes({ 工资: [headers, ...cells] }, bookType)
}

/**
 * Type 2 holds the active staff, type 5 the retired staff followed by the others, both under batch
 * '1'. Batch '2' is offered in `batchIds` but has no rows here.
 */
function inventSalary({ unit, period, rows }: School): Salary {
  return {
    agencies: [{ id: AGENCY_ID, CODE: unit.unitImportCode, NAME: unit.unitFullName }],
    batchIds: ['1', '2'],
    month: period.month,
    rows: { 2: { 1: rows.在职工资 }, 5: { 1: [...rows.退休工资, ...rows.其他工资] } },
  }
}

/**
 * The review area reads `month` and `agencies` from here through `of(salary)`, so their names and
 * shapes are shared.
 */
export const salary = defineArea({
  menus: [
    {
      text: '工资信息维护',
      address: `${MAIN_PAGE}?menuid=${menuid}&moduleid=${menuid}&myMenuid=2020120628491`,
    },
  ],
  invent: inventSalary,
  routes: [
    {
      path: MAIN_PAGE,
      query: { menuid, moduleid: menuid, myMenuid: '2020120628491' },
      answer: (_call, { month }) => page('工资信息维护', `<h3>工资信息维护（${month} 月）</h3>`),
    },
    {
      path: '/sal-salary-pro-server/grpSalaryController/getCurrenetSession',
      query: { menuid },
      answer: () => ({ status_code: '1001', data: {} }),
    },
    {
      path: '/sal-query-pro-server/salaryQueryController/getAllAgencyHN',
      query: { ele_code: 'Agency', judge: '1', menuid },
      answer: (_call, { agencies }) => ({ status_code: '1001', data: agencies }),
    },
    {
      path: '/sal-config-pro-server/salaryBatchController/getBatchAgency',
      query: { menuid },
      body: { type: 'json', fields: { agency_id: AGENCY_ID } },
      answer: (_call, { batchIds }) => ({
        status_code: '1001',
        data: batchIds.map((salbatch_id) => ({ salbatch_id })),
      }),
    },
    {
      path: '/sal-config-pro-server/salSalaryItem/loadSalaryCollection',
      query: { menuid },
      body: {
        type: 'json',
        fields: { agency_id: AGENCY_ID, saltype_id: DIGITS, salbatch_id: DIGITS },
      },
      answer({ body }, { rows, batchIds }) {
        // Only the first batch has columns of its own.
        const hasColumns = body.saltype_id in rows && body.salbatch_id === batchIds[0]
        // Type 2 or 5 with batch '1' gives the three items; type 3, or type 2 with batch '2',
        // gives an empty list, still with the success code.
        const itemColList = hasColumns ? ITEM_IDS.map((id) => ({ item_id: Number(id) })) : []
        return { status_code: '1001', data: { itemColList } }
      },
    },
    {
      path: '/sal-salary-pro-server/SalExcelController/expExcelPost',
      body: {
        type: 'json',
        fields: {
          impType: 2,
          agencyid: AGENCY_ID,
          need_total: false,
          month: /^[1-9]\d?$/,
          saltypeid: DIGITS,
          salbatch_id: DIGITS,
          salDeptId: '0',
          isExpData: true,
          item_ids: Array.isArray,
          name: '',
          ic_id: '',
          card_no4: '',
          sfgz1: '',
          sfgz2: '',
          yfgz1: '',
          yfgz2: '',
        },
      },
      answer({ body }, { rows, month }) {
        // Strict about kind and order: the numbers 101 to 103, or the same texts in another order,
        // fail.
        assert.deepEqual(body.item_ids, ITEM_IDS)
        // False for another month and undefined for an unknown type or batch. Both end as a
        // workbook without rows, not as an error.
        const found = body.month === String(month) && rows[body.saltypeid]?.[body.salbatch_id]
        return attachment('工资.xls', salaryWorkbook(found || []))
      },
    },
  ],
})

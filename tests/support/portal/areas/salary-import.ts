/** The two uploads of the salary module: a salary import replaces, back pay adds up. */

import assert from 'node:assert/strict'
import { type Call, DIGITS, defineArea, type Route } from '../area.ts'
import { readUpload, type UploadedRow } from '../uploads.ts'
import { AGENCY_ID, SALARY_MENU as menuid, salary } from './salary.ts'

/**
 * The salary category is in the fourth column, which the upload checks as row[3]. The amounts
 * start after these five, where the salary payment area begins to add them up.
 */
const BACKPAY_HEADERS = ['证件号码', '月份', '姓名', '工资类别', '业务年度']

interface SalaryImport {
  /** By batch and identity number. */
  changes: Map<string, UploadedRow>
  /** Every imported row in its order, with its filled cells under their headers. */
  amounts: Record<string, string | number>[]
  /**
   * Grows with each upload, even when the same file comes again.
   */
  backpay: UploadedRow[]
}

/** The review module has the same list under its own menu id. */
export function codedBatchesRoute(menuid: string): Route<unknown> {
  return {
    path: '/sal-config-pro-server/salaryBatchController/getSalbatchByAgency',
    query: { menuid },
    body: { type: 'json', fields: { agency_id: AGENCY_ID } },
    // Id 1 becomes "[001]工资"; another id, such as 2, becomes "[002]数币".
    answer: ({ of }) => ({
      status_code: '1001',
      data: of(salary).batchIds.map((id) => ({
        id,
        TEXT: `[00${id}]${id === '1' ? '工资' : '数币'}`,
      })),
    }),
  }
}

/**
 * The file may come under either of two field names, but it must be the only field of the form.
 */
function fileOf({ body }: Call): unknown {
  assert.equal(Object.keys(body).length, 1, 'more than the file')
  return body.ImportFile ?? body.file
}

export const salaryImport = defineArea<SalaryImport>({
  invent: () => ({ changes: new Map(), amounts: [], backpay: [] }),
  routes: [
    codedBatchesRoute(menuid),
    {
      path: '/sal-salary-pro-server/SalExcelController/sal_imp',
      query: { menuid, impType: '2', impAgencyId: AGENCY_ID, month: DIGITS, salbatch_id: DIGITS },
      body: { type: 'multipart' },
      async answer(call, { changes, amounts }) {
        const { month, salbatch_id } = call.query
        // Compared before the file is read, so an import for another month is answered with a
        // refusal and stores nothing.
        if (Number(month) !== call.of(salary).month)
          return { status_code: '9999', reason: '该月工资不在维护中' }
        // No headers are demanded here, as the salary columns vary; the two that are needed are
        // checked by name below.
        const { sheetName, names, rows } = await readUpload(fileOf(call), 'xls', [])
        assert.match(sheetName, /^\d{3}$/, 'the sheet is not named by its salary type')
        assert.ok(names.includes('证件号码') && names.includes('姓名'), 'wrong layout')
        // A later import of the same person in the same batch replaces the row, while the other
        // batch keeps its own.
        for (const row of rows) changes.set(`${salbatch_id} ${row[names.indexOf('证件号码')]}`, row)
        // Unlike the map above, this list keeps the rows of repeated imports too, in the order
        // they came.
        for (const row of rows) {
          // Pairs each cell with the header of its column, then leaves out the blank ones, so a
          // missing key means an empty cell.
          const cells = row.map((cell, column) => [names[column], cell])
          amounts.push(Object.fromEntries(cells.filter(([, cell]) => cell !== '')))
        }
        return { status_code: '1001', data: `导入 ${rows.length} 人` }
      },
    },
    {
      path: '/sal-salary-pro-server/AddSalExcelController/imp_jsbfExcel',
      query: { menuid, agency_id: AGENCY_ID, salbatch_id: '1', importFile: /\.xls$/ },
      body: { type: 'multipart' },
      async answer(call, { backpay }) {
        const { rows } = await readUpload(fileOf(call), 'xls', BACKPAY_HEADERS)
        // The set holds the distinct categories. A file without rows has none and fails here just
        // like one with two.
        assert.equal(new Set(rows.map((row) => row[3])).size, 1, 'not one salary category')
        backpay.push(...rows)
        return { status_code: '1001', data: `导入 ${rows.length} 人` }
      },
    },
  ],
})

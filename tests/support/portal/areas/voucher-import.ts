/** The ledger's voucher import: every upload is booked, into the account set of the moment. */

import assert from 'node:assert/strict'
import { DIGITS, defineArea, page } from '../area.ts'
import { centsOf, readUpload, type UploadedRow } from '../uploads.ts'
import { framework } from './framework.ts'

/**
 * Offered by the import page and the model list, and required again in the upload's
 * `currentModelId`.
 */
const TEMPLATE_ID = '5f0c2b7e91d34a6c8e1b07a4c3d9f268'

const menuid = '227b6262406c4afb836d98abe98d4f85'
const ENTRY_PAGE = '/gld-web/gl/html/voucher/VoucherInput.html'
/**
 * The order counts: the upload's totals take the debit from index 5 and the credit from index 6.
 */
const HEADERS = [
  '凭证日期',
  '凭证类型',
  '凭证号',
  '会计科目编码',
  '会计科目名称',
  '借方金额',
  '贷方金额',
  '摘要',
]

export const voucherImport = defineArea({
  menus: [
    {
      text: '凭证录入',
      under: ['云衡单位核算', '凭证管理'],
      address: `${ENTRY_PAGE}?menuid=${menuid}&moduleid=${menuid}`,
    },
  ],
  // One entry for each uploaded row. `setId` is fixed at the upload, so a later switch of the
  // account set leaves earlier lines where they were.
  invent: () => ({ lines: [] as { setId: string; cells: UploadedRow }[] }),
  routes: [
    {
      path: ENTRY_PAGE,
      query: { menuid, moduleid: menuid },
      answer: () => page('凭证录入', '<h3>凭证录入</h3><button>修改附件数</button>'),
    },
    {
      path: '/gld-web/gl/html/common/Import.html',
      query: { modelType: '29', mode: '0', menuid, _payrollTs: DIGITS },
      answer: () =>
        page('导入', `导入模板 <select><option value="${TEMPLATE_ID}">凭证导入</select>`),
    },
    {
      path: '/gld-account-server/importModel/getImportModelList',
      query: { menuid },
      body: { type: 'form', fields: { menuid, modelType: '29' } },
      answer: () => ({
        status_code: '0000',
        data: [{ id: TEMPLATE_ID, name: '凭证导入', model_type: 29 }],
      }),
    },
    {
      path: '/gld-account-server/importAccount/gl_import_file_json',
      query: { menuid },
      body: { type: 'multipart', fields: { file: Array.isArray, param: /^\{/ } },
      async answer({ body, of }, { lines }) {
        const { currentModelId, ...others } = JSON.parse(body.param)
        assert.deepEqual(others, { modelType: '29', displayMode: '0', incrementFlag: '1' })
        // Answered before the file is read, so a wrong template books nothing.
        if (currentModelId !== TEMPLATE_ID)
          return { status_code: '500', reason: '获取导入模板失败' }
        // `file` must have been sent at least twice, since a form field sent once is not a list;
        // the first one is read.
        const { rows } = await readUpload(body.file[0], 'xlsx', HEADERS)
        const [debit, credit] = [5, 6].map((column) => centsOf(rows.map((row) => row[column])))
        // Compares the whole file's totals, not those of each voucher, and comes before the
        // `push`, so an unbalanced upload leaves `lines` as it was.
        assert.equal(debit, credit, 'debit and credit differ')
        lines.push(...rows.map((cells) => ({ setId: of(framework).accountSetId, cells })))
        return {
          status_code: '200',
          reason: `总数：${rows.length}，成功数：${rows.length}，失败数：0`,
        }
      },
    },
    {
      path: '/gld-account-server/gl/account/loadVoucherPageisQuery',
      query: { menuid },
      body: { type: 'form', fields: { period: /^[1-9]\d?$/, isModelFlag: 'false' } },
      // `period` is checked for its form but picks nothing: lines of all periods and account sets
      // come back.
      answer: (_call, { lines }) => ({
        status_code: '0000',
        data: lines.map(({ setId }) => ({ set_id: setId })),
      }),
    },
  ],
})

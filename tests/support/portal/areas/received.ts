/** For trying a push by hand: all that the portal holds of it. */

import { escapeHtml } from '../../../../src/shared/html.ts'
import { defineArea, page } from '../area.ts'
import { payments } from './payments.ts'
import { salaryImport } from './salary-import.ts'
import { salaryReview } from './salary-review.ts'
import { voucherImport } from './voucher-import.ts'

/**
 * The count in the heading is of rows. Blank cells are dropped, so the remaining ones do not line
 * up as columns. Cells are escaped, but the title goes in as it is, so it must be plain text.
 */
function list(title: string, rows: readonly unknown[][]): string {
  const items = rows.map(
    (cells) => `<li>${escapeHtml(cells.filter((cell) => cell !== '').join('　'))}</li>`,
  )
  return `<h3>${title}（${rows.length} 行）</h3><ol>${items.join('')}</ol>`
}

export const received = defineArea({
  menus: [{ text: '已收到的推送', address: '/portal/received' }],
  // Has no state of its own; the page reads that of the other areas.
  invent: () => ({}),
  routes: [
    {
      path: '/portal/received',
      // The states are fetched on each request, so reloading the page shows what has been pushed
      // since.
      answer({ of }) {
        const reviewed = of(salaryReview).filter(({ isSent }) => isSent)
        // The lists differ in what they cover: vouchers are cut to their first eight cells, while
        // salary changes show only the latest row for each batch and person.
        const lists = [
          list(
            '凭证',
            of(voucherImport).lines.map(({ cells }) => cells.slice(0, 8)),
          ),
          list('工资变动', [...of(salaryImport).changes.values()]),
          list('补发工资', of(salaryImport).backpay),
          list(
            '待支付',
            of(payments).rows.map((row) => [row.payee_acct_name, row.use_des, row.pay_sum_amt]),
          ),
          list(
            '已送审',
            reviewed.map(({ idCard }) => [idCard]),
          ),
        ]
        return page('已收到的推送', lists.join(''))
      },
    },
  ],
})

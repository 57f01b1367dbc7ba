/** Was the office equipment that we reimbursed booked as fixed assets? Only a shortfall counts. */

import { formatMoneyZh as money } from '../../money.ts'
import type { AccountingCheckData } from '../../reimbursement/portal-records.ts'
import { CENT, exceeds, totalOf } from '../fields.ts'
import { FIXED_ASSET_PREFIXES } from '../rules/built-in-check-rules.ts'
import { monthOf } from './answers.ts'
import { type AccountingCheckIssue, issue, joinPresent, labelled } from './issues.ts'
import { beginsWithAny } from './voucher-checks.ts'
import type { CheckedVoucherDetail } from './vouchers.ts'

const TITLE = '固定资产入账核验'
const MOST_NAMED_INVOICES = 8
const WITHOUT_INVOICES =
  '暂无法核验（没有读取到已报销的发票）。请用有报账权限的账号登录本系统，刷新一体化页面后重新检查'

export type AssetInvoice = Pick<
  AccountingCheckData['assetCandidates'][number],
  'reimbursementDate' | 'invoiceNo' | 'batchNo' | 'payeeName' | 'amount'
>

export interface FixedAssetLedgerSummary {
  /**
   * The status unverifiable covers both gaps in what was read: no invoices at all, or a shortfall
   * while some vouchers failed.
   */
  status: 'none' | 'verified' | 'unverifiable' | 'not-found'
  text: string
  assetCount: number
  assetTotal: number
  voucherTotal: number
  failedVoucherCount: number
}

/**
 * `books` holds what was read of the months from January to `lastMonth`. There are no `candidates`
 * when our invoices could not be read.
 */
export function checkFixedAssetLedger(
  lastMonth: number,
  candidates: readonly AssetInvoice[] | undefined,
  books: { lines: CheckedVoucherDetail[]; failedVoucherCount: number },
): { summary: FixedAssetLedgerSummary; finding?: AccountingCheckIssue } {
  // Only the month is compared, so the candidates must already belong to the year of the books. A
  // date that names no month gives 0 and drops out.
  const invoices = (candidates ?? []).filter(({ reimbursementDate }) => {
    const month = monthOf(reimbursementDate)
    return month >= 1 && month <= lastMonth
  })
  const assetLines = books.lines.filter((line) => beginsWithAny(line, FIXED_ASSET_PREFIXES))
  // A negative amount adds its size to the total.
  const assetTotal = totalOf(invoices, ({ amount }) => Math.abs(amount))
  const voucherTotal = totalOf(assetLines, ({ debit }) => debit)
  const { failedVoucherCount } = books
  const figures = { assetCount: invoices.length, assetTotal, voucherTotal, failedVoucherCount }
  const summary = (status: FixedAssetLedgerSummary['status'], text: string) => ({
    status,
    text: `${TITLE}：${text}。`,
    ...figures,
  })

  const months = `本年（1-${lastMonth}月）`
  const bought = `${invoices.length} 笔 ${money(assetTotal)} 元`
  const booked = `借方累计 ${money(voucherTotal)} 元`
  const both = `${months}已报销办公设备购置发票累计 ${bought}，凭证固定资产科目${booked}`
  const gap = `差额 ${money(assetTotal - voucherTotal)} 元`
  const failures = `有 ${failedVoucherCount} 张凭证读取失败`

  // Unread invoices must be told apart before the test for emptiness, since both leave the
  // filtered list empty; otherwise they would pass as none.
  if (!candidates) return { summary: summary('unverifiable', WITHOUT_INVOICES) }
  if (!invoices.length)
    return { summary: summary('none', `${months}无已报销的办公设备购置类发票，无需核验`) }
  // This comes before the failed vouchers: once the debits that were read cover the invoices to
  // within a cent, the result stands. Invoices of 12,000 against 11,999.99 are verified even with
  // one failure.
  if (!exceeds(assetTotal - voucherTotal, CENT))
    return { summary: summary('verified', `已核到（资产发票 ${bought} ≤ 凭证固定资产${booked}）`) }
  // The shortfall may lie in the vouchers that failed to load, so 10,000 booked against 12,000
  // with one failure stays open instead of being not-found.
  if (failedVoucherCount)
    return {
      summary: summary('unverifiable', `暂无法核验（${failures}，固定资产借方累计可能不完整）`),
      finding: issue(
        'warn',
        TITLE,
        `暂无法核验：${both}，但${failures}，金额可能不完整。`,
        '请确认凭证页面可正常读取后重新点账务检查。',
      ),
    }
  return {
    summary: summary('not-found', `未核到（资产发票 ${bought}，凭证固定资产${booked}，${gap}）`),
    finding: issue(
      'warn',
      TITLE,
      `未核到固定资产账：${both}，${gap}。资产发票：${listInvoices(invoices)}。`,
      '请在一体化补做固定资产入账凭证；若资产凭证记在当前未结账月份，下次月结后检查会自动核销。',
    ),
  }
}

function listInvoices(invoices: AssetInvoice[]): string {
  // An empty invoice number, batch or payee leaves no gap in the text, as labelled returns an
  // empty string and joinPresent skips it.
  const named = invoices
    .slice(0, MOST_NAMED_INVOICES)
    .map(({ invoiceNo, batchNo, payeeName, amount }) =>
      joinPresent(
        [labelled('发票号', invoiceNo), labelled('批次', batchNo), payeeName, money(amount)],
        '，',
      ),
    )
  // Nine invoices give eight named ones and then the full count, 9.
  const rest = invoices.length > MOST_NAMED_INVOICES ? `；等共 ${invoices.length} 笔` : ''
  return named.join('；') + rest
}

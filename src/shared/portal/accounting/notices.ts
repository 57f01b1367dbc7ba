/** Refunds and failed payments among the portal's receipt notices (直接支付入账通知书). */

import { formatMoneyZh } from '../../money.ts'
import { withoutBlanks } from '../../text.ts'
import { exceeds, firstAmount, firstText, HALF_CENT, type PortalRow } from '../fields.ts'
import { monthOf } from './answers.ts'
import { type AccountingCheckIssue, issue, joinPresent, labelled } from './issues.ts'

/**
 * Tried on text without blanks, so a word added here must contain none.
 */
const REFUND_WORDS = /退款|退票|退回|失败|退库|退汇|户名误|户名不符|账号属性/

export type DirectPaymentNotice = ReturnType<typeof normalizePortalNotice>

export function normalizePortalNotice(row: PortalRow, isRegistered: boolean) {
  return {
    summary: firstText(row, 'summary', 'use_des', 'remark'),
    purpose: firstText(row, 'use_des', 'purpose', 'remark'),
    paymentVoucherNo: firstText(
      row,
      'pay_cert_no',
      'payCertNo',
      'payment_voucher_no',
      'pay_voucher_no',
    ),
    noticeNo: firstText(row, 'pay_note_no', 'payNoteNo', 'notice_no'),
    voucherDate: firstText(row, 'pay_date', 'payDate', 'voucher_date'),
    applyDate: firstText(row, 'create_time', 'createTime', 'apply_date'),
    amount: firstAmount(row, 'pay_amt', 'payAmt', 'pay_refund_amount', 'amount'),
    payeeName: firstText(row, 'payee_acct_name', 'payeeAcctName', 'payee_name'),
    status: isRegistered ? '已登记' : '待登记',
  }
}

/** Each once. A notice without a full date may be of any year. */
export function refundNoticesOfYear(notices: readonly DirectPaymentNotice[], year: number) {
  const byKey = new Map<string, DirectPaymentNotice>()
  for (const notice of notices) {
    const { noticeNo, paymentVoucherNo, voucherDate, amount, status } = notice
    // The status is part of the key, so a notice seen both as 已登记 and as 待登记 stays twice. The
    // texts are not: of two rows with one key, the first one's summary decides and is shown.
    const key = JSON.stringify([noticeNo, paymentVoucherNo, voucherDate, amount, status])
    const isOfYear = fullDateIn(dateOf(notice))?.startsWith(String(year)) ?? true
    if (isOfYear && !byKey.has(key)) byKey.set(key, notice)
  }
  return [...byKey.values()].filter(isRefundNotice)
}

export function checkReimbursementAccounting(
  month: number,
  refunds: readonly DirectPaymentNotice[],
): AccountingCheckIssue[] {
  // Compares the month alone, so the refunds must already be narrowed to one year by
  // refundNoticesOfYear. A notice whose date names no month gives 0 and matches none from 1 to 13.
  return refunds.filter((notice) => monthOf(dateOf(notice)) === month).map(refundIssue)
}

function isRefundNotice({ amount, summary, purpose }: DirectPaymentNotice): boolean {
  // An amount below zero by more than half a cent suffices without any wording, as with -0.01; a
  // positive one needs one of the words.
  return exceeds(-amount, HALF_CENT) || REFUND_WORDS.test(withoutBlanks(summary + purpose))
}

function refundIssue(notice: DirectPaymentNotice) {
  const { status, paymentVoucherNo, noticeNo, payeeName, amount, summary } = notice
  // A date that can't be completed is shown as it came, such as 3月.
  const label = [
    labelled('支付凭证号', paymentVoucherNo),
    labelled('入账通知书', noticeNo),
    labelled('凭证日期', fullDateIn(dateOf(notice)) ?? dateOf(notice)),
  ]
  const facts = [
    status,
    joinPresent(label, '，') || '未编号支付记录',
    `收款人 ${payeeName || '-'}`,
    `金额 ${formatMoneyZh(amount)}`,
    summary && `摘要：${summary}`,
  ]
  return issue(
    'warn',
    '付款失败/退票处理',
    `一体化入账通知书出现退款或退票线索（${joinPresent(facts, '，')}）。`,
    '若原支出已记账，应在发现退票当月人工做红字冲销；未记账的失败支付不进账，旧记录保留作废后重报。本检查不自动改账。',
  )
}

function dateOf({ voucherDate, applyDate }: DirectPaymentNotice): string {
  // Year, month and the printed date all go by this one choice, so they can't come from different
  // fields.
  return voucherDate || applyDate
}

/** As year-MM-DD. */
function fullDateIn(text: string): string | undefined {
  // 2025/3/5 becomes 2025-03-05, whose first four characters the year filter compares.
  const parts = text.match(/(20\d\d)[-/年](\d\d?)[-/月](\d\d?)/)?.slice(1)
  return parts?.map((part) => part.padStart(2, '0')).join('-')
}

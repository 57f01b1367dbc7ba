/** One run of 账务检查 over the finished months. What cannot be read becomes a finding. */

import { messageOf } from '../../text.ts'
import type { PortalRow } from '../fields.ts'
import type { VoucherCheckRuleLibrary } from '../rules/check-rules.ts'
import { checkBalanceRows, type LedgerBalanceRow } from './balance-checks.ts'
import {
  type AssetInvoice,
  checkFixedAssetLedger,
  type FixedAssetLedgerSummary,
} from './fixed-assets.ts'
import { type AccountingCheckIssue, issue } from './issues.ts'
import {
  checkReimbursementAccounting,
  type DirectPaymentNotice,
  refundNoticesOfYear,
} from './notices.ts'
import { checkVoucher, type FunctionCodes } from './voucher-checks.ts'
import { type CheckedVoucher, fallbackVoucher, voucherTitle } from './vouchers.ts'

export interface VoucherCheckerOptions extends FunctionCodes {
  ruleLibrary: VoucherCheckRuleLibrary
  /** Absent when it could not be read, as by a user without the reimbursement side. */
  accountingCheckData?: { assetCandidates: AssetInvoice[] }
}

/** The portal's books of the year that the login works in. */
export interface Books {
  notices(): Promise<DirectPaymentNotice[]>
  voucherRows(month: number): Promise<PortalRow[]>
  voucher(row: PortalRow): Promise<CheckedVoucher>
  balanceRows(month: number): Promise<LedgerBalanceRow[]>
}

export interface MonthCheckResult {
  period: number
  /** A voucher without lines could not be read. */
  vouchers: { voucher: CheckedVoucher; issues: AccountingCheckIssue[] }[]
  reimbursementIssues: AccountingCheckIssue[]
  balanceRows: LedgerBalanceRow[]
  balanceIssues: AccountingCheckIssue[]
}

export interface AccountingCheckReport {
  monthResults: MonthCheckResult[]
  fixedAssetSummary: FixedAssetLedgerSummary
}

interface Run {
  books: Books
  options: VoucherCheckerOptions
  today: Date
  tell(progress: string): void
}

export async function checkClosedPeriodsAccounting(run: Run): Promise<AccountingCheckReport> {
  const lastMonth = run.today.getMonth()
  if (!lastMonth) throw new Error('当前月份没有已结束月份可检查。')

  const noticeIssuesOf = await checkNotices(run, lastMonth)
  const months: MonthCheckResult[] = []
  for (let period = 1; period <= lastMonth; period++)
    months.push({
      period,
      vouchers: await checkVouchers(run, period),
      reimbursementIssues: noticeIssuesOf(period),
      balanceRows: [],
      balanceIssues: [],
    })
  for (const month of months) Object.assign(month, await checkBalances(run, month, months))

  const vouchers = months.flatMap((month) => month.vouchers)
  const { summary, finding } = checkFixedAssetLedger(
    lastMonth,
    run.options.accountingCheckData?.assetCandidates,
    {
      lines: linesOf(months),
      failedVoucherCount: vouchers.filter(({ voucher }) => !voucher.details.length).length,
    },
  )
  if (finding) months[lastMonth - 1].reimbursementIssues.push(finding)
  return { monthResults: months, fixedAssetSummary: summary }
}

async function checkNotices({ books, today, tell }: Run, lastMonth: number) {
  tell('正在读取全年入账通知书...')
  try {
    const refunds = refundNoticesOfYear(await books.notices(), today.getFullYear())
    return (month: number) => checkReimbursementAccounting(month, refunds)
  } catch (error) {
    const failure = issue(
      'warn',
      '读取入账通知书',
      `入账通知书接口读取失败：${reasonOf(error)}`,
      '本次账务检查仍继续检查凭证和余额表；付款失败/退票提醒需在一体化登录正常、且可访问“直接支付入账通知书登记”接口后重试。',
    )
    return (month: number) => (month === lastMonth ? [failure] : [])
  }
}

async function checkVouchers({ books, options, tell }: Run, month: number) {
  const rows = await books.voucherRows(month)
  const results: MonthCheckResult['vouchers'] = []
  for (const row of rows) {
    tell(`正在检查 ${month} 月凭证：${results.length + 1}/${rows.length}`)
    try {
      const voucher = await books.voucher(row)
      if (!voucher.details.length) throw new Error('凭证明细接口没有返回可检查的分录')
      results.push({ voucher, issues: checkVoucher(voucher, options.ruleLibrary.rules, options) })
    } catch (error) {
      const voucher = fallbackVoucher(row, month)
      const message = `${voucherTitle(voucher)}读取失败：${reasonOf(error)}`
      const advice = '请打开该凭证确认页面可正常读取后再试。'
      results.push({ voucher, issues: [issue('error', '读取凭证', message, advice)] })
    }
  }
  return results
}

async function checkBalances(run: Run, month: MonthCheckResult, months: MonthCheckResult[]) {
  const { period } = month
  run.tell(`正在检查 ${period} 月余额表...`)
  try {
    const balanceRows = await run.books.balanceRows(period)
    const lines = { ofMonth: linesOf([month]), sinceJanuary: linesOf(months.slice(0, period)) }
    const balanceIssues = checkBalanceRows(balanceRows, lines, run.options.ruleLibrary.rules)
    return { balanceRows, balanceIssues }
  } catch (error) {
    const failure = issue(
      'error',
      '读取余额表',
      `${period}月余额表读取失败：${reasonOf(error)}`,
      '请先打开一次“账簿查询-余额表”，再回到凭证页重新点账务检查；系统会优先使用已打开余额表页签的接口参数。',
    )
    return { balanceIssues: [failure] }
  }
}

function linesOf(months: MonthCheckResult[]) {
  return months.flatMap((month) => month.vouchers.flatMap(({ voucher }) => voucher.details))
}

function reasonOf(error: unknown): string {
  return messageOf(error) || '未知错误'
}

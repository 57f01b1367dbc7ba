/** What the page says of the school-hired outputs. */

import { formatMoneyZh } from '../../../../shared/money.ts'
import { monthAfter, monthBefore, sixDigitMonth } from '../../../../shared/periods.ts'
import type {
  TemporaryPayrollOutputListItem as Output,
  TemporaryPayrollOutputRequest,
} from '../../../../shared/temp-payroll/outputs.ts'
import type { Tag } from '../labels.ts'

/** One for each salary month and version; a package goes before a plain export. */
export function historyRowsOf(outputs: readonly Output[]): Output[] {
  // The key joins month and version, as in “2025-02 2”, so two exports of one version share a row.
  // Sets keep the order in which they first appear, and a set without a package is shown by its
  // first export.
  const sets = Map.groupBy(outputs, ({ period, version }) => `${period} ${version}`)
  return Array.from(sets.values(), (set) => set.find((one) => one.hasAccountingVoucher) ?? set[0])
}

/** The month on view, unless that or a later one is closed already. */
export function reimbursementTarget(outputs: readonly Output[], viewedMonth: string) {
  const afterCloses = outputs
    .filter(({ monthClosed }) => monthClosed)
    .map((output) => monthAfter(output.reportPeriod))
  // Keys such as 2025-03 sort as text in order of time, so the first after reversing is the
  // latest. With March on view and March closed, 2025-04 wins and the salary month becomes
  // 2025-03; with May on view, May stays.
  const [reportPeriod] = [viewedMonth, ...afterCloses].sort().reverse()
  return { reportPeriod, salaryPeriod: monthBefore(reportPeriod) }
}

export function salarySheetRequest({
  period,
  reportPeriod,
  version,
}: Output): TemporaryPayrollOutputRequest {
  return {
    period,
    reportPeriod,
    version,
    document: 'salary-sheet',
    requireCurrent: false,
    includeEmployer: false,
  }
}

const DELETE_BOOKED = '门户中如已有该月校聘凭证，请先删除，再推送这一份。'

/** Another package of the same salary month would book that pay a second time. */
export function pushQuestion(output: Output, outputs: readonly Output[]) {
  // The output's own success or failure is answered first, before any other version is looked at.
  const { pushStatus, period, version, isPushUntraced, isPushedElsewhere } = output
  if (pushStatus === 'success') return `此校聘凭证已成功推送。确认仍要重复推送吗？${DELETE_BOOKED}`
  if (pushStatus === 'failed')
    return `上次校聘凭证未确认成功，请先核对门户中是否已入账，避免重复。确认推送吗？${DELETE_BOOKED}`
  const question = `推送${sixDigitMonth(period)}校聘工资第${version}版记账凭证？`
  // A missing status counts as pending. The output itself is in the search too, so one that is
  // still queued can be named as its own doubt.
  const sent = outputs.find(
    (one) => one.period === period && (one.pushStatus ?? 'pending') !== 'pending',
  )
  const doubts = [
    sent &&
      `该月工资第${sent.version}版的凭证（报账月份${sixDigitMonth(sent.reportPeriod)}）曾经推送`,
    isPushedElsewhere &&
      '另一台电脑推送过或可能推送过该月校聘凭证，「同步数据」里有待处理的冲突（可能列在另一台电脑上）',
    isPushUntraced && '恢复过备份，无法确定该月校聘凭证是否推送过',
  ]
  // Only the first doubt is told: a push known from this list goes before one from another
  // computer, and that before a restored backup.
  const doubt = doubts.find(Boolean)
  if (!doubt) return question
  return `${doubt}，请先核对门户中是否已入账，避免重复。${question}${DELETE_BOOKED}`
}

export function outputStateTag({ monthClosed, outdated }: Output): Tag {
  if (monthClosed) return { label: '已月结', type: 'info' }
  return outdated ? { label: '旧版本', type: 'warning' } : { label: '已生成', type: 'success' }
}

/**
 * Undefined means that nothing stands in the way. A missing voucher is named before a changed
 * version.
 */
export function closeObstacle({ hasAccountingVoucher, outdated }: Output): string | undefined {
  if (!hasAccountingVoucher) return '需先生成完整校聘报账及记账凭证'
  return outdated ? '工资版本已变化，请重新报账生成后月结' : undefined
}

export function outputFigures({ peopleCount, grossPay, personalDeduction, netPay }: Output) {
  // Only a missing figure becomes a dash; an amount of 0 is formatted as money.
  const money = (amount?: number) => (amount === undefined ? '—' : formatMoneyZh(amount))
  return {
    校聘人数: peopleCount ?? '—',
    应发: money(grossPay),
    个人代扣: money(personalDeduction),
    实发: money(netPay),
  }
}

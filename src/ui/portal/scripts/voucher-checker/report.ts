/*
 * Turns a finished check into elements for the panel, without attaching them to the page itself. A
 * summary of all months comes first, followed by one tab and one pane for each month. Summary, tab
 * counts and panes draw their findings from the same sections, so their numbers agree.
 */
import type { AccountingCheckIssue } from '../../../../shared/portal/accounting/issues.ts'
import type {
  AccountingCheckReport,
  MonthCheckResult,
} from '../../../../shared/portal/accounting/run.ts'
import {
  type FunctionCodes,
  RETIRED_FUNCTION_CODE,
} from '../../../../shared/portal/accounting/voucher-checks.ts'
import { voucherTitle } from '../../../../shared/portal/accounting/vouchers.ts'
import { button, COLOURS, type Content, element } from './markup.ts'

const LINE = '1px solid #dbe1e8'

/** `about` is the voucher or table that it was found in. */
type Finding = AccountingCheckIssue & { about: string }

export function renderAccountingResult(
  { monthResults: months, fixedAssetSummary }: AccountingCheckReport,
  { functionCode, retiredFunctionCode }: FunctionCodes,
): Content[] {
  // Both statuses are shown in the good colour; any other gets the warning colour. The text beside
  // it comes from the summary unchanged.
  const areAssetsBooked = ['verified', 'none'].includes(fixedAssetSummary.status)
  return [
    element('div', `color: ${COLOURS.muted}`, '已结束月份逐月检查'),
    figures(
      `月份 ${months.map(({ period }) => `${period}月`).join('、')}`,
      ...voucherFigures(months.flatMap((month) => month.vouchers)),
      `余额表 ${months.filter((month) => month.balanceRows.length).length} 个月`,
      `报账提醒 ${months.flatMap((month) => month.reimbursementIssues).length} 条`,
      functionCode && `系统功能分类 ${functionCode}`,
      `退休功能分类 ${retiredFunctionCode || RETIRED_FUNCTION_CODE}`,
    ),
    statusLine(months.flatMap(findingsOf)),
    element('div', `color: ${COLOURS[areAssetsBooked ? 'good' : 'warn']}`, fixedAssetSummary.text),
    ...monthTabs(months),
  ]
}

/**
 * A single error decides the colour of the line. Five findings with two errors read as 2 个严重问题，3
 * 个提醒, since whatever is not an error counts as a reminder.
 */
function statusLine(findings: Finding[]) {
  const errorCount = findings.filter(({ level }) => level === 'error').length
  const warnings = `${findings.length - errorCount} 个提醒`
  const line = (colour: string, text: string) =>
    element('div', `color: ${colour}; font-size: 14px; font-weight: 700`, text)
  if (errorCount) return line(COLOURS.error, `${errorCount} 个严重问题，${warnings}`)
  return findings.length ? line(COLOURS.warn, warnings) : line(COLOURS.good, '未发现问题')
}

/**
 * All panes are built at once and choosing a tab only switches their display, so nothing is read
 * or checked again.
 */
function monthTabs(months: MonthCheckResult[]) {
  const parts = months.map((month) => {
    const count = findingsOf(month).length
    // The handler can name show before its declaration because function declarations are hoisted.
    // It reads parts only on a click, when the list is complete.
    const tab = button(`${month.period}月${count ? `(${count})` : ''}`, () => show(month))
    const pane = monthPane(month)
    // The tab and its pane carry the same month number in their data attributes, which ties the
    // two together in the page.
    tab.dataset.checkMonthTab = pane.dataset.checkMonthPane = String(month.period)
    return { month, tab, pane }
  })
  function show(chosen: MonthCheckResult) {
    for (const { month, tab, pane } of parts) {
      // Months are compared as objects, so show must be given an entry of the list itself and not
      // a copy.
      const isChosen = month === chosen
      pane.style.display = isChosen ? '' : 'none'
      tab.ariaPressed = String(isChosen)
      tab.style.color = isChosen ? '#fff' : '#364250'
      tab.style.background = isChosen ? '#2358a3' : '#fff'
    }
  }

  // Opens the first month that has findings, or else the first month. With no months the choice is
  // undefined, but there are no parts to loop over, so nothing fails.
  show(months.find((month) => findingsOf(month).length) ?? months[0])
  const style = `display: flex; flex-wrap: wrap; gap: 4px; margin-top: 12px; padding-top: 12px; border-top: ${LINE}`
  return [element('div', style, ...parts.map(({ tab }) => tab)), ...parts.map(({ pane }) => pane)]
}

function monthPane(month: MonthCheckResult) {
  // Relies on the order that voucherFigures answers in. The month is put before the first figure,
  // as in 6月凭证 12 张.
  const [vouchers, faultyVouchers] = voucherFigures(month.vouchers)
  return element(
    'div',
    'margin-bottom: 12px',
    figures(
      `${month.period}月${vouchers}`,
      faultyVouchers,
      `余额表科目 ${month.balanceRows.length} 条`,
      `报账提醒 ${month.reimbursementIssues.length} 条`,
    ),
    ...sectionsOf(month).flatMap(({ title, findings, whenEmpty }) => [
      element('div', 'margin-top: 8px; font-weight: 700', title),
      ...(findings.length
        ? findings.map(entry)
        : [element('div', `color: ${COLOURS.muted}`, whenEmpty)]),
    ]),
  )
}

/**
 * The one place where issues become findings. A section added here appears in the month's pane and
 * is counted in its tab and in the status line without further changes.
 */
function sectionsOf({ period, vouchers, reimbursementIssues, balanceIssues }: MonthCheckResult) {
  // Puts the month and the subject on a copy of each issue, as in 6月 余额表, and leaves the report
  // itself unchanged.
  const about = (subject: string, issues: AccountingCheckIssue[]): Finding[] =>
    issues.map((issue) => ({ ...issue, about: `${period}月 ${subject}` }))
  return [
    {
      title: '凭证规则问题',
      findings: vouchers.flatMap(({ voucher, issues }) =>
        // The month stands in front already.
        about(voucherTitle({ ...voucher, period: '' }), issues),
      ),
      whenEmpty: '本月凭证规则未发现异常。',
    },
    {
      title: '报账业务提醒',
      findings: about('报账业务', reimbursementIssues),
      whenEmpty: '本月未发现报账固定资产或付款失败提醒。',
    },
    {
      title: '余额表一致性问题',
      findings: about('余额表', balanceIssues),
      whenEmpty: '本月余额表与凭证汇总未发现异常。',
    },
  ]
}

function findingsOf(month: MonthCheckResult): Finding[] {
  return sectionsOf(month).flatMap(({ findings }) => findings)
}

function entry({ level, about, rule, message, suggestion }: Finding) {
  // The level is also the key of its colour, so a new level needs an entry of the same name in
  // COLOURS. Its label would be 提醒, as for every level but error.
  const badge = `padding: 1px 6px; border-radius: 3px; color: #fff; background: ${COLOURS[level]}`
  return element(
    'div',
    `margin-top: 6px; padding: 8px 10px; border: ${LINE}; border-radius: 4px`,
    element('span', `${badge}; font-size: 12px`, level === 'error' ? '严重' : '提醒'),
    element('b', 'margin: 0 8px', about),
    element('span', `color: ${COLOURS.muted}`, rule),
    element('div', 'margin-top: 2px; overflow-wrap: anywhere', message),
    suggestion && element('div', `color: ${COLOURS.muted}`, `建议：${suggestion}`),
  )
}

function voucherFigures(vouchers: MonthCheckResult['vouchers']) {
  // Counts vouchers and not issues: one voucher with three issues adds one here but three to the
  // status line.
  const faulty = vouchers.filter(({ issues }) => issues.length)
  return [`凭证 ${vouchers.length} 张`, `异常凭证 ${faulty.length} 张`]
}

/**
 * Empty texts are dropped, so a caller may pass an empty string for a figure that does not apply,
 * as happens with a missing functionCode.
 */
function figures(...texts: string[]) {
  const style = 'padding: 2px 8px; border-radius: 3px; background: #eef1f5'
  return element(
    'div',
    'display: flex; flex-wrap: wrap; gap: 6px; margin: 8px 0',
    ...texts.filter(Boolean).map((text) => element('span', style, text)),
  )
}

const LOGGED_MARKERS = [
  '[salary-quota-match]',
  '[insurance-push]',
  '[voucher-push]',
  '[salary-system-import]',
  '[auto-voucher-entry]',
  '[salary-send-review]',
  '[salary-export]',
  '[voucher-merge]',
]
const PUSH_LABELS = {
  '[insurance-push]': '保险',
  '[voucher-push]': '凭证',
  '[salary-system-import]': '工资',
  '[auto-voucher-entry]': '自动录入',
  '[salary-send-review]': '自动送审',
}
/** The portal's answer to a sound import counts its failures too: “失败数：0”. */
const TROUBLE = /校验失败|失败数(?![:：\s]*0(?!\d))|请到导入界面|导入日志里查看/
const WARNING_LEVEL = 2
const LONGEST_LINE = 2000
const MOST_LINES_A_MINUTE = 200

/** What the portal page has to say in the log of the push that is running. */
export interface PushLogLine {
  phase: '准备' | '脚本'
  level: 'info' | 'warn'
  message: string
  /** Of the script that wrote it, whose trace then need not be logged again. */
  scriptLabel?: string
}

/** Passes on what our scripts say and what goes wrong in a view, but lets no page flood the log. */
export function createConsoleRelay(append: (line: string) => void) {
  let minuteEndsAt = 0
  let lineCount = 0
  return (text: string, level: number) => {
    if (level < WARNING_LEVEL && !LOGGED_MARKERS.some((marker) => text.startsWith(marker))) return
    if (Date.now() >= minuteEndsAt) {
      minuteEndsAt = Date.now() + 60_000
      lineCount = 0
    }
    if (++lineCount <= MOST_LINES_A_MINUTE) append(text.slice(0, LONGEST_LINE))
  }
}

/** Nothing for a console line that no push script wrote. */
export function pushLogLineOf(text: string): PushLogLine | undefined {
  const [marker, scriptLabel] =
    Object.entries(PUSH_LABELS).find(([marker]) => text.startsWith(marker)) ?? []
  const rest = marker && text.slice(marker.length).trimStart()
  if (!rest) return undefined
  const level = TROUBLE.test(rest) ? 'warn' : 'info'
  return { phase: '脚本', level, message: `${scriptLabel}｜${rest}`, scriptLabel }
}

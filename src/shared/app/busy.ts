/**
 * How the core refuses what has to wait. The pages know these refusals by their text, and ask again
 * instead of showing them.
 */

const LATER = '，请等待完成后重试'

/** An exclusive operation can't begin beside any other work. */
export const OTHER_WORK_RUNS = `其他业务操作尚未结束${LATER}`

/** The one exclusive operation that no page has started. */
export const SYNC_LABEL = '同步数据'

/** Nothing else can be done during an exclusive operation. */
export function refusalDuring(label: string): string {
  return `正在${label}${LATER}`
}

/** An error's message, also with more words around it. */
export function isBusyRefusal(message: string): boolean {
  return message.includes(OTHER_WORK_RUNS) || new RegExp(refusalDuring('.+')).test(message)
}

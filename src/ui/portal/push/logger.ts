import { messageOf } from '../../../shared/text.ts'
import { salaryApi } from '../../bridge.ts'
import { callInBackground, showToast } from '../../kit/index.ts'

let lastAppend = Promise.resolve()

/** Adds a line to the day's push log, in the order of the calls. Never waits and never fails. */
export function pushLoggerAppend(text: string): void {
  lastAppend = lastAppend
    .then(() => callInBackground(salaryApi.appendPushLog, text))
    .catch(() => {})
}

export async function pushLoggerOpenFolder(): Promise<void> {
  const problem = await salaryApi.openPushLogFolder().catch(messageOf)
  if (problem) showToast('error', `打开日志文件夹失败：${problem}`)
}

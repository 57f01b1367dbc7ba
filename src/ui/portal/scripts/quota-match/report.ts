/*
 * Shows the progress of the quota matching in a status element of the top window's document, and
 * records each message with its level and the script version.
 */
import { topWindow } from '../common/frames.ts'
import { createReporter, type StatusKind } from '../common/status.ts'
import { record } from '../recorder/buffer.ts'

export const VERSION = '20260611m-salary-quota-match-allowance-traffic001'

const reporter = createReporter('[salary-quota-match]', {
  id: 'salary-quota-match-status',
  page: topWindow().document,
})

export function status(text: string, kind: StatusKind = 'info') {
  reporter.status(text, kind)
  record('quota-status', { level: kind, version: VERSION, text: text.slice(0, 600) })
}

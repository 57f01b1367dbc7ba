/** How the push of a batch stands, also where each of two PCs has pushed it. */

import { parseJsonRecord } from '../json.ts'
import type { StoredValues } from '../sync/changes.ts'
import { type TableRow, textOf } from './tables.ts'

const PUSH_COLUMNS = [
  'push_status',
  'push_started_at',
  'push_finished_at',
  'push_message',
  'push_result_json',
  'last_error',
]

/** Not when each of its pushes was clearly refused; that of one cut off or in doubt is unknown. */
export function mayHaveArrived(batch: TableRow): boolean {
  const isClearlyRefused = batch.push_status === 'failed' && pushOutcomeOf(batch) === 'failed'
  return Boolean(batch.push_message) && !isClearlyRefused
}

export function pushOutcomeOf(batch: TableRow): unknown {
  return parseJsonRecord(textOf(batch.push_result_json))?.outcome
}

/** What one version of a batch must take over from the other, so that no push is forgotten. */
export function joinBatchPushes(kept: TableRow, other: TableRow): StoredValues {
  if (!mayHaveArrived(other) || knows(kept, other)) return {}
  if (!mayHaveArrived(kept) || knows(other, kept)) return pushOf(other)
  // The same whichever is kept: both PCs may come to it.
  const [main, further] = [kept, other].sort((a, b) => (weightOf(a) < weightOf(b) ? 1 : -1))
  const [push_started_at] = [main, further].flatMap((it) => it.push_started_at || []).sort()
  const push_message = `${main.push_message}；${describeFurther(further)}`
  return { ...pushOf(main), push_started_at: push_started_at ?? null, push_message }
}

function pushOf(batch: TableRow): StoredValues {
  return Object.fromEntries(PUSH_COLUMNS.map((column) => [column, batch[column] ?? null]))
}

/** A success weighs most, then the later push. */
function weightOf({ push_status, push_finished_at, push_message }: TableRow): string {
  return [Number(push_status === 'success'), push_finished_at, push_message].join(' ')
}

function describeFurther({ push_finished_at, push_message }: TableRow): string {
  const time = push_finished_at && new Date(`${push_finished_at}Z`).toLocaleString('zh-CN')
  return `另一次推送${time ? `（${time}）` : ''}：${push_message}`
}

/** Whether the version tells of the other one's push, alone or among others. */
function knows(batch: TableRow, { push_finished_at, push_message }: TableRow): boolean {
  const message = textOf(batch.push_message)
  const isSame =
    batch.push_finished_at === push_finished_at && message.startsWith(textOf(push_message))
  return isSame || message.includes(describeFurther({ push_finished_at, push_message }))
}

/*
 * Turns a recording into a JSON file, has the core save it and tells the user how complete it is.
 * The events are sorted and counted first; if there are neither events nor screenshots, nothing is
 * saved. Masking happens while the text is made, because the field names found in some events must
 * be hidden in the texts of others.
 */
import { distinct } from '../../../shared/lists.ts'
import { hideSecrets } from '../../../shared/masking.ts'
import {
  assessRecordingCompleteness,
  type RecordedEvent,
} from '../../../shared/portal/recording.ts'
import { salaryApi } from '../../bridge.ts'
import { showNotice } from '../../kit/index.ts'
import type { Recording } from './recording.ts'

export async function saveRecording(recording: Recording) {
  const file = buildPortalRecordingFile(recording)
  const { totalEvents, screenshots, completeness } = file
  if (!totalEvents && !screenshots.count)
    return void showNotice('warning', '录制', '录制已停止，但没有捕获到事件')
  const saved = await salaryApi.savePortalRecording(toJson(file), `${recording.id}.json`)
  // Closing the save dialog is the user's choice, so it ends without a notice.
  if (!saved.ok && saved.canceled) return
  if (!saved.ok) return void showNotice('error', '录制', `保存失败：${saved.reason || '未知错误'}`)

  const listed = (title: string, lines: string[]) =>
    lines.length ? [`\n\n${title}`, ...lines].join('\n· ') : ''
  void showNotice(
    completeness.ok ? 'success' : 'warning',
    '录制',
    `录制已保存：${saved.path}（${totalEvents} 条事件，${screenshots.count} 张截图）` +
      listed('⚠ 采集可能不完整（建议重录）：', completeness.warnings) +
      listed('ℹ 说明：', completeness.notes),
  )
}

function buildPortalRecordingFile({ startedAt, screenshots, recorder, events }: Recording) {
  // Frames and core deliver in batches, so the times are mixed. The sorted copy leaves the
  // recording's own list as it was.
  const sorted = events.toSorted((a, b) => a.t - b.t)
  const byKind: Record<string, number> = {}
  for (const { kind } of sorted) byKind[kind] = (byKind[kind] ?? 0) + 1
  return {
    startedAt: startedAt.toISOString(),
    durationMs: Date.now() - startedAt.getTime(),
    totalEvents: sorted.length,
    completeness: assessRecordingCompleteness(sorted),
    byKind,
    screenshots,
    recorder,
    events: sorted,
  }
}

/** Only the whole recording knows under which names the pages' password fields were sent. */
function toJson(file: { events: RecordedEvent[] }): string {
  const typed = file.events.filter(({ value }) => value === '<password>')
  const names = distinct(typed.flatMap(({ name, id }) => [name, id]))
    .filter(Boolean)
    .map(String)
  // Must not become an arrow function: JSON.stringify passes the object that holds the key as
  // this, and the name beside a value is read from there.
  function hide(this: { name?: string }, key: string, value: unknown) {
    if (typeof value !== 'string') return value
    if (key === 'value' && names.includes(this.name ?? '')) return '<password>'
    return /^(reqBody|text|url|\w+Url)$/.test(key) ? hideSecrets(value, names) : value
  }
  return JSON.stringify(file, names.length ? hide : undefined, 2)
}
